// Bounds a search that leads to searches of its own kind, as where one procedural surface is defined by another.
//
// Each level multiplies the steps, so a search without a solution can take minutes although every level has its limit.
#pragma once

#include "kernel/base/counted_scope.hpp"

namespace qel {

// While one lives, the searches that start have limits of their own, as their results will serve others.
class counted_searches_apart : public counted_scope<counted_searches_apart> {};

// One lives in each running search of the kind that the owner makes.
template <class Owner, int most_steps>
class counted_search {
 public:
  counted_search() : outer_depth_(depth_), outer_steps_(steps_), outer_apart_(apart_) {
    if (apart_ != counted_searches_apart::count()) {
      apart_ = counted_searches_apart::count();
      depth_ = 0;
    }
    if (depth_++ == 0) steps_ = 0;
  }
  ~counted_search() {
    depth_ = outer_depth_;
    if (apart_ != outer_apart_) steps_ = outer_steps_;
    apart_ = outer_apart_;
  }
  counted_search(counted_search const&) = delete;
  counted_search& operator=(counted_search const&) = delete;

  bool outermost() const { return depth_ == 1; }
  // False when the outermost search has taken too many with all that it led to.
  static bool count_step() { return ++steps_ <= most_steps; }

 private:
  static inline int depth_ = 0;
  static inline int steps_ = 0;
  static inline int apart_ = 0;
  int outer_depth_, outer_steps_, outer_apart_;
};

}  // namespace qel
