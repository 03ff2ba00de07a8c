/*
 * Checks spline curves and surfaces against references that do not depend on the code under test:
 * finite differences, dense sampling, functions in closed form, and second copies left unedited.
 * The builders at the top make a new shape on every call, so an edit in one test cannot reach
 * another. Whole curves are compared through worst_gap, which takes two callables and evaluates
 * both at equal parameters. A curve with the right shape but another parametrisation therefore
 * fails too.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "kernel/base/maths.hpp"
#include "kernel/base/messages/spline.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/splines/surface_foot.hpp"

namespace qel {

namespace {

QELposition helix(double t) { return {3.0 * std::cos(t), 3.0 * std::sin(t), 0.5 * t}; }
// Must stay the exact derivative of helix, since the fit is given both for each sample and they
// would otherwise contradict each other.
QELvector helix_slope(double t) { return {-3.0 * std::sin(t), 3.0 * std::cos(t), 0.5}; }

// The axes are 2 long and the angles span a full turn, so the ends meet and the curve is periodic,
// which the test of wrapping relies on.
bs3_curve_ptr circle() { return bs3_curve_make_arc({1, 2, 3}, {2, 0, 0}, {0, 2, 0}, QELinterval(-QEL_PI, QEL_PI)); }

// A cubic over [0, 4]. End knots are listed three times, not four, so the list has points + degree
// - 1 entries, here 7 + 3 - 1 = 9. The double knot at 2.5 leaves only the first derivative
// continuous there, while the simple knot at 1 keeps the second as well.
bs3_curve_ptr wavy(bool rational) {
  QELposition const points[] = {{0, 0, 0}, {1, 2, 0}, {3, 2, 1}, {4, 0, 1}, {6, -1, 2}, {8, 1, 0}, {9, 3, 0}};
  double const weights[] = {1, 0.8, 1.3, 1, 0.7, 1.1, 1};
  double const knots[] = {0, 0, 0, 1, 2.5, 2.5, 4, 4, 4};
  // Without rational the span of weights has length 0, which selects a polynomial curve.
  return bs3_curve_from_ctrlpts(3, /*closed=*/false, /*periodic=*/false, points, std::span(weights, rational ? 7 : 0),
                                knots);
}

// The caller gives the range, because an edited curve may reach further than the one it is
// compared with. The result is the largest gap among 98 samples, both ends included, so it can
// only understate the true maximum.
template <class A, class B>
double worst_gap(A const& a, B const& b, QELinterval const& range) {
  double worst = 0.0;
  for (int i = 0; i <= 97; ++i)
    worst = std::max(worst, (a(range.interpolate(i / 97.0)) - b(range.interpolate(i / 97.0))).len());
  return worst;
}

// Holds the curve by reference, so the curve must outlive the callable. A temporary is fine as
// long as the result is used within the same expression, as in the calls to worst_gap.
auto points_of(bs3_curve_def const& curve) {
  return [&curve](double t) { return curve.position(t); };
}

// A rho of 0.5 would give a parabola, which needs no weights. With 0.4 the conic is an elliptic
// arc, so both generating curves are rational.
bs3_surface_ptr swept() {
  return bs3_surface_sum_curves(wavy(true).get(), bs3_curve_make_rho_conic({0, 0, 0}, {0, 1, 3}, {0, 0, 6}, 0.4).get());
}

TEST(Curves, DerivativesMatchDifferencesAndInversionReturnsTheParameter) {
  for (bs3_curve_ptr const& curve : {wavy(false), wavy(true), circle()}) {
    // On wavy these give t = 0.12, 1.24, 2.32 and 3.88, so t - h and t + h stay inside the range
    // and on the same side of the knots at 1 and 2.5. A difference taken across 2.5 would mix two
    // second derivatives.
    for (double const fraction : {0.03, 0.31, 0.58, 0.97}) {
      double const t = curve->range().interpolate(fraction);
      double const h = 1e-5;
      QELvector d[4], before[4], after[4];
      QELposition const point = curve->evaluate(t, d);
      EXPECT_LT(((curve->evaluate(t + h, after) - curve->evaluate(t - h, before)) / (2 * h) - d[0]).len(), 1e-7);
      // d[k] holds derivative k + 1, so it is compared with differences of derivative k. The
      // statement before must run first, as its two calls fill before and after.
      for (int k = 1; k < 4; ++k) EXPECT_LT(((after[k - 1] - before[k - 1]) / (2 * h) - d[k]).len(), 1e-5);
      // The point lies on the curve, so its nearest foot has distance zero and must lead back to
      // t.
      EXPECT_NEAR(curve->nearest_param(point), t, 1e-10);
    }
  }
}

