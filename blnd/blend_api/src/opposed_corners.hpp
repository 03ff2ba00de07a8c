// Fillets that come after the rounds at one end of their wall, and before them at the other.
//
// At the end of the floor, a fillet goes on round the upright round. Where another foot goes on from its own, the
// upright round goes on over the fillet. The round of the rim joins these two, so it comes before the fillet and after
// it. Small rounds leave the fillet room for two halves, made in turn. From half the height or length of the wall on,
// two of the blends touch across that.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

class VERTEX;

// Whether a rounded convex edge that meets this concave one there comes later, as a sharp foot goes on from the corner.
bool goes_before_upright(EDGE const* foot, VERTEX const* corner, ENTITY_LIST const& blended);

// Whether the blends are equal rounds of the four edges of such a wall, and two of them touch across it.
bool have_opposed_corners(ENTITY_LIST const& blended);
// The rim and the second upright are rounded on a copy where the fillet has been made first, as if the other upright
// were sharp. What they take away there is cut off the body.
void blend_opposed_corners_apart(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
