// The land round a pad, with its rim and the foot of the pad rounded alike, where it is not equally wide on all sides.
//
// Blends that are wider than half of the land rest on each other. Those of two unlike sides have no common curve then:
// the later ones meet where one of them lies on the land still, or on the earlier blend of the other side. So each side
// is made as if it went on straight, in a solid with the section of the body there. What all of these have in common is
// the pad on its plate, and the blends meet as their surfaces do.
#pragma once

#include <functional>

#include "kernel/model/entity_list.hpp"

namespace qel {

// Whether the edges are all those of such a land, or of a part of it that ends at planes, and have no room beside each
// other.
bool lie_round_unlike_lands(ENTITY_LIST const& edges, double radius);
// `blend` makes the rounds of two parallel edges, in the order of the list.
void round_sides_apart(ENTITY_LIST const& edges, double radius,
                       std::function<void(ENTITY_LIST const& edges)> const& blend);

}  // namespace qel
