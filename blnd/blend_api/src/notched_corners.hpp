// Notches and slots across the upright edge of a corner in which the fillets or chamfers of two feet meet.
//
// Where these are higher than what is left of that edge, their mitre comes out in the notch, and has to end at its
// floor or at one of its sides, or even goes on beyond it. So they are made on a copy without the notch, which then
// goes on through what they add.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;

// A wall that is low all along may as well have no notch, and the ball rests on its top edge.
enum class notched_walls { higher_beside_the_notch, any };

// All are concave edges. The notch is narrower than they are, and all its walls are planes.
bool meet_below_notches(ENTITY_LIST const& blended, notched_walls walls);
void blend_below_notched_corners(BODY* body, ENTITY_LIST const& blended, notched_walls walls, fix_all const& blend);

}  // namespace qel
