// Whether a fix has blended the whole of the edges that it was asked to.
//
// The first cap that closes a blend is taken, even one on a face far short of the end of the edge. A blend that does
// not reach the middle of its edge is not what was asked for, unless it was told to stop.
#pragma once

#include <vector>

#include "kernel/base/vector.hpp"
#include "kernel/model/collection.hpp"

namespace qel {

class ENTITY_LIST;

class whole_edges {
 public:
  // Notes the marked edges among these, before they are blended.
  explicit whole_edges(ENTITY_LIST const& entities);
  // Raises BL_UNFIN_SHEET.
  void reject_blends_cut_short() const;

 private:
  scoped_entity<LOP_PROTECTED_LIST> members_;  // with the pieces of edges that are cut
  std::vector<QELposition> middles_;
};

}  // namespace qel
