// Fillets that come round an upright round at the end of their floor.
//
// Where the rounds of a wall's rim and of its upright edge reach below the middle of the wall, the fillet at its foot
// rolls along the ridge between them. Its ball may have left the floor before it comes to the upright round, and then
// no part of that fillet touches both. So it is made on a copy whose floor goes on, and ends where that of the body
// does.
//
// The rounds of both uprights may leave nothing of the foot between them. Then each end of the wall is blended as if
// the upright at the other one were sharp, and the body has what both leave of it.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

// Whether some do. All three are rounds of one radius, and the wall, its end and the floor meet at right angles.
bool pass_the_end_of_their_floor(ENTITY_LIST const& blended);
// Whether the blends go right round a wall both of whose ends are like that. Its uprights may be so near that their
// rounds touch, though the ball comes round in time. The fillet then needs a longer floor to come last. Or they leave
// it nothing of the foot, even if the ball is higher than the wall.
bool go_round_wall_on_floor(ENTITY_LIST const& blended);
void blend_on_longer_floors(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
