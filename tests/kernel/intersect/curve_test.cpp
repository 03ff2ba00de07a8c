/*
 * Tests intersections of curves with surfaces and of curves with curves. Fixed tables hold
 * touching, coincident and barely separate pairs; each result is boiled down to a short string of
 * relations and compared in three placements. Random pairs have no expected string: their hits are
 * checked against the geometry itself, by stepping off each hit and by sampling the curve for
 * crossings. The seed of a random case is traced, so a failure can be repeated from that number
 * alone.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "kernel/base/errors.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "tests/kernel/intersect/specimens.hpp"

namespace qel {

namespace {

using namespace specimens;

// The box stays square to the axes and a placement only moves it by its translation, so it must
// have room for the hits of a specimen that has been turned.
QELbox const region({-8, -8, -8}, {8, 8, 8});

// For each hit, the relations before and after: in, out, In and Out when tangent, or = when coincident.
std::string summary(curve_surf_list const& hits) {
  std::string text;
  for (curve_surf_int const& hit : records_of(hits))
    text += std::string(text.empty() ? "" : " ") + "?ioIO="[hit.low_rel] + "?ioIO="[hit.high_rel];
  return text;
}

// Likewise: x for crossing, t for tangent.
std::string summary(curve_curve_list const& hits) {
  std::string text;
  // Here 1 is x, 2 is t and 3 is =. The ? of 0 shows up in the table on the far side of a shared
  // stretch's end.
  for (curve_curve_int const& hit : records_of(hits))
    text += std::string(text.empty() ? "" : " ") + "?xt="[hit.low_rel] + "?xt="[hit.high_rel];
  return text;
}

curve_ptr const circle = oval(origin, z_axis, x_axis);
surface_ptr const upright = tube(origin, z_axis, 1.0);

TEST(CurveSurface, TangentAndCoincidentCases) {
  struct {
    char const* name;
    curve_ptr path;
    surface_ptr target;
    char const* expected;
  } const cases[] = {
      {"line through cylinder", line({0, 0.5, 0}, x_axis), upright, "oi io"},
      {"line on cylinder", line({0.3, 1, 0.3}, {1, 0, 1}), upright, "OO"},
      {"line within tolerance inside", line({0, 1 - 5e-7, 0}, x_axis), upright, "OO"},
      {"line within tolerance outside", line({0, 1 + 5e-7, 0}, x_axis), upright, "OO"},
      {"line just into cylinder", line({0, 1 - 1e-5, 0}, x_axis), upright, "oi io"},
      {"line just clear", line({0, 1 + 1e-5, 0}, x_axis), upright, ""},
      {"ruling", line({0, 1, 0}, z_axis), upright, "== =="},
      {"line through apex", line(origin, z_axis), funnel({0, 0, 1}, z_axis, 1.0, QEL_PI / 4), "oi"},
      {"line on a torus twice", line({0, 0, 1}, x_axis), ring(origin, z_axis, 3.0, 1.0), "OO OO"},
      {"line through a torus", line({0, 0, 0.5}, x_axis), ring(origin, z_axis, 3.0, 1.0), "oi io oi io"},
      {"line through a fat torus", line({0, 0, 0.5}, x_axis), ring(origin, z_axis, 1.0, 2.0), "oi io"},
      {"circle in plane", circle, flat(origin, z_axis), "=="},
      {"circle on cylinder", circle, upright, "=="},
      {"arc on cylinder", circle->subset({0.5, 2.0}), upright, "== =="},
      {"circle on plane", circle, flat({0, 1, 0}, y_axis), "II"},
      {"circle on plane at its seam", circle, flat({-1, 0, 0}, x_axis), "OO"},
      {"circle through plane at its seam", circle, flat(origin, y_axis), "oi io"},
      {"arc ending on plane", circle->subset({0.0, QEL_HALF_PI}), flat({0, 1, 0}, y_axis), "II"},
      {"line on a spline's summit", line(origin, {1, 1, 0}), graph([](double x, double y) { return -x * x - y * y; }),
       "OO"},
      {"spline in plane", wave(0.0), flat(origin, z_axis), "== =="},
  };
  for (auto const& tried : cases) {
    for (QELtransf const& place : placements()) {
      SCOPED_TRACE(tried.name);
      surface_ptr const target = placed(*tried.target, place);
      curve_surf_list const hits = int_cur_sur(*placed(*tried.path, place), *target, {}, region + place.translation());
      EXPECT_EQ(summary(hits), tried.expected);
      // The summary says nothing of where the hits are, so each point is also measured against the
      // placed surface.
      for (curve_surf_int const& hit : records_of(hits)) EXPECT_LT(distance_to(*target, hit.int_point), QELresabs);
    }
  }
}

TEST(CurveSurface, RandomPlacementsOfAllKinds) {
  std::vector<curve_ptr> const paths = curve_kinds();
  std::vector<surface_ptr> const targets = surface_kinds();
  // With 5 curves and 10 surfaces there are 500 seeds, and each pair comes up ten times. Seed 57
  // takes curve 57 % 5 = 2 and surface 57 / 5 % 10 = 1, and negates both, as 57 % 3 is 0 and 57 %
  // 7 is 1.
  for (unsigned seed = 0; seed < 10 * paths.size() * targets.size(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    dice luck(seed);
    curve_ptr const path = placed(*paths[seed % paths.size()], luck.placement(), seed % 3 == 0);
    surface_ptr const target = placed(*targets[seed / paths.size() % targets.size()], luck.placement(), seed % 7 < 3);
    curve_surf_list const hits = int_cur_sur(*path, *target, {}, luck.coin() ? region : QELbox::everywhere());
    std::vector<QELposition> found;
    for (curve_surf_int const& hit : records_of(hits)) {
      found.push_back(hit.int_point);
      EXPECT_TRUE(path->eval_position(hit.param) == hit.int_point);
      EXPECT_TRUE(target->eval_position(hit.surf_param) == hit.int_point);
      // Hits must rise strictly along the curve, which also rules out the same parameter twice.
      EXPECT_TRUE(!hit.next || hit.next->param > hit.param);
      // A step of 1e-4 to either side of the hit must land on the side of the surface that the
      // record names. Height is measured along the surface's own normal, so negating the target
      // swaps in and out.
      for (auto const& [step, relation] : {std::pair(-1e-4, hit.low_rel), std::pair(1e-4, hit.high_rel)})
        EXPECT_EQ(relation, height_above(*target, path->eval_position(hit.param + step)) > 0 ? curve_out : curve_in);
    }
    auto const position = [&](double t) { return path->eval_position(t); };
    // This is the check in the other direction: a count of 0 is a missed crossing and a count of 2
    // is one reported twice.
    for (QELposition const& point : sampled_crossings(position, path->param_range(region), *target, 100))
      EXPECT_EQ(std::ranges::count(found, point), 1);
  }
}

// The wave's y is sin(i) for i from -4 to 4, which is zero near i = -3.14, 0 and 3.14, hence three
// crossings with the x axis. Two segments that share x from 1 to 2 give a record at each end of
// the shared stretch, "?= =?".
TEST(CurveCurve, TangentAndCoincidentCases) {
  struct {
    char const* name;
    curve_ptr first;
    curve_ptr second;
    char const* expected;
  } const cases[] = {
      {"lines", line(origin, x_axis), line({1, 1, 0}, {1, 2, 0}), "xx"},
      {"skew lines", line(origin, x_axis), line({1, 1, 1e-5}, {1, 2, 0}), ""},
      {"overlapping segments", line(origin, x_axis)->subset({0, 2}), line({1, 0, 0}, x_axis)->subset({0, 2}), "?= =?"},
      {"line through circle", line({0, 0.5, 0}, x_axis), circle, "xx xx"},
      {"line on circle", line({0.3, 1, 0}, x_axis), circle, "tt"},
      {"circle on line at its seam", circle, line({-1, 0.3, 0}, y_axis), "tt"},
      {"line within tolerance", line({0, 1 - 5e-7, 0}, x_axis), circle, "tt"},
      {"line just into circle", line({0, 1 - 1e-5, 0}, x_axis), circle, "xx xx"},
      {"line piercing circle's plane", line({0, 1, 0}, {0, 1, 1}), circle, "xx"},
      {"arc ending on line", circle->subset({0.0, QEL_HALF_PI}), line({0, 1, 0}, x_axis), "tt"},
      {"circles touching inside", circle, oval({0, 1, 0}, z_axis, 2.0 * x_axis), "tt"},
      {"ellipse across circle", circle, oval(origin, z_axis, 1.5 * x_axis, 0.5), "xx xx xx xx"},
      {"overlapping arcs", circle->subset({0, 2}), circle->subset({1, 3}), "?= =?"},
      {"line across spline", line(origin, x_axis), wave(0.0), "xx xx xx"},
      {"one spline", wave(0.8), wave(0.8), "?= =?"},
  };
  for (auto const& tried : cases) {
    for (QELtransf const& place : placements()) {
      SCOPED_TRACE(tried.name);
      curve_ptr const second = placed(*tried.second, place);
      curve_curve_list const hits = int_cur_cur(*placed(*tried.first, place), *second);
      EXPECT_EQ(summary(hits), tried.expected);
      for (curve_curve_int const& hit : records_of(hits))
        EXPECT_TRUE(second->eval_position(hit.param2) == hit.int_point);
    }
  }
}

// Curves in space miss each other, so a random point of each is brought to the origin, half the time tangentially.
TEST(CurveCurve, RandomMeetingsOfAllKinds) {
  std::vector<curve_ptr> const kinds = curve_kinds();
  for (unsigned seed = 0; seed < 20 * kinds.size() * kinds.size(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    dice luck(seed);
    // When the seed is a multiple of 25 both kinds are the straight line, and two tangent lines
    // would coincide instead of touching. The coin is tossed first in any case, so the later draws
    // do not depend on this exception.
    bool const tangent = luck.coin() && seed % (kinds.size() * kinds.size()) != 0;
    curve_ptr pair[2] = {kinds[seed % kinds.size()], kinds[seed / kinds.size() % kinds.size()]};
    for (curve_ptr& path : pair) {
      // Staying between 5% and 95% of the range keeps the meeting point off the ends of the
      // curves.
      double const t = path->param_range(region).interpolate(luck.between(0.05, 0.95));
      QELvector const along = tangent ? path->eval_deriv(t) : luck.vector(1.0);
      // The inverse takes the chosen point to the origin and its along vector to the x axis. With
      // derivatives as the along vectors both curves then run along x there; the separate random
      // third argument turns each about that axis.
      path = placed(*path, coordinate_transf(path->eval_position(t), along, luck.vector(1.0)).inverse());
    }
    curve_curve_list hits = int_cur_cur(*pair[0], *pair[1]);
    // The curves may happen to meet elsewhere too, so only hits within 0.01 of the origin are
    // kept.
    erase_records_if(hits, [](curve_curve_int const& hit) { return !same_point(hit.int_point, origin, 0.01); });
    // This has to be an ASSERT, since the lines after it dereference the first record.
    ASSERT_EQ(summary(hits), tangent ? "tt" : "xx");
    EXPECT_TRUE(hits->int_point == origin);
    EXPECT_TRUE(pair[1]->eval_position(hits->param2) == origin);
  }
}

TEST(CurveCurve, SelfCrossing) {
  std::vector<QELposition> points;
  // The points follow (t*t, t*t*t - t), which passes through (1, 0, 0) at both t = -1 and t = 1.
  // The step 0.25 is exact in binary, so the loop yields 13 points and reaches 1.5.
  for (double t = -1.5; t <= 1.5; t += 0.25) points.emplace_back(t * t, t * t * t - t, 0.0);
  intcurve const knot(bs3_curve_interp(points, {}, {}));
  curve_curve_list const hits = d3_cu_self_int(knot, knot.param_range());
  ASSERT_EQ(records_of(hits).size(), 2);
  EXPECT_TRUE(hits->int_point == QELposition(1, 0, 0));
  // The one crossing is reported twice, once from each branch, with the two parameters exchanged.
  EXPECT_EQ(hits->param1, hits->next->param2);
}

TEST(CurveCurve, RefusesBadGeometry) {
  EXPECT_THROW(int_cur_cur(straight(), *circle), orvo_exception);
  EXPECT_THROW(int_cur_sur(straight({std::nan(""), 0, 0}, x_axis), *upright, {}, region), orvo_exception);
}

}  // namespace

}  // namespace qel