// From near the centre of a coil, most spans look as near as the right one.
TEST(Curves, InversionFindsTheNearestFootOfAll) {
  std::vector<QELposition> points;
  // Nearly three turns of the helix, each point shifted by up to 0.08 in x and 0.12 in y, so that
  // the turns are not equally far from the axis.
  for (int i = 0; i < 60; ++i)
    points.push_back(helix(0.3 * i) + QELvector(0.02 * ((7 * i) % 5), 0.02 * ((3 * i) % 7), 0));
  for (int const degree : {2, 3, 5, 7}) {
    SCOPED_TRACE(degree);
    // Builds points + degree - 1 knots. For degree 3 these are three zeros, then 1 to 57, then 57
    // twice more: 62 = 60 + 3 - 1.
    std::vector<double> knots(degree, 0.0);
    for (int i = 1; i <= 60 - degree; ++i) knots.push_back(i);
    knots.insert(knots.end(), degree - 1, knots.back());
    bs3_curve_ptr const curve = bs3_curve_from_ctrlpts(degree, /*closed=*/false, /*periodic=*/false, points, {}, knots);
    for (int i = 0; i < 40; ++i) {
      // At most 0.05 from the axis in x and in y, while the coil has a radius of about 3.
      QELposition const from(0.05 * std::cos(i), 0.05 * std::sin(3 * i), 0.22 * i);
      double least = std::numeric_limits<double>::max();
      // The true nearest distance cannot exceed that of the best of 6001 samples, so the
      // comparison needs no tolerance. A foot that is only locally nearest, on a wrong span, would
      // lose to a sample.
      for (int k = 0; k <= 6000; ++k)
        least = std::min(least, distance(curve->position(curve->range().interpolate(k / 6000.0)), from));
      EXPECT_LE(distance(curve->position(curve->nearest_param(from)), from), least);
    }
  }
}

TEST(Curves, EditsKeepTheShape) {
  std::function<void(bs3_curve_ptr&)> const edits[] = {[](bs3_curve_ptr& c) { c->insert_knot(1.7, 2); },
                                                       [](bs3_curve_ptr& c) { c->elevate_degree(5); },
                                                       [](bs3_curve_ptr& c) { c->extend(QELinterval(-0.5, 9.0)); },
                                                       [](bs3_curve_ptr& c) {
                                                         // The split returns the front part and leaves the
                                                         // rest in c. Joining them leaves a surplus knot at
                                                         // 1.3, and only after its removal is the count back
                                                         // at the 7 control points of wavy.
                                                         bs3_curve_ptr front = bs3_curve_split(c, 1.3);
                                                         c = bs3_curve_join(std::move(front), std::move(c));
                                                         c->remove_knots(1e-10);
                                                         EXPECT_EQ(c->count(), 7);
                                                       },
                                                       [](bs3_curve_ptr& c) {
                                                         // The two parts now differ in direction and in
                                                         // degree, and the connection has to reconcile both
                                                         // without changing the parametrisation over [0, 4].
                                                         bs3_curve_ptr front = bs3_curve_split(c, 2.5);
                                                         front->reverse();
                                                         front->elevate_degree(4);
                                                         c = bs3_curve_connect(c, front);
                                                       },
                                                       [](bs3_curve_ptr& c) {
                                                         // Saving and restoring take no stream argument, so
                                                         // the writer has to exist before the first call and
                                                         // the reader before the second. The reader is made
                                                         // only once the text is complete.
                                                         text_writer out;
                                                         bs3_curve_save(c.get());
                                                         text_reader in(out.text);
                                                         c = bs3_curve_restore();
                                                       }};
  for (bool const rational : {false, true}) {
    for (auto const& edit : edits) {
      bs3_curve_ptr curve = wavy(rational);
      edit(curve);
      // Compares over the original range even after an extension, which must not move the stretch
      // that was there before.
      EXPECT_LT(worst_gap(points_of(*curve), points_of(*wavy(rational)), QELinterval(0, 4)), 1e-11);
    }
  }
}

