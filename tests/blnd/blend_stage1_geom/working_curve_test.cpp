/*
 * Checks that two end points with their directions are joined by the simplest curve that fits
 * them, a line, an arc or a spline, and by none where no sensible joint exists.
 */
#include <gtest/gtest.h>

#include "blnd/blend_stage1_geom/marched_round.hpp"

namespace qel {

TEST(WorkingCurve, JoinsTwoSectionsWithTheSimplestCurve) {
  QELposition const start(0, 0, 0);
  QELunit_vector const along_x(1, 0, 0), along_y(0, 1, 0);
  struct {
    QELposition end;
    QELunit_vector end_dir;
    int type;
  } const cases[] = {{{4, 0, 0}, along_x, straight_type},
                     {{3, 3, 0}, along_y, ellipse_type},
                     {{5, 2, 0}, along_y, intcurve_type},
                     {{5, 2, 0}, along_x, intcurve_type}};
  // The end (3, 3) with a quarter turn fits a circle of radius 3 around (0, 3). At (5, 2) the two
  // legs differ, so a spline is needed.
  for (auto const& [end, end_dir, type] : cases) {
    auto const guide = fit_curve(start, along_x, end, end_dir);
    ASSERT_TRUE(guide);
    EXPECT_EQ(guide->type(), type);
    EXPECT_TRUE(guide->test_point_tol(start) && guide->test_point_tol(end));
    EXPECT_TRUE(guide->point_direction(start) == along_x && guide->point_direction(end) == end_dir);
  }
  EXPECT_FALSE(fit_curve(start, along_x, start, along_y));
  // The end lies behind the start while both directions point ahead.
  EXPECT_FALSE(fit_curve(start, along_x, {-4, 0, 0}, along_x));
}

}  // namespace qel
