/*
 * Checks curves in two ways: by properties that hold for the whole specimen list, and by hand-made
 * cases whose answers are known in closed form. The property tests mostly go through
 * for_each_variant, which hands the same check a specimen as made, negated, transformed and
 * restored, and they sample it at a common set of fractions of its range. The intersection tests
 * build curves from sample points or a rough guide on nearly tangent surfaces, where the normals
 * say little about direction. The last tests cover interpolation, projection and the errors raised
 * for degenerate input.
 */
#include <limits>

#include "kernel/base/messages/curve.hpp"
#include "kernel/geometry/bounded_curve.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/curve_interp.hpp"
#include "kernel/geometry/extend.hpp"
#include "tests/kernel/geometry/specimens.hpp"

namespace qel {

namespace {

// The fractions are uneven, so they miss symmetric places such as the middle. They also keep at
// least 0.037 of the range from either end, which leaves room for the difference steps and the
// small boxes taken around them.
constexpr double fractions[] = {0.037, 0.213, 0.471, 0.733, 0.958};

// Expects the curve at t to lie on each surface it is defined by. An intersection of offset
// surfaces stands off by the size of its offset on that side, so with offsets 0.5 and 1.0 the foot
// is 0.5 away on side 0 and 1.0 on side 1. Curves that are not intcurves, and sides without a
// surface, pass unchecked.
void expect_on_its_surfaces(curve const& shape, double t) {
  if (!CUR_is_intcurve(shape)) return;
  int_cur const& definition = as<intcurve>(shape).get_int_cur();
  auto const* meeting = dynamic_cast<surf_int_cur const*>(&definition);
  for (int const side : {0, 1}) {
    if (!definition.surf(side)) continue;
    QELposition const point = shape.eval_position(t);
    EXPECT_NEAR(distance(definition.surf(side)->find_foot(point).point, point),
                meeting ? std::fabs(meeting->offset(side)) : 0.0, 1e-9);
  }
}

TEST(Curves, DerivativesAgreeWithDifferences) {
  for_each_variant(curve_specimens(), [](curve const& shape) {
    // The step scales with the range, so short and long curves are differenced with the same
    // relative accuracy.
    double const h = 1e-4 * shape.param_range().length();
    for (double const fraction : fractions) {
      double const t = shape.param_range().interpolate(fraction);
      QELvector d[3], below[2], above[2];
      shape.evaluate(t, d);
      QELvector const chord = shape.evaluate(t + h, above) - shape.evaluate(t - h, below);
      double const speed = d[0].len();
      EXPECT_LT((chord / (2 * h) - d[0]).len(), 1e-5 * speed);
      // Each derivative is checked against the central difference of the one before it. Adding the
      // speed to the bound keeps it above zero where the higher derivative vanishes, as on a
      // straight line.
      EXPECT_LT(((above[0] - below[0]) / (2 * h) - d[1]).len(), 1e-5 * (speed + d[1].len()));
      // The third derivative is allowed a thousand times more error than the lower two.
      EXPECT_LT(((above[1] - below[1]) / (2 * h) - d[2]).len(), 1e-2 * (speed + d[2].len()));
      expect_on_its_surfaces(shape, t);
    }
  });
}

TEST(Curves, InversionBoxesAndLengths) {
  for_each_variant(curve_specimens(), [](curve const& shape) {
    QELinterval const range = shape.param_range();
    for (double const fraction : fractions) {
      double const t = range.interpolate(fraction);
      QELposition const point = shape.eval_position(t);
      EXPECT_NEAR(shape.param(point), t, 1e-8);
      // The guess lies one period on and 3% of the range off, and the answer must come back in the
      // guess's period, not the base one. Where the period is zero this only tests a poor guess.
      EXPECT_NEAR(shape.param(point, t + shape.param_period() + 0.03 * range.length()), t + shape.param_period(), 1e-8);
      // The point stands off by more than the point tolerance, yet by little enough that t remains
      // its nearest foot.
      QELposition const beside = point + 0.05 * any_perpendicular(shape.eval_deriv(t));
      EXPECT_NEAR(shape.foot_param(beside), t, 1e-8);
      EXPECT_TRUE(shape.test_point_tol(point));
      EXPECT_FALSE(shape.test_point_tol(beside));
      EXPECT_TRUE(shape.bound(range) >> point);
      EXPECT_TRUE(shape.bound({t - 0.02 * range.length(), t + 0.01 * range.length()}) >> point);
    }
    double const to = range.interpolate(0.6);
    // Measures the length up to 60% of the range and walks it back to a parameter, so the two
    // functions must be inverses.
    EXPECT_NEAR(shape.length_param(range.end_pt(), shape.length(range.end_pt(), to)), to, 1e-6);
  });
}

// Negating a curve turns parameter t into -t, and neither the transform nor saving may change the
// parameter further. A range of 2 to 5 must therefore come back as -5 to -2, and the restored
// point at -t is the mirrored original at t.
TEST(Curves, ChangesKeepTheParametrisation) {
  for (auto const& [name, shape] : curve_specimens()) {
    SCOPED_TRACE(name);
    auto const changed = copy_of(*shape);
    changed->negate();
    EXPECT_FALSE(*changed == *shape);
    *changed *= far_mirror();
    auto const restored = through_text(*changed);
    EXPECT_TRUE(*restored == *changed);
    EXPECT_TRUE(restored->param_range() == -shape->param_range());
    EXPECT_EQ(restored->periodic(), shape->periodic());
    for (double const fraction : fractions) {
      double const t = shape->param_range().interpolate(fraction);
      EXPECT_LT(distance(restored->eval_position(-t), shape->eval_position(t) * far_mirror()), 1e-9);
    }
  }
}

TEST(Curves, ExtensionKeepsTheOldStretchAndTheSurfaces) {
  for_each_variant(curve_specimens(), [](curve const& shape) {
    QELinterval const own = shape.param_range(), wanted = enlarge_interval(own, 0.2 * own.length());
    auto const longer = copy_of(shape);
    // A periodic curve already covers its whole course, so extending it must leave the range as it
    // was.
    EXPECT_TRUE(extend_curve(*longer, wanted) == (shape.periodic() ? own : wanted));
    // The extension is made on a copy, and the curve it was copied from must not grow with it.
    EXPECT_TRUE(shape.param_range() == own);
    for (double const fraction : fractions) {
      double const t = own.interpolate(fraction), anywhere = longer->param_range().interpolate(fraction);
      EXPECT_LT(distance(longer->eval_position(t), shape.eval_position(t)), 1e-9);
      // Parameters are drawn from the longer range, so the first and last fractions fall in the
      // added ends, and inversion has to work there too.
      EXPECT_NEAR(longer->foot_param(longer->eval_position(anywhere)), anywhere, 1e-8);
      expect_on_its_surfaces(*longer, anywhere);
    }
  });
}

TEST(Curves, ParameterCurvesFollowTheirCurves) {
  for_each_variant(curve_specimens(), [](curve const& shape) {
    for (int const index : {1, 2}) {
      pcurve const path(shape, index);
      // A curve without a surface on this side gives an undefined pcurve, which has nothing to
      // compare.
      if (path.undefined()) continue;
      EXPECT_TRUE(path.param_range() == shape.param_range());
      for (double const fraction : fractions) {
        double const t = shape.param_range().interpolate(fraction);
        // The pcurve is compared with the foot on the surface and not with the curve point itself,
        // because an offset curve does not lie on its surface.
        QELposition const foot = path.surf().find_foot(shape.eval_position(t)).point;
        EXPECT_LT(distance(path.surf().eval_position(path.eval_position(t)), foot), 2.0 * QELresfit);
      }
    }
  });
}

TEST(Curves, ParameterCurvesLeavePolesAndCrossSeams) {
  sphere const ball(origin, 2.0);
  // This half circle runs from pole to pole. At a pole any v gives the same point, so the end
  // values must be carried over from the neighbouring part of the meridian.
  pcurve const meridian(*ellipse(origin, {1, -1, 0}, {0, 0, 2}).subset({0.0, QEL_PI}), ball);
  EXPECT_NEAR(meridian.eval_position(0.0).v, meridian.eval_position(1.5).v, 1e-7);
  EXPECT_NEAR(meridian.eval_position(QEL_PI).v, meridian.eval_position(1.5).v, 1e-7);
  pcurve const equator(ellipse(origin, z_axis, {0, 2, 0}), ball);
  EXPECT_TRUE(equator.periodic());
  // The parameters are 10 apart, more than one turn, and v must run on by the full 10 and not drop
  // back by 2 pi at the seam.
  EXPECT_NEAR(equator.eval_position(7.0).v - equator.eval_position(-3.0).v, 10.0, 1e-9);
}

TEST(Curves, LimitsAndSplitsOfAPeriodicCurve) {
  ellipse circle(origin, z_axis, x_axis);
  // One cut cannot part a closed loop. It returns nothing and moves the seam to the cut, so the
  // range now starts at 1.
  EXPECT_EQ(circle.split(1.0), nullptr);
  EXPECT_TRUE(circle.periodic() && circle.param_range() == QELinterval(1.0, 1.0 + QEL_TWO_PI));
  circle.limit({2.0, 5.0});
  // The point (1, 0, 0) is at parameter 0, outside 2 to 5, and no longer belongs to the limited
  // curve.
  EXPECT_FALSE(circle.periodic() || circle.closed() || circle.test_point_tol({1, 0, 0}));
  // The parameter 4 - 2 pi is about -2.28 and lies outside the range, so it must first be brought
  // forward by a turn to 4. The returned piece is the front one, and the circle keeps the rest.
  auto const front = circle.split(4.0 - QEL_TWO_PI);
  ASSERT_TRUE(front);
  EXPECT_TRUE(front->param_range() == QELinterval(2.0, 4.0) && circle.param_range() == QELinterval(4.0, 5.0));
}

TEST(Curves, EllipseFindsTheNearestFootFromInside) {
  ellipse const oval(origin, z_axis, 10.0 * x_axis, 0.2);
  // The half axes are 10 and 2. On the long axis the tip is the nearest foot only beyond x = (100
  // - 4) / 10 = 9.6, so 9.7 and 3 fall on different sides of that change, and the centre has two
  // equally near feet.
  for (QELposition const point : {QELposition(0, 0, 0), {3, 0, 0}, {9.7, 0, 0}, {-6, 0.01, 1}, {0, -9, 0}}) {
    double const least = distance(oval.eval_position(oval.foot_param(point)), point);
    for (double t = 0.0; t < QEL_TWO_PI; t += 0.01) ASSERT_LE(least, distance(oval.eval_position(t), point) + 1e-12);
  }
  // The nearest foot is on the upper side, where parameters are positive, but the guess of -1 must
  // lead to the lower one.
  EXPECT_LT(oval.foot_param({3, 0.1, 0}, -1.0), 0.0);

  // The way down from beside a foot does not lead past the tip of a needle to its other leg.
  ellipse const needle(origin, z_axis, 1000.0 * x_axis, 0.005);
  // At 0.07 the legs are 5 sin(0.07) = 0.35 either side of the axis, so 0.7 apart, while the tip
  // is 2.4 away.
  EXPECT_NEAR(needle.foot_param(needle.eval_position(0.07), 0.0701), 0.07, 1e-8);
}

// Equal cylinders meet in ellipses that cross where the cylinders touch.
TEST(IntersectionCurves, StayOnTheirBranchUpToATangency) {
  // With equal radii and positive x and z, this branch is the half ellipse x = z. Its ends at y =
  // -4 and y = 4 are the tangencies, where the normals are parallel and their cross product gives
  // no direction. The fractions below crowd towards the first end.
  auto const half = cylinder_crossing(4.0, 4.0, -QEL_HALF_PI, QEL_HALF_PI, 8);
  for (double const fraction : {0.0, 1e-9, 1e-7, 1e-6, 1e-5, 1e-4, 1e-3, 1e-2, 0.3, 1.0}) {
    double const t = half->param_range().interpolate(fraction);
    QELposition const point = half->eval_position(t);
    EXPECT_NEAR(point.x(), point.z(), 2e-7) << fraction;
    EXPECT_NEAR(half->eval_direction(t).x(), half->eval_direction(t).z(), 1e-4) << fraction;
    expect_on_its_surfaces(*half, t);
  }
}

TEST(IntersectionCurves, FollowSurfacesThatTouchAllAlong) {
  // The plane z = 2 rests on the top of the torus along this circle of radius 5. The normals agree
  // all the way round, so the direction cannot come from their cross product.
  ellipse const crest({0, 0, 2}, z_axis, 5.0 * x_axis);
  intcurve const contact(bs3_curve_make_cur(crest, 0.0, 2.0), QELresfit, torus(origin, z_axis, 5.0, 2.0),
                         plane({0, 0, 2}, z_axis));
  for (double const fraction : fractions) {
    QELposition const point = contact.eval_position(2.0 * fraction);
    EXPECT_TRUE(crest.test_point_tol(point, 1e-9));
    EXPECT_TRUE(parallel(contact.eval_direction(2.0 * fraction), crest.point_direction(point), 1e-8));
  }
}

// They cross at a few millionths of a radian, and again half a thousandth away.
TEST(IntersectionCurves, KeepToOneOfTwoLinesWhereSurfacesAllButTouch) {
  // The cylinder has radius 36 and rests on the x axis, while the floor rises as z = 7e-6 y. Near
  // the bottom the cylinder is at about y * y / 72, so they meet at y = 0 and at y = 72 * 7e-6 =
  // 5e-4.
  cone const roll({0, 0, 36}, x_axis, -36.0 * z_axis, 1.0, 0.0, 1.0);
  plane const floor(origin, normalise(QELvector(0, -7e-6, 1)));
  // The middle sample is 2e-5 off the first line, towards the second, and the curve must still
  // settle on y = 0.
  intersection_sample const samples[] = {
      {origin, {}, x_axis}, {{0.119, 2e-5, 0}, {}, x_axis}, {{0.12, 0, 0}, {}, x_axis}};
  auto const line = make_intersection_curve(samples, roll, floor);
  for (double const fraction : fractions) {
    EXPECT_NEAR(line->eval_position(line->param_range().interpolate(fraction)).y(), 0.0, 1e-7) << fraction;
  }
}

// Far from the origin, planes at a millionth of a radian part by more than rounding only a few microns from their line.
// The guide comes to that place halfway.
TEST(IntersectionCurves, DoNotLeapWhereTheGapBetweenSurfacesEmergesFromRounding) {
  plane const floor({1000, 0, 0}, z_axis), ramp({1000, 0, 0}, normalise(QELvector(0, -1e-6, 1)));
  // The guide starts at y = -6e-6 and climbs by 2e-5 over its length, so it crosses the true line
  // at 0.3 and is 4e-6 past it at 0.5.
  straight const drifting({1000, -6e-6, 0}, normalise(QELvector(1, 2e-5, 0)));
  intcurve const line(bs3_curve_make_cur(drifting, 0.0, 1.0), 1e-5, floor, ramp);
  QELposition last = line.eval_position(0.4);
  for (double t = 0.401; t < 0.6; t += 0.001) {
    QELposition const point = line.eval_position(t);
    // The guide itself moves sideways by only 2e-8 in a step, so a bigger change means that the
    // curve has leapt between the guide and the true line.
    ASSERT_LT(std::fabs(point.y() - last.y()), 0.1 * QELresabs) << t;
    last = point;
  }
}

// The plane cuts the saddle within a torus a nanometre below its middle, and the surfaces are never quite tangent.
TEST(IntersectionCurves, TurnWithTheNormalsWhereSurfacesJustMissATangency) {
  double const waist = 20.0, tube = 100.0, depth = 1e-9;
  // Gives y on the section at height z. The torus has radius R = waist + tube - sqrt(tube^2 - z^2)
  // there and the plane is at x = waist - depth, so y^2 = R^2 - x^2. The product (R - x)(R + x)
  // avoids subtracting two nearly equal squares. At z = 0 it is 1e-9 * 40, so y = 2e-4.
  auto const height = [&](double z) {
    double const rise = tube - orvo_sqrt(tube * tube - z * z) + depth;
    return orvo_sqrt(rise * (2.0 * waist + rise - 2.0 * depth));
  };
  std::vector<intersection_sample> samples;
  for (double const z : {-1.0, -5e-4, -1e-4, 1e-4, 5e-4, 1.0})
    samples.push_back({{waist - depth, height(z), z}, {}, {}});
  auto const bow =
      make_intersection_curve(samples, torus(origin, z_axis, waist + tube, tube), plane({waist - depth, 0, 0}, x_axis));
  for (double const z : {-3e-4, -1e-4, 0.0, 2e-4, 6e-4}) {
    double const t = bow->foot_param({waist, height(z), z});
    EXPECT_NEAR(bow->eval_position(t).y(), height(z), 1e-7) << z;
    QELunit_vector const along = bow->eval_direction(t);
    // Close to the middle y^2 is about z^2 / 5 plus a constant, so dy/dz = z / (5 y), which is
    // waist / tube * z / y. It changes sign at z = 0.
    EXPECT_NEAR(along.y() / along.z(), waist / tube * z / height(z), 1e-3) << z;
  }
}

TEST(IntersectionCurves, ExtensionStopsAtATangencyAndShortOfClosing) {
  auto const to_node = cylinder_crossing(4.0, 4.0, -0.5, 0.5, 4);
  double const end = extend_curve(*to_node, {0.0, 30.0}).end_pt();
  // The wanted range goes far past the tangency at (0, 4, 0), and the extension has to end within
  // 0.02 of it.
  EXPECT_LT(distance(to_node->eval_position(end), {0, 4, 0}), 0.02);
  auto const loop = cylinder_crossing(3.0, 5.0, 0.0, 1.0, 4);
  double const round = cylinder_crossing(3.0, 5.0, 0.0, QEL_TWO_PI, 16)->param_period();
  // The range asked for would go round several times. What is reached must lie between 0.93 and
  // 1.01 of the period of the separately built closed loop.
  EXPECT_NEAR(extend_curve(*loop, {-50.0, 50.0}).length(), 0.97 * round, 0.04 * round);
  EXPECT_TRUE(check_curve_ok(*loop));
}

// Interpolates the equator of a sphere of radius 2 from its four quarter points. The base class
// holds the data, and true_point moves an estimate onto the exact curve.
class circle_interp : public curve_interp {
 public:
  circle_interp() : curve_interp(-4, 1e-5, 1, 1) {
    // The first point is not repeated at the end, yet the fitted curve is expected to be periodic.
    QELposition const points[] = {{2, 0, 0}, {0, 2, 0}, {-2, 0, 0}, {0, -2, 0}};
    QELvector const tangents[] = {y_axis, -x_axis, -y_axis, x_axis};
    QELpar_pos const uvs[] = {{0, 0}, {0, QEL_HALF_PI}, {0, QEL_PI}, {0, 3 * QEL_HALF_PI}};
    set_curve_data(0, points, tangents);
    set_surface_data(0, ball_, uvs, nullptr);
  }
  // Drops the estimate onto the sphere, starting from its own uv. The tangent is z cross the
  // normal, which points towards growing v, and the uv direction (0, 1) says the same in
  // parameters.
  void true_point(double, point_data& point) const override {
    surface_foot const foot = ball_.find_foot(point.curves[0].position, point.surfaces[0].uv);
    point.curves[0] = {foot.point, normalise(cross(z_axis, foot.normal))};
    point.surfaces[0] = {foot.uv, {0.0, 1.0}};
  }

