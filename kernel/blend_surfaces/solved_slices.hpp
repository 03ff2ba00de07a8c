#pragma once

#include <limits>

namespace qel {

// How many slices of variable-radius blends have been solved for since the program started: what
// `solved_curve_points` is to marched ones. Those that were interpolated count as far less.
long solved_slices();
void count_solved_slices(long again);

// Bounds the slices that some work may solve for while this lives. Once they are used up no ball is found any more, so
// that the work soon fails, whatever it was about. Where blends rest on curves on other blends, each slice may take
// hundreds of points, so these have a bound, too.
class slice_limit {
 public:
  explicit slice_limit(long most, long most_points = std::numeric_limits<long>::max());
  ~slice_limit();
  slice_limit(slice_limit const&) = delete;
  slice_limit& operator=(slice_limit const&) = delete;

  bool reached() const { return refusals() != refusals_before_; }
  // How many searches have been refused since the program started.
  static long refusals();
  // Whether no more points may be solved for. Counts as a refusal.
  static bool refuses_points();

 private:
  long outer_, outer_points_;
  long refusals_before_ = refusals();
};

}  // namespace qel
