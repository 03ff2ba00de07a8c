// Edges that an earlier blend leaves where it uses up those of a later one.
//
// As on a hub with an arm, whose rim is rounded down to below the arm's top. That met the hub's wall along the edge
// that was to be filled next, and now meets the round along another one, which the fillet can have instead.
#pragma once

#include "kernel/model/collection.hpp"

namespace qel {

class replaced_edges {
 public:
  // While these edges are there.
  explicit replaced_edges(ENTITY_LIST const& blended);

  // The concave edges without a blend that now part the faces that were beside them from new ones. None if any of the
  // old ones was convex: a convex blend leaves such edges wherever it ends, too.
  ENTITY_LIST find() const;

 private:
  scoped_entity<LOP_PROTECTED_LIST> beside_;
  ENTITY_LIST known_;  // These faces, and those around them.
  bool all_concave_ = true;
};

}  // namespace qel
