// Merging two edges whose curves do not simply continue each other, on the intersection of the faces that they part.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class COEDGE;
class EDGE;
class ENTITY_LIST;
class SSI;
class VERTEX;
struct HELP_POINT;

// Whether `second` and the vertex between the two have been merged into `first`.
bool merge_with_ssi(EDGE* first, EDGE* second, VERTEX* vertex, opt_ref<ENTITY_LIST> bl_list);

// Adds one end of the coedge to the marcher, as a seed or else as an end of the curve; null on failure. `convex` says
// that the marcher's first surface is that of the coedge's own face.
HELP_POINT* add_help_point(COEDGE* coedge, bool at_start, bool as_help_point, bool convex, SSI& ssi, double angle_tol);

// Widens the surface of their face round the joint of two coedges, if either is tolerant.
void maybe_extend_face(COEDGE* before, COEDGE* after);

}  // namespace qel
