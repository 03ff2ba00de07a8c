// Something that stage one does where it can, and that a fix which has failed with it may be tried again without.
//
// `Choice` only tells one such thing from the others.
#pragma once

#include <utility>

namespace qel {

template <class Choice>
class avoidable_choice {
 public:
  // While it lives, the choice is not made.
  avoidable_choice() : outer_(std::exchange(forbidden_, true)) {}
  avoidable_choice(avoidable_choice const&) = delete;
  avoidable_choice& operator=(avoidable_choice const&) = delete;
  ~avoidable_choice() { forbidden_ = outer_; }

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
