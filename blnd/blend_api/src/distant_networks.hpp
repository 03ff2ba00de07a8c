// Making the blends of a request in one fix, where they lie so far apart that they cannot have a say in each other.
//
// They come out as by one fix for each network, but a fix also works through the faces on which its blends end, so that
// many in a row on one face would take a time that grows with the square of their number.
#pragma once

#include <vector>

#include "kernel/model/entity_list.hpp"

namespace qel {

// Makes those of the networks that are certainly apart from all others, and answers their entities. Answers none, and
// leaves no trace, when fewer than two are, or when anything goes less than smoothly: they need a fix each then.
ENTITY_LIST fix_distant_networks(std::vector<ENTITY_LIST> const& networks);

// Whether these blends, which are marked, are as far from all others as that. What fails among them then fails in any
// order.
bool lie_apart(ENTITY_LIST const& blended, ENTITY_LIST const& others);

}  // namespace qel
