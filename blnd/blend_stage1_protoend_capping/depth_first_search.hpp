// Depth-first search of a tree that is never held whole: a state makes its children when asked, and goes with its last
// handle. A child that has been handed out keeps its ancestors alive.
#pragma once

#include "kernel/base/use_count.hpp"

namespace qel {

class dfs_state;
using dfs_state_ptr = use_handle<dfs_state>;

class dfs_state : public use_counted {
 public:
  dfs_state(dfs_state const&) = delete;
  dfs_state& operator=(dfs_state const&) = delete;

  // Asked each time the search comes back to the state.
  virtual bool solution() = 0;
  // The next child not yet handed out, or null.
  dfs_state_ptr child();

  dfs_state* parent() const { return parent_; }
  int depth() const { return depth_; }

 protected:
  explicit dfs_state(dfs_state* parent) : parent_(parent), depth_(parent ? parent->depth_ + 1 : 0) {}
  // The state must keep no handle on the child that it gives.
  virtual dfs_state_ptr get_child() = 0;

 private:
  dfs_state* parent_;
  dfs_state_ptr parent_use_;  // taken only on being handed out, since until then the parent holds this state
  int depth_;
};

// The next solution in pre-order from this state on, or null. A solution's own children are never explored: to find the
// one after it, search again from its parent.
dfs_state_ptr perform_depth_first_search(dfs_state_ptr start);

}  // namespace qel
