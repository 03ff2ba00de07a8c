// Corners at which older rounds of one radius meet in three ridges, as where the edges of a block were rounded one
// after the other.
//
// A round of that radius for the ridges is the ball that touches all three. It rolls nowhere, so there is no surface on
// which stage one could make it. What lies between the ridges and the ball is cut off, or filled in, as a solid.
#pragma once

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;

// Whether the blends are for the ridges of such corners alone.
bool are_ridges_round_balls(ENTITY_LIST const& blended);
void put_balls_in_ridged_corners(BODY* body, ENTITY_LIST const& blended);

}  // namespace qel
