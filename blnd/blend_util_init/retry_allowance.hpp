// What an operation may spend before it fails for good.
//
// A failed fix is tried again in up to four ways, and its edges in another order. Each takes about as long as the first
// try, so a hopeless request on marched surfaces would keep its caller waiting several times over.
#pragma once

#include "kernel/blend_surfaces/solved_slices.hpp"
#include "kernel/geometry/surf_int_cur.hpp"

namespace qel {

class retry_allowance {
 public:
  // Whether so little has been done since this was made that more of it is worth a try.
  bool left() const {
    return slice_limit::refusals() == refusals_before_ && solved_curve_points() - points_before_ < most_points &&
           solved_slices() - slices_before_ < most_slices;
  }

 private:
  // Retries hardly ever succeed after more than 10000 points or 40000 slices.
  static constexpr long most_points = 150000;
  static constexpr long most_slices = 60000;
  long points_before_ = solved_curve_points();
  long slices_before_ = solved_slices();
  long refusals_before_ = slice_limit::refusals();
};

}  // namespace qel
