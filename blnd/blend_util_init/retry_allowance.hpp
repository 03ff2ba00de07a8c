// What an operation may spend before it fails for good.
//
// What fails is tried again in other ways (blend_fix/ways.hpp). Each takes about as long as the first, so a hopeless
// request on marched surfaces would keep its caller waiting many times over.
#pragma once

#include <cstdint>
#include <utility>

#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/base/counted_scope.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/blend_surfaces/solved_slices.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/model/bulletin_board.hpp"

namespace qel {

// Whether the caller lets anything be tried again. If not, a failure is that of the one run.
inline bool may_retry() { return bl_retry_allow.on() && !debug_reboolean_option.on(); }

class retry_allowance {
 public:
  struct cost {
    long points, slices, refusals, failed_fixes;
    cost operator+(cost const& other) const {
      return {points + other.points, slices + other.slices, refusals + other.refusals,
              failed_fixes + other.failed_fixes};
    }
    cost operator-(cost const& other) const {
      return {points - other.points, slices - other.slices, refusals - other.refusals,
              failed_fixes - other.failed_fixes};
    }
  };
  // Since the program started. What is known to cost as much again may be spent without being done.
  static cost spent_so_far() {
    return cost{solved_curve_points(), solved_slices(), slice_limit::refusals(), 0} + spent_otherwise;
  }
  // Less than nothing gives back what a try has cost that is not to count. But one operation gets only so much for
  // free, or a hopeless request would be tried again without end.
  static void spend(cost const& again) {
    if ((again.points < 0 || again.slices < 0) && !may_give_back(-again.points, -again.slices)) return;
    spent_otherwise = spent_otherwise + again;
  }
  // What has been spent since then does not count, unless it was refused to go on.
  static void give_back_since(cost const& before) {
    cost back = before - spent_so_far();
    back.refusals = 0;
    spend(back);
  }
  static void count_failed_fix() { ++spent_otherwise.failed_fixes; }

  // While one lives, nothing is tried again. What it spends does not count if it is undone, since it was for speed
  // alone.
  class [[nodiscard]] single_try : public counted_scope<single_try> {
   public:
    ~single_try() {
      if (!succeeded_) spend(before_ - spent_so_far());
    }
    void keep() { succeeded_ = true; }

   private:
    cost before_ = spent_so_far();
    bool succeeded_ = false;
  };

  // While it lives, a new allowance is what is left of this one. What failed and was undone counts for each try after
  // it, and those within that have retries of their own.
  class [[nodiscard]] inheritance {
   public:
    explicit inheritance(retry_allowance const& from) {
      inherited = from.spent();
      inherited.refusals = 0;
    }
    ~inheritance() { inherited = outer_; }
    inheritance(inheritance const&) = delete;
    inheritance& operator=(inheritance const&) = delete;

   private:
    cost outer_ = inherited;
  };

  // While it lives, a new allowance is whole again.
  class [[nodiscard]] fresh_start {
   public:
    fresh_start() = default;
    ~fresh_start() { inherited = outer_; }
    fresh_start(fresh_start const&) = delete;
    fresh_start& operator=(fresh_start const&) = delete;

   private:
    cost outer_ = std::exchange(inherited, cost{});
  };

  // Whether so little has been done since this was made that more of it is worth a try, if the caller allows any.
  // `more` is known to come on top.
  bool left(cost const& more = {}) const {
    cost const now = spent() + more;
    return lasts_for(now) && now.failed_fixes < most_failed_fixes;
  }
  // Whether nothing is left only because so many fixes have failed, all in closed forms. Those that fail again and
  // again take no time.
  bool only_fixes_used_up() const { return !left() && lasts_for(spent()) && only_closed_forms(); }

  // Whether all surfaces since then had closed forms, which are exact far below the resolution.
  bool only_closed_forms() const { return spent().slices == 0; }

 private:
  // Retries hardly ever succeed after more than 40000 slices, nor after more than 10000 points, unless blends just use
  // up a wall.
  static constexpr long most_points = 300000;
  static constexpr long most_slices = 60000;
  static constexpr long most_free_points = 3 * most_points, most_free_slices = 3 * most_slices;
  // Closed forms need neither, but where many edges are asked for, each way makes dozens of fixes.
  static constexpr long most_failed_fixes = 100;
  static inline cost inherited{}, spent_otherwise{};
  static inline long free_points = 0, free_slices = 0;  // since that operation began
  static inline std::uint64_t operation_of_free_tries = 0;

  static bool may_give_back(long points, long slices) {
    if (std::exchange(operation_of_free_tries, operation_under_way()) != operation_under_way())
      free_points = free_slices = 0;
    if (free_points + points > most_free_points || free_slices + slices > most_free_slices) return false;
    free_points += points;
    free_slices += slices;
    return true;
  }

  cost spent() const { return spent_so_far() - before_; }
  static bool lasts_for(cost const& now) {
    return may_retry() && !single_try::any() && now.refusals == 0 && now.points < most_points &&
           now.slices < most_slices;
  }

  cost before_ = spent_so_far() - inherited;
};

}  // namespace qel
