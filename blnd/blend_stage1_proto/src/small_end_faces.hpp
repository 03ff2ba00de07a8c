// Concave blends whose edge ends at a face that is too low or too narrow to cap them.
//
// Such a blend has nothing to fill beyond its edge, though its springs may go on: behind a rib that is lower than the
// blend, or beside a floor that is narrower beyond the wall. It ends where that face would cap it if it were larger.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class EDGE;
class FACE;
class bl_point_curve;
class support_entity;
class surface;

// Cuts the proto face across at such an end. The near support is the left one at the start and the right one at the
// end.
void cut_at_small_end_face(EDGE const* edge, blend_end end, FACE* proto_face, support_entity* near_support,
                           support_entity* far_support, bl_point_curve const* spine, surface const& blend_surface);

// The same for either convexity, where the edge goes on as one that is not to be blended, and a spring passes the
// corner of its face before that, as beside a post whose corner stands on that of a pocket. The blend ends at the floor
// on which the next edge lies, and leaves what stands on that alone.
void cut_at_floor_of_next_edge(EDGE* edge, blend_end end, FACE* proto_face, support_entity* near_support,
                               support_entity* far_support, bl_point_curve const* spine, surface const& blend_surface,
                               bool convex);

}  // namespace qel