TEST(Curves, ExtensionReachesFarAndStaysSmooth) {
  bs3_curve_ptr const curve = wavy(false);
  // The call returns the range actually reached, which for a polynomial curve is all that was
  // asked.
  EXPECT_EQ(curve->extend(QELinterval(-6, 12)), QELinterval(-6, 12));
  EXPECT_TRUE(curve->discontinuities(1).empty());
  // Continuity at a knot is the degree less its multiplicity: 3 - 2 = 1 at 2.5, so the second
  // derivative jumps there, and 3 - 1 = 2 at knot 1, which is therefore not listed.
  EXPECT_EQ(wavy(false)->discontinuities(2), std::vector{2.5});
}

TEST(Curves, ExtensionInStepsIsThatInOne) {
  for (bool const rational : {false, true}) {
    bs3_curve_ptr const at_once = wavy(rational), in_steps = wavy(rational);
    at_once->extend(QELinterval(0, 4.3));
    // The first step adds a stretch of only 1e-6. The second has to continue the same curve from
    // there, without magnifying the rounding errors of so short a piece.
    for (double const end : {4 + 1e-6, 4.3}) in_steps->extend(QELinterval(0, end));
    EXPECT_LT(worst_gap(points_of(*at_once), points_of(*in_steps), QELinterval(0, 4.3)), 1e-11);
  }
}

// Opposite its middle the parameter of an arc is infinite.
TEST(Curves, ExtensionOfAnArcEndsWhereItStillMoves) {
  bs3_curve_ptr const arc = bs3_curve_make_arc({0, 0, 0}, {1, 0, 0}, {0, 1, 0}, QELinterval(-0.5, 0.5));
  for (double const end : {2.0, 30.0, 1e4, 1e8}) arc->extend(QELinterval(-0.5, end));
  // Asks the arc for its end, because the extension may stop short of the last value requested.
  QELposition const reached = arc->position(arc->range().end_pt());
  EXPECT_NEAR(distance(reached, QELposition(0, 0, 0)), 1.0, 1e-9);
  // The arc has to stay clear of the point opposite its middle, yet the negative x checked next
  // shows that it went on for more than a quarter turn.
  EXPECT_GT(distance(reached, QELposition(-1, 0, 0)), 0.1);
  EXPECT_LT(reached.x(), 0.0);
}

TEST(Curves, UnclampedKnotsAreClamped) {
  QELposition const points[] = {{0, 0, 0}, {6, 0, 0}, {6, 6, 0}, {0, 6, 6}};
  // This list has 4 + 3 + 1 = 8 knots, one more at each end than the others here. All four cubic
  // basis functions are complete only between knots 3 and 4, so that is the range.
  double const knots[] = {0, 1, 2, 3, 4, 5, 6, 7};
  bs3_curve_def const curve(3, points, {}, knots);
  EXPECT_EQ(curve.range(), QELinterval(3, 4));
  // With uniform knots the weights at a knot are 1/6, 4/6 and 1/6. At 3 that gives x = (0 + 24 +
  // 6) / 6 = 5 and y = (0 + 0 + 6) / 6 = 1.
  EXPECT_EQ(curve.position(3), QELposition(5, 1, 0));
  EXPECT_EQ(curve.position(4), QELposition(5, 5, 1));
}

TEST(Curves, PeriodicOnesWrapAndSubsetAcrossTheSeam) {
  bs3_curve_ptr const ring = circle();
  ASSERT_TRUE(ring->periodic());
  EXPECT_NEAR(bs3_curve_length(ring.get()), 4 * QEL_PI, 1e-12);
  // The seam comes round again at 3 pi, about 9.42, so the stretch from 8 to 12 runs across it.
  // The subset has to keep the parameters asked for, not shift them into the base range.
  EXPECT_LT(worst_gap(points_of(ring->subset(QELinterval(8, 12))), points_of(*ring), QELinterval(8, 12)), 1e-12);

  bs2_curve_ptr const line = bs2_curve_make_line({1, 0}, {1, 6});
  // The ends of this line differ by 6 in v, so wrapping has to shift the point as well: parameter
  // -2 is evaluated at 4 and then moved back by 6, giving v = -2.
  bs2_curve_set_periodic(line.get());
  EXPECT_EQ(line->position(-2.0), QELpar_pos(1, -2));
  EXPECT_EQ(line->subset(QELinterval(4, 9)).position(8.0), QELpar_pos(1, 8));
}

