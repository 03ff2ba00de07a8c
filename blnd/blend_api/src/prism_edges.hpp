// All edges of a prism, such as a plate with notches, rounded alike.
//
// A patch joins the rounds at each corner. Two of them run into each other on an edge that is shorter than both. If the
// edges along the prism go first, the others run round both its ends in smooth chains, and need no patches.
#pragma once

#include "kernel/model/entity_list.hpp"

namespace qel {

// Those along the prism, if equal constant rounds are asked for on all edges at each corner of these, and corners of
// both convexities tell its direction. Else none, as also where the rounds of its two ends would cross.
ENTITY_LIST rounded_edges_along_prism(ENTITY_LIST const& blended);

}  // namespace qel
