// Where a blend runs off the free boundary of a sheet there is no face to cap it with: the blend face is just cut off
// along a new curve from one end of the open coedge to the other.
#pragma once

#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class COEDGE;
class FACE;
class intercept;

// With slope or curvature continuity the new edge continues the free boundary smoothly. `capped_face` is set on
// success.
bool sheet_cap_coedge(COEDGE* open, bl_continuity continuity, bool convex, BODY* sheet, FACE*& capped_face);

// Where a spring passes an edge of the blank by so little that a cap on the face beyond would have no height, the blend
// itself reaches that edge, and ends there. False for any other open coedge, which is then left as it is.
bool cap_on_edge(COEDGE* open, bool convex, BODY* sheet, FACE*& capped_face);

// The coedge before or after this one in its loop, passing over a slit that a cap has left there. May be null.
COEDGE* find_boundary_coedge(COEDGE* coedge, bool backwards);

bool intercept_on_sheet_boundary(intercept const& incpt);
// Whether that end of the open coedge, where `boundary` joins it, lies on a free edge of the blank.
bool coedge_on_sheet_edge(COEDGE* boundary, COEDGE* open, blend_end end);
// The direction of that free edge there; zero when it is not known.
QELvector get_boundary_dir(COEDGE* boundary, COEDGE* open, blend_end end);

}  // namespace qel