TEST(Curves, InterpolationReproducesPolynomialsAndClosesSmoothly) {
  std::vector<double> const all = {0, 0.5, 1.7, 2, 3.1};
  for (std::size_t n = 2; n <= all.size(); ++n) {
    // The degree grows with the number of points: a line for two, a parabola for three, a cubic
    // from four on. More than that the points could not determine.
    auto const exact = [n](double t) { return QELposition(t, n > 2 ? t * t : 0, n > 3 ? t * t * t : 0); };
    std::vector<QELposition> points;
    for (std::size_t i = 0; i < n; ++i) points.push_back(exact(all[i]));
    // The exact slope (1, 2t, 3t * t) at t = 0. It would be wrong if the first parameter were
    // anything else.
    QELvector const leaving(1, 0, 0);
    for (QELvector const* start : {&leaving, static_cast<QELvector const*>(nullptr)}) {
      // Receives all five parameters even when there are fewer points; the first n belong to them.
      bs3_curve_ptr const curve = bs3_curve_interp_knots(points, all, start);
      EXPECT_LT(worst_gap(points_of(*curve), exact, curve->range()), 1e-12) << n;
    }
  }
  QELposition const loop[] = {{0, 0, 0}, {2, 0, 0}, {3, 2, 1}, {0, 1, 0}, {0, 0, 0}};
  bs3_curve_ptr const closed = bs3_curve_interp(loop, {}, {}, true);
  QELvector start[2], end[2];
  // At the seam the side selects the piece: +1 the one that leaves, -1 the one that arrives. Equal
  // second derivatives mean that the loop closes without a jump in curvature.
  closed->evaluate(0.0, start, +1);
  closed->evaluate(0.0, end, -1);
  EXPECT_TRUE(closed->periodic());
  EXPECT_EQ(start[1], end[1]);
}

TEST(Curves, FitsMeetTheirTolerance) {
  auto const sample = [](double t, int, QELposition& p, QELvector& d) { p = helix(t), d = helix_slope(t); };
  bs3_curve_ptr const cubic = bs3_curve_fit(sample, QELinterval(0, 9), 1e-5);
  EXPECT_LT(worst_gap(points_of(*cubic), helix, cubic->range()), 1.1e-5);

  bspline_fit_request request;
  request.width = 1;
  // The function is sin|t - 1|, given with its first and second derivatives. Its value is 0 at t =
  // 1 from both sides, but the slope jumps from -1 to 1, so exactly there the side has to decide
  // the sign.
  request.sample = [](double t, int side, double* rows) {
    double const sign = t > 1.0 || (t == 1.0 && side > 0) ? 1.0 : -1.0;
    rows[0] = sign * std::sin(t - 1), rows[1] = sign * std::cos(t - 1), rows[2] = -rows[0];
  };
  request.seeds = {0, 3};
  request.breaks = {1};
  request.tolerance = 1e-9;
  request.quintic = true;
  double achieved = 1.0;
  // A smooth spline could follow the corner only with ever more knots around it, so the limit on
  // knots shows that the break was used. This call also sets achieved, which starts too large to
  // pass the next check.
  EXPECT_LT(fit_bspline(request, &achieved).distinct_knots().size(), 30u);
  EXPECT_LE(achieved, 1e-9);
}

TEST(Curves, ModificationSetsPointAndDirection) {
  bs3_curve_ptr const curve = wavy(true);
  bs3_curve_modify(curve.get(), 1.5, {3, 3, 3}, {0, 1, 1});
  EXPECT_EQ(curve->position(1.5), QELposition(3, 3, 3));
  // Compares only the direction, as the length of the derivative is not prescribed.
  EXPECT_TRUE(parallel(curve->derivative(1.5), {0, 1, 1}));
}

TEST(Curves, BadDataIsRefused) {
  // Degree 1 with three points needs 3 + 1 - 1 = 3 knots. The first case is good, and each later
  // one differs from it in a single argument, so the error code can be put down to that argument.
  auto const code = [](double x, double weight, std::vector<double> const& knots) {
    QELposition const points[] = {{0, 0, 0}, {x, 1, 0}, {2, 0, 0}};
    double const weights[] = {1, weight, 1};
    return trap_errors([&] { bs3_curve_def(1, points, weights, knots); }).error_number();
  };
  EXPECT_EQ(code(1, 1, {0, 1, 2}), 0);
  EXPECT_EQ(code(1, 1, {0, 2, 1}), SPLINE_BAD_KNOTS);
  EXPECT_EQ(code(1, 1, {0, 1}), SPLINE_BAD_COUNT);
  EXPECT_EQ(code(1, 0, {0, 1, 2}), SPLINE_BAD_WEIGHT);
  EXPECT_EQ(code(std::numeric_limits<double>::quiet_NaN(), 1, {0, 1, 2}), SPLINE_NOT_FINITE);
}

