// Making marked blends in whichever way serves.
#pragma once

#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;
struct failed_way;

// Tries the ways of a request one after the other, or raises. Walls may be joined or extended for a while if
// `may_reshape`. Ways that are known to fail are passed over.
void fix_in_any_way(BODY* body, ENTITY_LIST const& entities, bool may_reshape,
                    std::vector<failed_way> const* known_failures = nullptr);

// For a way that makes its blends in parts, or on copies of the body.
inline fix_all fix_parts_in_any_way(bool may_reshape) {
  return [may_reshape](BODY* body, ENTITY_LIST const& part) { fix_in_any_way(body, part, may_reshape); };
}

}  // namespace qel