 private:
  sphere ball_{origin, 2.0};
};

TEST(Curves, InterpolationMeetsItsTolerance) {
  circle_interp interp;
  intcurve const fitted(interp);
  EXPECT_TRUE(fitted.periodic());
  for (double const fraction : fractions) {
    double const t = fitted.param_range().interpolate(fraction);
    EXPECT_NEAR(distance(fitted.eval_position(t), origin), 2.0, 2e-5);
    // The parameter curve shares the fitted curve's parameter, so both are evaluated at the same t
    // and must meet in space.
    EXPECT_LT(distance(sphere(origin, 2.0).eval_position(interp.par_bs(0)->position(t)), fitted.eval_position(t)),
              1e-3);
  }
}

TEST(Curves, StretchesProjectAndFitPlanes) {
  QELunit_vector const up = normalise(z_axis);
  for (auto const& [name, shape] : curve_specimens()) {
    bounded_curve const stretch(shape.get(), shape->param_range().start_pt(), shape->param_range().end_pt());
    auto const flat = stretch.project_to_plane({0, 0, 7}, up);
    double const t = stretch.range().interpolate(0.3);
    QELposition const point = stretch.eval_position(t);
    // Projection keeps the parameter, so at the same t only the height may differ.
    EXPECT_EQ(flat->eval_position(t), QELposition(point.x(), point.y(), 7.0)) << name;
    bounded_curve const* const list[] = {nullptr, flat.get()};
    QELposition root;
    QELunit_vector normal;
    // The list starts with a null entry, which the search must tolerate. Finding no plane is
    // accepted, since a curve that projects to a straight line fixes none.
    if (get_plane_from_non_planar_curves(list, root, normal)) {
      EXPECT_TRUE(biparallel(normal, up, 1e-8)) << name;
    }
  }
}

TEST(Curves, DegenerateInputIsRefused) {
  // Comparisons with a NaN are false, so a test such as "length below tolerance" would not stop
  // it.
  double const nan = std::numeric_limits<double>::quiet_NaN();
  EXPECT_EQ(trap_errors([] { straight(origin, QELvector()); }).error_number(), CURVE_BAD_DATA);
  EXPECT_EQ(trap_errors([] { ellipse(origin, z_axis, z_axis); }).error_number(), CURVE_BAD_DATA);
  EXPECT_EQ(trap_errors([&] { ellipse({nan, 0, 0}, z_axis, x_axis); }).error_number(), CURVE_BAD_DATA);
  EXPECT_EQ(trap_errors([] { intcurve().eval_position(0.0); }).error_number(), CURVE_UNDEFINED);
  // The straight has not been limited, and a pcurve needs a finite range to be fitted over.
  EXPECT_EQ(trap_errors([] { pcurve(straight(origin, x_axis), plane(origin, z_axis)); }).error_number(),
            CURVE_BAD_RANGE);
}

}  // namespace

}  // namespace qel