TEST(Surfaces, DerivativesInversionLinesAndBoxesAgree) {
  bs3_surface_ptr const surface = swept();
  for (QELpar_pos const uv : {QELpar_pos(0.1, 0.2), QELpar_pos(0.55, 0.9), QELpar_pos(0.93, 0.5)}) {
    double const h = 1e-6;
    QELvector d[9], before[5], after[5];
    QELposition const point = surface->evaluate(uv, 3, d);
    for (int way = 0; way < 2; ++way) {
      QELpar_vec const step(way ? 0 : h, way ? h : 0);
      QELvector const chord = surface->evaluate(uv + step, 2, after) - surface->evaluate(uv - step, 2, before);
      EXPECT_LT((chord / (2 * h) - d[way]).len(), 1e-6);
      // The derivatives are ordered u, v, uu, uv, vv, uuu, uuv, uvv, vvv. Entry k differentiated
      // along way is found at k + 2 + way for the first order and k + 3 + way for the second: uv
      // (k = 3) along v is d[7], uvv.
      for (int k = 0; k < 5; ++k)
        EXPECT_LT(((after[k] - before[k]) / (2 * h) - d[k + (k < 2 ? 2 : 3) + way]).len(), 1e-4);
    }
    // Moving off along the normal keeps the foot where it is, as long as the distance is small
    // against the radius of curvature.
    EXPECT_EQ(surface->nearest_param(point + 0.05 * normalise(d[0] * d[1])), uv);
    EXPECT_EQ(surface->param_line(spline_v, uv.u).position(uv.v), point);
    // The corners come in either order, and for the last uv they share v = 0.5, so the patch
    // shrinks to a line. The box must still contain the point at its corner.
    EXPECT_TRUE(surface->box(QELpar_box(uv, QELpar_pos(0.5, 0.5))) >> point);
  }
}

TEST(Surfaces, EditsKeepTheShape) {
  bs3_surface_ptr const original = swept();
  bs3_surf_def edited = original->subset(QELpar_box(QELinterval(0, 1), QELinterval(0, 0.4)));
  edited.insert_knot(spline_u, 0.8);
  edited.append(spline_v, original->subset(QELpar_box(QELinterval(0, 1), QELinterval(0.4, 1))));
  QELpar_box const wider(QELinterval(-0.1, 1.1), QELinterval(-0.2, 1.2));
  EXPECT_EQ(edited.extend(wider), wider);
  text_writer out;
  edited.save();
  text_reader in(out.text);
  bs3_surf_def const restored = bs3_surf_def::restore();
  // A tolerance of zero requires the text to carry every number without loss.
  EXPECT_TRUE(restored.same(edited, 0.0));
  // The second point lies on v = 0.4, where the two halves were put together.
  for (QELpar_pos const at : {QELpar_pos(0.1, 0.2), QELpar_pos(0.5, 0.4), QELpar_pos(0.9, 0.7)}) {
    EXPECT_EQ(original->position(at), restored.position(at));
  }
}

// The foot lies beyond a tear, which no smaller step gets over.
TEST(Surfaces, SearchForAFootEndsAtATear) {
  constexpr double tear = 0.3;
  int evaluations = 0;
  // The derivatives are those of a flat sheet and give no hint of the tear. From v = 0.3 on the
  // sheet is 20 higher, so a step across it takes the search away from the point instead of
  // nearer.
  auto const torn = [&](QELpar_pos const& uv, QELvector* d) {
    ++evaluations;
    std::fill_n(d, 5, QELvector());
    d[0] = {1, 0, 0};
    d[1] = {0, 1, 0};
    return QELposition(uv.u, uv.v, uv.v < tear ? 0.0 : 20.0);
  };
  QELpar_pos foot(0.2, 0.0);
  EXPECT_FALSE(relax_to_foot(torn, {0.5, 0.6, 0.1}, foot_limits(), foot));
  EXPECT_LT(foot.v, tear);
  EXPECT_NEAR(foot.v, tear, 0.1);
  EXPECT_LT(evaluations, 20);
}

