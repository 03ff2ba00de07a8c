// Blends along outlines with arcs that meet the walls beside them at an angle, and are tighter than the blend is wide.
//
// The blend of such an arc comes to the arc's axis before it reaches the flat face, and from there on those on both
// sides of it meet in a mitre. So these are made as if the walls met in a sharp corner, and what the arc's would take
// is then cut off, or filled in a concave corner.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

bool outgrow_angular_corners(ENTITY_LIST const& blended);
void blend_angular_corners(BODY* body, ENTITY_LIST const& blended, fix_all const& fix);

}  // namespace qel
