// What an operation may spend before it fails for good.
//
// What fails is tried again in other ways (blend_fix/ways.hpp). Each takes about as long as the first, so a hopeless
// request on marched surfaces would keep its caller waiting many times over.
#pragma once

#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/base/counted_scope.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/blend_surfaces/solved_slices.hpp"
#include "kernel/geometry/surf_int_cur.hpp"

namespace qel {

// Whether the caller lets anything be tried again. If not, a failure is that of the one run.
inline bool may_retry() { return bl_retry_allow.on() && !debug_reboolean_option.on(); }

class retry_allowance {
 public:
  // While one lives, nothing is tried again. What it spends does not count if it is undone, since it was for speed
  // alone.
  class [[nodiscard]] single_try : public counted_scope<single_try> {
   public:
    ~single_try() {
      if (succeeded_) return;
      forgiven_points += solved_curve_points() - points_before_;
      forgiven_slices += solved_slices() - slices_before_;
      forgiven_refusals += slice_limit::refusals() - refusals_before_;
    }
    void keep() { succeeded_ = true; }

   private:
    long points_before_ = solved_curve_points(), slices_before_ = solved_slices();
    long refusals_before_ = slice_limit::refusals();
    bool succeeded_ = false;
  };

  // While it lives, a new allowance is what is left of this one. What failed and was undone counts for each try after
  // it, and those within that have retries of their own.
  class [[nodiscard]] inheritance {
   public:
    explicit inheritance(retry_allowance const& from) {
      spent_points = from.points();
      spent_slices = from.slices();
    }
    ~inheritance() {
      spent_points = outer_points_;
      spent_slices = outer_slices_;
    }
    inheritance(inheritance const&) = delete;
    inheritance& operator=(inheritance const&) = delete;

   private:
    long outer_points_ = spent_points, outer_slices_ = spent_slices;
  };

  struct cost {
    long points, slices, refusals;
    cost operator-(cost const& earlier) const {
      return {points - earlier.points, slices - earlier.slices, refusals - earlier.refusals};
    }
  };
  // Since the program started. What is known to cost as much again may be spent without being done.
  static cost spent_so_far() { return {all_points(), all_slices(), refusals()}; }
  static void spend(cost const& again) {
    forgiven_points -= again.points;
    forgiven_slices -= again.slices;
    forgiven_refusals -= again.refusals;
  }

  // Whether so little has been done since this was made that more of it is worth a try, if the caller allows any.
  bool left() const {
    return may_retry() && !single_try::any() && refusals() == refusals_before_ && points() < most_points &&
           slices() < most_slices;
  }

  // Whether all surfaces since then had closed forms, which are exact far below the resolution.
  bool only_closed_forms() const { return slices() == 0; }

 private:
  // Retries hardly ever succeed after more than 10000 points or 40000 slices.
  static constexpr long most_points = 150000;
  static constexpr long most_slices = 60000;
  static inline long spent_points = 0, spent_slices = 0;
  static inline long forgiven_points = 0, forgiven_slices = 0, forgiven_refusals = 0;

  static long all_points() { return solved_curve_points() - forgiven_points; }
  static long all_slices() { return solved_slices() - forgiven_slices; }
  static long refusals() { return slice_limit::refusals() - forgiven_refusals; }
  long points() const { return all_points() - points_before_; }
  long slices() const { return all_slices() - slices_before_; }

  long points_before_ = all_points() - spent_points;
  long slices_before_ = all_slices() - spent_slices;
  long refusals_before_ = refusals();
};

}  // namespace qel