// The foot beside the strip is a thousand widths away, and that along it two steps.
TEST(Surfaces, SearchForAFootRunsAlongAHairThinStrip) {
  constexpr double width = 1e-6;
  auto const strip = [](QELpar_pos const& uv, QELvector* d) {
    std::fill_n(d, 5, QELvector());
    d[0] = {width, 0, 0};
    d[1] = {0, 1, 0};
    return QELposition(width * uv.u, uv.v, 0);
  };
  QELpar_box const own(QELinterval(0, 1), QELinterval(0, 10));
  // Holds the starting guess on entry and the result afterwards. Here the search has to travel
  // from v = 2 to v = 6.
  QELpar_pos foot(0.5, 2.0);
  relax_to_foot(strip, {1000 * width, 6, 0}, foot_limits(QELpar_box::everywhere(), own), foot);
  EXPECT_NEAR(foot.v, 6.0, 1e-9);
}

// Across the saddle it bends towards the point, which is beyond the centre of that bend; along it, away from the
// point and far more sharply. The parabola across has its feet where its normals lead through the point.
TEST(Surfaces, SearchForAFootSoonLeavesTheRidgeOfASaddle) {
  constexpr double across = 0.25, along = -8.0, height = 8.0;
  int evaluations = 0;
  auto const saddle = [&](QELpar_pos const& uv, QELvector* d) {
    ++evaluations;
    // The parameter lines run at 45 degrees to the principal directions, so the mixed derivative
    // d[3] is not zero and the search has to take it into account.
    double const x = uv.u + uv.v, y = uv.u - uv.v;
    d[0] = {1, 1, across * x + along * y};
    d[1] = {1, -1, across * x - along * y};
    d[2] = d[4] = {0, 0, across + along};
    d[3] = {0, 0, across - along};
    return QELposition(x, y, 0.5 * (across * x * x + along * y * y));
  };
  // Almost on the ridge, where the distance is stationary without being least, so the first steps
  // have hardly any slope to follow. The small positive x decides which of the two feet is
  // reached.
  QELpar_pos foot(1e-5, 0.0);
  EXPECT_TRUE(relax_to_foot(saddle, {0, 0, height}, foot_limits(), foot));
  // Setting the derivative of x * x + (across * x * x / 2 - height)^2 to zero gives x * x = 2 * (8
  // - 4) / 0.25 = 32, so x is about 5.66.
  EXPECT_NEAR(foot.u + foot.v, std::sqrt(2.0 * (height - 1.0 / across) / across), 1e-7);
  EXPECT_NEAR(foot.u - foot.v, 0.0, 1e-7);
  EXPECT_LT(evaluations, 100);
}

TEST(Surfaces, FitAndInterpolationFollowAFunction) {
  auto const wave = [](QELpar_pos const& p, QELvector& su, QELvector& sv, QELvector& suv) {
    su = {1, 0, std::cos(p.u) * p.v * p.v}, sv = {0, 1, 2 * std::sin(p.u) * p.v}, suv = {0, 0, 2 * std::cos(p.u) * p.v};
    return QELposition(p.u, p.v, std::sin(p.u) * p.v * p.v);
  };
  QELvector su, sv, suv;
  bs3_surface_ptr const fit = bs3_surface_fit(wave, QELpar_box(QELpar_pos(0, 0), QELpar_pos(5, 2)), 1e-4);
  EXPECT_LT(distance(fit->position({1.7, 1.9}), wave({1.7, 1.9}, su, sv, suv)), 1e-4);

  // With only two values of u the slopes have to supply the shape between them. A straight line
  // from 0 to 0.3 would be off by about 5e-4 at the point tested, far above the limit.
  double const us[] = {0, 0.3}, vs[] = {0, 1, 1.5};
  std::vector<QELposition> points;
  std::vector<QELvector> slopes;
  for (double const u : us) {
    // The comma fixes the order: wave sets su before it is pushed. Points and slopes run through v
    // first, then u.
    for (double const v : vs) points.push_back(wave({u, v}, su, sv, suv)), slopes.push_back(su);
  }
  EXPECT_LT(
      distance(bs3_surface_interp_knots(points, us, vs, slopes)->position({0.1, 0.6}), wave({0.1, 0.6}, su, sv, suv)),
      1e-5);
}

}  // namespace

}  // namespace qel
