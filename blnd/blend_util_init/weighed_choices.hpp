// Which of the choices that a fix goes by have made a difference to it. Had another one been made differently, the fix
// would have come out the same.
#pragma once

#include <utility>

namespace qel {

class weighed_choices {
 public:
  enum choice : unsigned {
    exactness = 1,          // whether coarser resolutions are held back (exact_fixes)
    remote_features = 2,    // whether features away from the edge are sought from the start (remote_ints)
    limits_to_widening = 4  // whether blends under another one may be widened freely (widening_limits)
  };

  // For where something depends on the choice. Answers it.
  static bool weigh(choice which, bool made) {
    weighed |= which;
    return made;
  }

  // For those that have been found to matter before.
  static void note(unsigned known) { weighed |= known; }

  // Collects those that are weighed while it lives.
  class watch {
   public:
    watch() : outer_(std::exchange(weighed, 0)) {}
    watch(watch const&) = delete;
    watch& operator=(watch const&) = delete;
    ~watch() { weighed |= outer_; }

    unsigned found() const { return weighed; }

   private:
    unsigned outer_;
  };

 private:
  static inline unsigned weighed = 0;
};

}  // namespace qel
