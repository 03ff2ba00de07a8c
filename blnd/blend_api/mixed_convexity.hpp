// Fixing blends of different convexity that meet, one convexity after the other.
#pragma once

namespace qel {

class ENTITY_LIST;

// Failures are raised. `stage` is what the last pass of `fix_blends` left.
void fix_mix_blends(ENTITY_LIST const& ents, int& stage);

// While one of these lives, the convexity that would go last goes first. The later blends run on over the earlier ones,
// which may leave them too little room.
class [[nodiscard]] other_convexity_first {
 public:
  other_convexity_first() { ++count_; }
  other_convexity_first(other_convexity_first const&) = delete;
  other_convexity_first& operator=(other_convexity_first const&) = delete;
  ~other_convexity_first() { --count_; }

  static bool wanted() { return count_ > 0; }

 private:
  static inline int count_ = 0;
};

}  // namespace qel
