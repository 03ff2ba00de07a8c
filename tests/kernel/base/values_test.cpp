/*
 * Pins down the arithmetic of intervals, boxes, vectors and transforms, mostly where emptiness, a
 * sign or a zero length could upset it. The tests share nothing and can run in any order.
 */
#include "kernel/base/values.hpp"

#include <gtest/gtest.h>

#include "kernel/base/messages/base.hpp"

namespace qel {

TEST(Interval, OrdersItsEndsAndKeepsEmptyNeutral) {
  EXPECT_EQ(QELinterval(3.0, 1.0).start_pt(), 1.0);
  EXPECT_TRUE((-QELinterval()).empty());
  EXPECT_TRUE(enlarge_interval(QELinterval(), 5.0).empty());
  EXPECT_TRUE((QELinterval() | QELinterval(4.0, 5.0)) == QELinterval(4.0, 5.0));
  EXPECT_TRUE((QELinterval(0.0, 1.0) & QELinterval(2.0, 3.0)).empty());
  // From 2 upwards, times -0.5, becomes everything up to -1, so the bounded end changes sides.
  EXPECT_EQ((QELinterval(interval_finite_below, 2.0) * -0.5).type(), interval_finite_above);
  EXPECT_TRUE((QELinterval(interval_infinite) + 7.0).infinite());
}

TEST(Interval, ReducesByWholePeriods) {
  // A value inside the range stays, even at its end, and a period of 0 changes nothing. If the
  // range is shorter than the period, the nearest candidate wins: 7.5 could become 3.5 or -0.5,
  // and -0.5 lies closer to [0, 1].
  struct {
    double low, high, period, value, expected;
  } const cases[] = {{0, 4, 4, 9, 1}, {0, 4, 4, -1, 3},     {0, 4, 4, 4, 4},
                     {0, 4, 0, 9, 9}, {0, 1, 4, 7.5, -0.5}, {0, 1, 4, -2.5, 1.5}};
  for (auto const& c : cases)
    EXPECT_DOUBLE_EQ(reduce_to_range({c.low, c.high}, c.period, c.value), c.expected) << c.value;
}

TEST(Box, FlatBoxesTouchAndDisjointOnesHaveNoCommonPart) {
  QELbox const floor({0, 0, 0}, {1, 1, 0});
  EXPECT_TRUE(floor && QELbox({1, 0, 0}, {1, 1, 1}));
  EXPECT_TRUE((floor & (floor + QELvector(0, 0, 1))).empty());
  EXPECT_TRUE(QELbox::everywhere() >> floor);
  EXPECT_FALSE(QELbox() && floor);
}

TEST(Vector, DirectionsAndAngles) {
  EXPECT_TRUE(normalise(QELvector()).is_zero(0.0));
  EXPECT_FALSE(parallel({1, 0, 0}, {-2, 0, 0}));
  EXPECT_TRUE(biparallel({1, 0, 0}, {-2, 0, 0}));
  EXPECT_DOUBLE_EQ(angle_between({1, 0, 0}, {0, -1, 0}, {0, 0, 1}), 1.5 * QEL_PI);
  // Noise just below zero must not come out as nearly a full turn.
  EXPECT_EQ(angle_between({1, 0, 0}, {1, -1e-15, 0}, {0, 0, 1}), 0.0);
  EXPECT_EQ(trap_errors([] { orvo_atan2(0.0, 0.0); }).error_number(), BASE_ZERO_VECTOR_ANGLE);
}

TEST(Transform, ComposesLeftToRightAndInverts) {
  // The point (1, 0, 0) goes to (0, 1, 0), (0, 2, 0), (0, 2, 1) and at last (0, -2, 1). The axis
  // of the rotation need not have unit length.
  QELtransf const t = rotate_transf(QEL_HALF_PI, {0, 0, 3}) * scale_transf(2.0) * translate_transf({0, 0, 1}) *
                      reflect_transf({0, 1, 0});
  QELposition const p(1, 0, 0);
  EXPECT_TRUE(p * t == QELposition(0, -2, 1));
  EXPECT_TRUE((t * t.inverse()).identity());
  EXPECT_TRUE(t.reflect());
  EXPECT_EQ(t.scaling(), 2.0);
  EXPECT_DOUBLE_EQ((QELunit_vector(1, 1, 0) * t).len(), 1.0);
}

}  // namespace qel
