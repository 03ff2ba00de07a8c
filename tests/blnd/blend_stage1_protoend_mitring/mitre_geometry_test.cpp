/*
 * Works out by hand the surface and the curve on which two blends meet at a corner, and compares
 * them with what the kernel finds. The first test takes pairs of edges through the origin in the
 * plane z = 0 and measures signed distances to both from points on the mitre surface. The second
 * intersects two cylinders through a request holding ends, springs, box and convexity, then checks
 * both the curve returned and the end point written back into the request.
 */
#include <gtest/gtest.h>

#include "blnd/blend_stage1_protoend_mitring/mitre_curves.hpp"
#include "blnd/blend_stage1_protoend_mitring/mitre_surface.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

namespace {

QELposition const origin;
QELunit_vector const up(0, 0, 1);

// The major axis runs from the centre back to the origin, so parameter 0 falls on the origin,
// where the test evaluates the incoming edge.
ellipse circle_through_origin(double x, double y, bool anticlockwise) {
  return {QELposition(x, y, 0), anticlockwise ? up : -up, QELvector(-x, -y, 0)};
}

// Positive on the left seen from above: with tangent (1, 0, 0) and the point at (0, 1, 0) from its
// foot, the product is 1.
double offset_to_left(curve const& path, QELposition const& point) {
  QELposition foot;
  QELunit_vector tangent;
  path.point_perp(point, foot, tangent);
  return triple_product(tangent, point - foot, up);
}

TEST(mitre_surface, lies_at_equal_offsets_from_both_edges) {
  straight const line(origin, {1, 0, 0}), turned(origin, {1, 2, 0}), tangent(origin, {1, 0, 0});
  ellipse const left = circle_through_origin(-10, 2, true), wider = circle_through_origin(-3, 20, true),
                hollow = circle_through_origin(12, -5, false), smooth = circle_through_origin(0, 10, true);
  std::pair<curve const*, curve const*> const corners[] = {{&line, &turned}, {&line, &left},     {&left, &line},
                                                           {&line, &hollow}, {&wider, &left},    {&wider, &hollow},
                                                           {&hollow, &left}, {&tangent, &smooth}};
  for (auto const& [in, out] : corners) {
    // The incoming circle's normal takes precedence: hollow into left gets -up, while wider into
    // hollow gets up.
    QELunit_vector const normal = is_ellipse(in)    ? as<ellipse>(in)->normal
                                  : is_ellipse(out) ? as<ellipse>(out)->normal
                                                    : up;
    std::unique_ptr<surface> const mitre = find_mitre_surface(*in, *out, origin, normal, 0.0, 0.0, 1.0);
    ASSERT_TRUE(mitre);
    EXPECT_GT(dot(mitre->point_normal(origin), in->eval_direction(0.0)), 0.0);
    for (double const offset : {-1.0, 0.0, 1.0}) {
      // For the line, an offset of 1 starts the search at (0, 1, 1). The foot may slide sideways
      // but must keep its height.
      QELposition const on = mitre->find_foot(origin + offset * (cross(up, in->eval_direction(0.0)) + up)).point;
      EXPECT_NEAR(offset_to_left(*in, on), offset_to_left(*out, on), QELresabs);
      EXPECT_NEAR(on.z(), offset, QELresabs);
    }
  }
}

// Rounds on the top edges along x and y of a block that fills x, y > 0 and z < 0.
TEST(mitre_curves, run_from_the_side_to_where_the_rounds_touch_the_top) {
  for (double const wide : {2.0, 3.0}) {
    for (int const traced : {1, 0}) {
      option_scope const tracing(new_mitre_cross, traced);
      cone const arriving({2, 0, -2}, {0, 1, 0}, {2, 0, 0}, 1.0, 0.0, 1.0);
      cone const leaving({0, wide, -wide}, {1, 0, 0}, {0, wide, 0}, 1.0, 0.0, 1.0);
      straight const arriving_spring({2, 0, 0}, {0, 1, 0}), leaving_spring({0, wide, 0}, {1, 0, 0});
      // At z = -2 the arriving cylinder touches the side x = 0. The leaving one is there at y = 0
      // when wide is 2, and at y = 3 - sqrt(9 - 1), about 0.17, when wide is 3.
      QELposition const side(0, wide - std::sqrt(wide * wide - (wide - 2) * (wide - 2)), -2), top(2, wide, 0);

      mitre_curve_request request;
      request.start = {.pos = side, .dir = up, .known = true, .univex = true};
      // With unequal radii the end is passed as not known, and the call must write top into the
      // request itself.
      request.end = {.pos = wide == 2.0 ? top : origin, .dir = {}, .known = wide == 2.0, .univex = true};
      request.on_curve_1 = &arriving_spring;
      request.on_curve_2 = &leaving_spring;
      request.box = QELbox({0, 0, -10}, {10, 10, 0});
      request.sense = {.by_convexity = true, .convex = true};

      surf_surf_list const found = new_curs_from_sur_sur_thru_pnt(&arriving, &leaving, request);
      ASSERT_TRUE(found && !found->next && found->end_term);
      EXPECT_EQ(request.end.pos, top);
      // Cylinders of equal radius whose axes cross meet in plane ellipses; radii 2 and 3 do not.
      EXPECT_EQ(is_ellipse(found->cur.get()), wide == 2.0);
      EXPECT_TRUE(found->cur->test_point_tol(side));
      EXPECT_GT(found->cur->point_direction(side).z(), 0.0);
    }
  }
}

}  // namespace

}  // namespace qel
