// How deep the round faces of a list rest on one another.
#pragma once

#include <vector>

namespace qel {

class ENTITY_LIST;

// One for each entry: 1 for a face that rests on none of the others, and one more than the highest degree among its
// supports for a face that does. 0 for what is no blend, and for all that rests on it.
std::vector<int> find_blend_degrees(ENTITY_LIST const& faces);

}  // namespace qel
