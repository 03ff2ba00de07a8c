// Chamfers of a chain that ends where its land runs out into a point, as on the rim of an arm up to the fillet beside a
// round hub, or on the foot of a flat whose other edges were rounded first.
//
// From some width on, the chamfer of the chain's last arc has no foot on the land. A ball would roll on there, but a
// chamfer has nothing to be measured on. So the chain is chamfered on a copy in which the land goes on past the wall
// beside it. What that changes on this side of the wall is done to the body.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

// Whether these are all chamfers of one convexity, some of them on such lands, and lie on this side of the walls.
bool come_to_tips_of_lands(ENTITY_LIST const& blended);
// Raises if there is no such land.
void blend_past_tips_of_lands(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
