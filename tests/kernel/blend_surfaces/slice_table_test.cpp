#include "kernel/blend_surfaces/src/slice_table.hpp"

#include <gtest/gtest.h>

#include <cmath>

namespace qel {

namespace {

// As over a support that follows a B-spline, whose third derivatives leap at its knots. Where two blends meet at a few
// millionths of a radian, their edge moves nearly a million times as far as they do.
TEST(SliceTable, IsAsGoodAsExactAcrossKnots) {
  constexpr double knot = 0.7;
  for (double leap = 1e-9; leap < 1; leap *= 2) {
    auto const bend = [&](double v) { return v > knot ? leap * (v - knot) : 0.0; };
    auto const centre = [&](double v) { return QELposition(bend(v) * (v - knot) * (v - knot), 0, v); };
    auto const solve = [&](v_bl_contacts& slice, int) {
      slice.spine.P = slice.reference = centre(slice.v);
      slice.spine.d[0] = {3 * bend(slice.v) * (slice.v - knot), 0, 1};
      return true;
    };
    slice_table table({0, 2}, {}, 0);
    double worst = 0;
    for (int i = 1; i < 200; ++i) {
      std::optional<v_bl_contacts> const slice = table.slice_at(0.01 * i, solve);
      if (slice) worst = std::max(worst, distance(slice->centre(), centre(slice->v)));
    }
    EXPECT_LT(worst, 2e-10) << leap;
  }
}

// Balls are solved for to a length, which is a larger angle for the tiny ones.
TEST(SliceTable, IsOfUseForTinyBalls) {
  for (double const radius : {1.0, 1e-2, 1e-5}) {
    int solved = 0;
    auto const solve = [&](v_bl_contacts& slice, int) {
      double const v = slice.v, noise = 5e-13 * std::sin(1e5 * v);
      slice.spine = {QELposition(0, 0, v), {QELvector(0, 0, 1)}};
      for (int const side : {0, 1}) {
        slice.radius[side] = radius;
        slice.towards[side][0] = QELvector(1, noise / radius, 0);
        slice.contact[side] = {slice.centre() + radius * slice.towards[side][0], {QELvector(0, 0, 1)}};
      }
      slice.reference = slice.centre();
      ++solved;
      return true;
    };
    slice_table table({0, 2}, {}, 0);
    for (int i = 1; i < 1000; ++i) table.slice_at(0.002 * i, solve);
    EXPECT_LT(solved, 50) << radius;
  }
}

}  // namespace

}  // namespace qel
