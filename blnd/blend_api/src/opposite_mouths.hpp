// Rounds on one mouth of a hole that come to an older round of the other one, as in a wall that is just as thick as
// both are wide.
//
// Beside a bend of the wall, the ball would leave what is left of the hole there, or come back to it, and find no way
// along the border of the older round. So the mouth is rounded on a copy in which the hole goes straight on, and what
// it loses there is cut off the body. The two rounds then meet in a ridge where they cross.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;

bool come_to_round_of_other_mouth(ENTITY_LIST const& blended);
void round_up_to_other_mouth(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

// Where both mouths are to be rounded, that is done one after the other.
bool use_up_hole_from_both_mouths(ENTITY_LIST const& blended);
void round_mouths_in_turn(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
