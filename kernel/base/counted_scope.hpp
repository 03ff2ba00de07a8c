// A way of working that holds while an object of its own class lives, and that callees ask about.
#pragma once

namespace qel {

// The base of such a class.
template <class Scope>
class [[nodiscard]] counted_scope {
 public:
  counted_scope(counted_scope const&) = delete;
  counted_scope& operator=(counted_scope const&) = delete;

  static int count() { return count_; }
  static bool any() { return count_ > 0; }

 protected:
  counted_scope() { ++count_; }
  ~counted_scope() { --count_; }

 private:
  static inline int count_ = 0;
};

}  // namespace qel
