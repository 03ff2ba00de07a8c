// The rim of an arched wall, or the foot of one in a pocket, that ends at flat walls; or the rim of a flat one that
// ends where two rounded edges of the body meet.
//
// As its blend gets wider, it leaves the flat face ever farther along the next wall, up to where that comes nearest to
// the axis of the arch. A still wider one passes that place and would run on round, so it ends there, square. It has
// the least height there, and so grows out of one that is hardly narrower. It is made on a copy where the arch goes on
// beyond the wall.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

class BODY;

// Whether that is so at any end. What else is blended may meet the rims only there.
bool pass_next_walls(ENTITY_LIST const& blended);
void blend_past_next_walls(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
