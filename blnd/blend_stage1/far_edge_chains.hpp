// Whether one ball that rests on a far edge may serve a whole chain, beside one edge of which a face is too narrow.
//
// That ball does not always come to the ends of the chain, where other blends may meet it in mitres, or the wall beyond
// may be one that its cap does not fit. The fix is then tried again, in which each edge has a ball of its own.
#pragma once

#include <utility>

namespace qel {

class far_edge_chains {
 public:
  // While it lives, there are none.
  far_edge_chains() : outer_(std::exchange(forbidden_, true)) {}
  far_edge_chains(far_edge_chains const&) = delete;
  far_edge_chains& operator=(far_edge_chains const&) = delete;
  ~far_edge_chains() { forbidden_ = outer_; }

  static bool forbidden() { return forbidden_; }
  static void note_one() { any_made_ = true; }
  // Since this was asked last.
  static bool any_made() { return std::exchange(any_made_, false); }

 private:
  static inline bool forbidden_ = false;
  static inline bool any_made_ = false;

  bool outer_;
};

}  // namespace qel
