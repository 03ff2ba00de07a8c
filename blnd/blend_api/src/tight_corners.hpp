// Chamfers along outlines whose corners are rounded more tightly than the chamfer is wide.
//
// In such a corner the chamfer is a cone that comes to its tip before it reaches the flat face. From there on, the
// chamfers on both sides of the corner meet in a mitre. So they are made without the corner's, and what lies outside
// the cone is then cut off, or filled in a concave corner.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

bool has_tight_corners(ENTITY_LIST const& blended);
// There the chamfers on both sides may cross before they are as wide as the corner's radius.
bool has_leaning_tight_corners(ENTITY_LIST const& blended);

// Where a chamfer is wider than the land beside it, it finds no rest in any corner, but may do so past a mitre.
bool has_corners_to_sharpen(ENTITY_LIST const& blended);

enum class corner_radii { less_than_the_chamfer, any };
void chamfer_tight_corners(BODY* body, ENTITY_LIST const& blended, corner_radii radii, fix_all const& fix);

// The same for rounds along walls that are lower than the ball, which then rests on their far edge. In such a corner it
// comes to the axis of the wall before it reaches the flat face.
bool has_tight_corners_of_low_walls(ENTITY_LIST const& blended);
void round_tight_corners_of_low_walls(BODY* body, ENTITY_LIST const& blended, fix_all const& fix);

}  // namespace qel
