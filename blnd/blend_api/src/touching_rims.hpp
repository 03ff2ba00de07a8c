// Rounds where the chamfer at the end of a nut or a bar just touches its flat sides.
//
// The cone runs out into a point there, between the rim of the end and the edges along the sides. All four edges at
// that point have one direction, so no patch could join their blends, and the cone leaves none of them room. So the
// edges of the sides are rounded on a copy on which the cone goes on past the end, and the rim on the cone by itself.
// The body loses what both take away there, and they meet in ridges.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

// Whether all are constant rounds, and convex ones go along both sides of such a point.
bool pass_touching_rims(ENTITY_LIST const& blended);
// The same if the chamfer may also be a little narrower, so that the two only leave each other no room.
bool crowd_rims(ENTITY_LIST const& blended);
void round_past_touching_rims(BODY* body, ENTITY_LIST const& blended, fix_all const& fix);

}  // namespace qel
