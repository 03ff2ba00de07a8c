// Bounds a search that leads to searches of its own kind, as where one procedural surface is defined by another.
//
// Each level multiplies the steps, so a search without a solution can take minutes although every level has its limit.
#pragma once

namespace qel {

// One lives in each running search of the kind that the owner makes.
template <class Owner, int most_steps>
class counted_search {
 public:
  counted_search() {
    if (depth_++ == 0) steps_ = 0;
  }
  ~counted_search() { --depth_; }
  counted_search(counted_search const&) = delete;
  counted_search& operator=(counted_search const&) = delete;

  bool outermost() const { return depth_ == 1; }
  // False when the outermost search has taken too many with all that it led to.
  static bool count_step() { return ++steps_ <= most_steps; }

 private:
  static inline int depth_ = 0;
  static inline int steps_ = 0;
};

}  // namespace qel
