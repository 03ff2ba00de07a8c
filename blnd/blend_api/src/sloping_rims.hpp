// Concave blends at the foot of something on a floor whose rim was chamfered before, as round a boss on an arm.
//
// Such a blend ends at the rim's chamfers, which go on up to it. Where they are several, as beside a rounded corner, it
// may come to more than one of them, and finds no end. So it is made on a copy on which the floor goes on past its rim.
// The body gets what lies beneath the chamfers there, if these went on up.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

// Whether all are concave rounds or chamfers on plane floors, and one ends at such a rim.
bool end_at_sloping_rims(ENTITY_LIST const& blended);
void blend_up_to_sloping_rims(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
