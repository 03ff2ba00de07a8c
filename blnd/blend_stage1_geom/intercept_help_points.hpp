// Ends for the spine of a round that has no section there yet: where a spring reaches the boundary of its face.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_CONST_ROUND;
class COEDGE;
class FACE;
class SSI;
struct HELP_POINT;

// Adds the entry or exit point that each support gives, and answers the one further into the edge, or null. Where the
// round has no width it sets `terminator` instead.
HELP_POINT* add_intercept_help_points(ATTRIB_CONST_ROUND* round, blend_end end, SSI& ssi, HELP_POINT*& terminator);

// The search on the face of `coedge`, walking its loop away from one end of it. `first_is_own` says that the marcher's
// first surface is that face's.
HELP_POINT* iterate_to_intercept(COEDGE* coedge, COEDGE* partner, FACE* other_face, blend_end end, double offset,
                                 bool first_is_own, SSI& ssi, HELP_POINT*& terminator);

// The last coedge, towards one end, of the run of blended edges that lie between the same two faces.
COEDGE* seq_coed_actual(COEDGE* coedge, blend_end end);

}  // namespace qel
