// Making what is left where convex and concave blends meet, once the first ones are there (`mix_groups.hpp`).
#pragma once

#include "kernel/model/entity_list.hpp"

namespace qel {

// The listed edges and those that are marked in the body.
void make_the_rest(ENTITY* body, ENTITY_LIST edges, int& stage);

// Blends that have no common curve at the end of a wall may fail together. The end of the first then closes the others.
// And the ball of a fillet that is to go on round the end of one of the first blends may leave the floor there too
// soon.
void make_the_rest_past_walls(ENTITY* body, int& stage);

}  // namespace qel
