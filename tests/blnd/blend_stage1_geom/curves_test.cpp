/*
 * Checks the small pieces from which the bounding curves of a blend are built: stretches of a
 * closed curve, springs held as a point or a curve, and arcs cut by a box. Nearly all cases use
 * plain circles whose parameter is the angle from the x axis, so the expected values follow by
 * hand. The recurring difficulty is the seam, where a stretch may start at a larger parameter than
 * it ends.
 */
#include <gtest/gtest.h>

#include "blnd/blend_stage1_geom/cross_curves.hpp"
#include "blnd/blend_stage1_geom/curve_intervals.hpp"
#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

namespace {

ellipse circle(double radius, double height = 0.0) { return {{0, 0, height}, {0, 0, 1}, {radius, 0, 0}}; }

TEST(curve_interval, intersects_through_the_seam) {
  ellipse const ring = circle(1);
  // A start above the end means that the stretch runs through the seam: from 2 up to pi, then from
  // -pi to -2.
  curve_interval const seam(2.0, -2.0, &ring);
  EXPECT_NEAR(seam.length(), QEL_TWO_PI - 4.0, 1e-12);
  EXPECT_TRUE(seam >> 3.0 && seam >> -3.0 && !(seam >> 0.0));

  struct {
    double from, to, common_from, common_to;
  } const cases[] = {{2.5, 3.0, 2.5, 3.0},
                     {1.0, 2.5, 2.0, 2.5},
                     {-2.5, 1.0, -2.5, -2.0},
                     {-2.2, 2.6, 2.0, 2.6},
                     {2.5, -1.0, 2.5, -2.0}};
  // The fourth row meets the seam stretch twice, from -2.2 to -2 and from 2 to 2.6, and the longer
  // piece is the answer. Both orders of the operands must agree.
  for (auto const& c : cases) {
    curve_interval const other(c.from, c.to, &ring);
    for (curve_interval const& common : {seam & other, other & seam}) {
      EXPECT_NEAR(common.start_pt(), c.common_from, 1e-12) << c.from;
      EXPECT_NEAR(common.end_pt(), c.common_to, 1e-12) << c.from;
    }
  }
  EXPECT_TRUE(disjoint(seam, {-1.0, 1.0, &ring}));
  curve_interval const touching(1.0, 2.0, &ring);
  // The two share just the end point 2.0, which is too little to overlap and too much to be
  // disjoint.
  EXPECT_FALSE((seam && touching) || disjoint(seam, touching));

  // An equal copy still counts as another curve.
  ellipse const twin = ring;
  EXPECT_EQ(trap_errors([&] { seam& curve_interval(true, &twin); }).error_number(), BL_CURVES_DIFFER);
}

TEST(point_cur, negating_keeps_the_stretch_and_starts_it_in_the_curves_range) {
  point_cur spring(circle(2), QELinterval(2.0, 4.0));
  QELposition const end = spring.cur()->eval_position(4.0);
  spring.negate();
  // Reversing turns the range 2 to 4 into -4 to -2, which is moved up by a period to start at 2 pi
  // - 4 = 2.283. The old end is the new start.
  EXPECT_NEAR(spring.range().start_pt(), QEL_TWO_PI - 4.0, 1e-12);
  EXPECT_TRUE(same_point(spring.cur()->eval_position(spring.range().start_pt()), end));
  EXPECT_EQ(trap_errors([&] { spring.pos(); }).error_number(), BL_POINT_CUR);
}

TEST(point_cur, a_plane_picks_the_place_where_each_curve_passes_forwards) {
  ffblend_geom_ptr const rim =
      make_handle<ffblend_geom>(point_cur(-circle(4, 1)), point_cur(circle(5)), point_cur(circle(4)), nullptr);
  QELposition left, right, centre;
  // The plane y = 0 meets each circle at a positive and a negative x. The spine and the right
  // spring run along the plane's normal at positive x, so that crossing is taken, although the
  // plane's root at x = -1 is nearer to the other.
  ASSERT_TRUE(find_spring_points(rim.get(), plane({-1, 0, 0}, {0, 1, 0}), QELbox::everywhere(), left, right, centre));
  EXPECT_TRUE(same_point(left, {4, 0, 1}) && same_point(right, {5, 0, 0}) && same_point(centre, {4, 0, 0}));
}

TEST(cross_curves, the_nearest_arc_in_a_box_may_run_through_the_seam) {
  // The box keeps |y| <= 1, which leaves one arc around angle 0 and one around pi. The point (-2,
  // 0, 0) selects the second, given as one range past pi instead of two pieces.
  QELinterval const arc = box_ellipse(circle(2), QELbox({-3, -1, -1}, {3, 1, 1}), {-2, 0, 0});
  EXPECT_NEAR(arc.start_pt(), 5 * QEL_PI / 6, 1e-9);
  EXPECT_NEAR(arc.end_pt(), 7 * QEL_PI / 6, 1e-9);
  EXPECT_TRUE(box_ellipse(circle(2), QELbox({5, 5, -1}, {6, 6, 1}), {}).empty());
}

}  // namespace

}  // namespace qel
