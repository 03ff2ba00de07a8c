// Making a spine of the curves in which two offset supports meet.
#pragma once

#include "blnd/blend_util_geom/point_cur.hpp"
#include "kernel/base/turned_box.hpp"
#include "kernel/intersect/surface_surface.hpp"

namespace qel {

class EDGE;
class plane;
class segend;

// Where the branch passes through the plane nearest to its root; none if it does not within the box.
std::optional<QELposition> nearest_crossing(surf_surf_int const& branch, plane const& section, QELbox const& box);

// The branch's curve, limited to its terminators and to the region; of an ellipse, to the arc nearest `root`.
point_cur spine_within(surf_surf_int& branch, EDGE const* edge, QELposition const& root, turned_box const& region);

// The branch that belongs to the round, running with it and cut to its sections if both are given; unset if there is
// none. The records are changed. The edge and the sections may be null.
point_cur spine_from_offsets(surf_surf_list const& branches, EDGE const* edge, plane const& section,
                             turned_box const& region, segend const* start, segend const* end);

// Puts the seam of an elliptic branch on the far side from the root, out of the blend's way. Where it lay may have
// depended on the attitude of the body.
void turn_towards(surf_surf_int& branch, QELposition const& root);

}  // namespace qel
