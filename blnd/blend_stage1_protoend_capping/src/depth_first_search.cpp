/*
 * Walks a tree of states without recursion, stepping to the next child or, when none is left, back
 * to the parent, until a solution or null remains.
 */
#include "blnd/blend_stage1_protoend_capping/depth_first_search.hpp"

#include "kernel/base/errors.hpp"

namespace qel {

dfs_state_ptr dfs_state::child() {
  dfs_state_ptr next = get_child();
  if (next) next->parent_use_ = this;
  return next;
}

dfs_state_ptr perform_depth_first_search(dfs_state_ptr start) {
  dfs_state_ptr current = std::move(start);
  while (current && !current->solution()) {
    ORVOExceptionCheck();
    dfs_state_ptr next = current->child();
    current = next ? next : dfs_state_ptr(current->parent());
  }
  return current;
}

}  // namespace qel
