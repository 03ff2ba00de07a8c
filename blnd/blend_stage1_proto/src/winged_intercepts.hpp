// Open ends at which the two wings, the edges that continue the support faces' boundaries, differ in convexity.
//
// One spring then runs on past the vertex without meeting its own wing, and must be capped where it crosses the
// surface of the far face: the face beyond the other wing.
#pragma once

#include "kernel/base/turned_box.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/intersect/curve_surface.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class COEDGE;
class support_face;

// Gives the support a contact at that crossing, with its wing as the shadow capping coedge. To reach the spring, the
// far face's surface may be extended, or an extrapolation of it left on the other wing's partner. Does nothing at an
// end of any other kind.
void find_winged_intercept(support_face* support, ATTRIB_FFBLEND* att, blend_side side, blend_end end,
                           support_face* other_support);

// The crossing nearest the vertex among those that go the right way; null if that is at the vertex itself. `coedge` is
// one of the blended edge. Given both wings, only crossings on the extension of this wing may count.
curve_surf_list find_winged_csi(curve const& spring, surface const& far_surface, blend_end end, bool concave,
                                QELposition const& vertex, turned_box const& region, support_face* support,
                                COEDGE* coedge, support_face* other_support, COEDGE* this_wing, COEDGE* other_wing);

}  // namespace qel
