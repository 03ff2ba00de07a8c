/*
 * Tests the intersection of two surfaces, both through the general entry points and through a
 * marcher that is started from given points. Tables of closed-form, marched and spline pairs
 * compare a sorted string of curve kinds over placements, argument orders and a negated surface.
 * Every result from checked_intersection that is not a coincidence is also judged without an
 * expected answer: expect_sound asks whether the records lie on both surfaces and name the right
 * sides, and expect_complete whether crossings sampled on the first surface are held by a record.
 * Random pairs rest on those two checks alone, and random tangencies add one for the point of
 * contact.
 */
#include "kernel/intersect/surface_surface.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "kernel/base/errors.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/ssi.hpp"
#include "tests/kernel/intersect/specimens.hpp"

namespace qel {

namespace {

using namespace specimens;

// As with the curves, the box is moved by a placement's translation but not turned with it.
QELbox const region({-6, -6, -6}, {6, 6, 6});

// A letter for each record, sorted: line, circle, ellipse, intcurve, point, or = for coincidence. A capital is a curve
// of tangency, and each terminator of a curve adds a mark.
std::string summary(surf_surf_list const& records) {
  std::vector<std::string> words;
  for (surf_surf_int const& record : records_of(records)) {
    curve const* path = record.cur.get();
    // A record without a curve is a coincidence or a single point. For the others this letter is
    // replaced below.
    char letter = record.int_type == int_coincident ? '=' : 'p';
    if (path) letter = is_straight(path) ? 'l' : 'i';
    if (is_ellipse(path)) letter = as<ellipse>(path)->circular() ? 'c' : 'e';
    if (path && record.int_type == int_tangent) letter = static_cast<char>(std::toupper(letter));
    // Each terminator present adds one mark, so a closed curve that starts and ends at a node gets
    // two, and a line that runs from an apex out of the box gets one.
    words.push_back(letter + std::string(path ? !!record.start_term + !!record.end_term : 0, '\''));
  }
  // Sorting makes the string independent of the order of the records. Capitals sort before small
  // letters, so an expected string must read "L' L'' e''" and not begin with the e.
  std::ranges::sort(words);
  std::string text;
  for (std::string const& word : words) text += (text.empty() ? "" : " ") + word;
  return text;
}

// Checks which side of the other surface lies to the left and to the right of the curve, on each
// surface in turn. It steps off the curve within one surface and takes the sign of the height
// above the other.
void expect_relations(surf_surf_int const& record, double t, surface const* const (&pair)[2]) {
  QELposition const point = record.cur->eval_position(t);
  QELunit_vector const normals[2] = {pair[0]->point_normal(point), pair[1]->point_normal(point)};
  bool const tangent = record.int_type == int_tangent;
  // Where the surfaces cross at a sine below 0.05, about 3 degrees, so short a step does not
  // settle the side. Tangent records are meant to be parallel and go on.
  if (!tangent && cross(normals[0], normals[1]).len() < 0.05) return;
  for (int side : {0, 1}) {
    // Normal cross direction points to the left for someone walking along the curve with the
    // normal upwards. At a tangency the gap grows with the square of the step: for a relative
    // curvature of 1, a step of 1e-2 opens 5e-5, but 1e-4 would open only 5e-9.
    QELvector const left = (tangent ? 1e-2 : 1e-4) * cross(normals[side], record.cur->eval_direction(t));
    for (auto const& [step, relation] :
         {std::pair(left, record.left_surf_rel[side]), std::pair(-left, record.right_surf_rel[side])}) {
      // The step leaves a curved surface slightly, so the probe is dropped back onto it before its
      // height above the other surface is taken.
      QELposition const probe = pair[side]->find_foot(point + step).point;
      // A foot more than a tenth of the step away means that the step ran past an edge, where
      // there is no surface to ask about.
      if (!same_point(probe, point + step, 0.1 * step.len())) continue;
      EXPECT_EQ(relation, height_above(*pair[1 - side], probe) > 0.0 ? surf_outside : surf_inside);
    }
  }
}

// Checks one record by itself: its terminator, its curve, its images in parameter space and its
// relations. The box is needed because a line's own range may be unbounded.
void expect_sound(surf_surf_int const& record, surface const* const (&pair)[2], QELbox const& box) {
  if (record.start_term) {
    for (surface const* on : pair)
      EXPECT_LT(distance_to(*on, record.start_term->term_pos), QELresabs) << on->type_name();
  }
  // A point record has its position in the start terminator, which has been checked by now, and
  // there is no curve to follow.
  if (!record.cur) return;
  if (record.start_term) {
    EXPECT_TRUE(record.cur->eval_position(record.start_param) == record.start_term->term_pos);
  }
  if (record.end_term) {
    EXPECT_TRUE(record.cur->eval_position(record.end_param) == record.end_term->term_pos);
  }
  // Cutting the record's range with the curve's range in the box gives finite ends to interpolate
  // between.
  QELinterval const range = record.param_range() & record.cur->param_range(box);
  double worst = 0.0;
  // The fractions crowd towards both ends, where curves run into terminators, and are uneven in
  // between, so that they do not fall on the middle or another regular division.
  for (double fraction : {0.0, 1e-4, 0.003, 0.02, 0.11, 0.23, 0.37, 0.52, 0.68, 0.79, 0.93, 0.995, 1.0}) {
    double const t = range.interpolate(fraction);
    QELposition const point = record.cur->eval_position(t);
    for (int side : {0, 1}) {
      worst = std::max(worst, distance_to(*pair[side], point));
      // Only a parametric surface must come with a pcurve. Its image has to lead back to the same
      // point at the same parameter, not merely to somewhere on the curve.
      if (!pair[side]->parametric()) continue;
      pcurve const* image = (side == 0 ? record.pcur1 : record.pcur2).get();
      ASSERT_TRUE(image);
      EXPECT_LT(distance(pair[side]->eval_position(image->eval_position(t)), point), 10.0 * QELresfit);
    }
  }
  // The largest distance is tested once after the loop, so a bad curve gives one failure here
  // instead of one for each sample.
  EXPECT_LT(worst, QELresabs);
  expect_relations(record, range.interpolate(0.37), pair);
}

// Every crossing that a net of parameter lines finds is on exactly one record, unless it is at the end of one.
void expect_complete(surf_surf_list const& records, surface const& first, surface const& second, QELbox const& box) {
  // Nine lines in each direction are sampled in 40 steps each, so this finds what is large enough
  // to cross the net. A loop that fits between the lines passes unnoticed and needs a case in a
  // table.
  constexpr int lines = 9;
  constexpr double near = 1e-4;
  QELpar_box const range = first.param_range(box);
  for (int direction : {u_direction, v_direction}) {
    for (int i = 0; i < lines; ++i) {
      auto const path = [&](double t) {
        QELpar_pos uv;
        uv[direction] = t;
        // The shift by 0.37 keeps the lines off the edges and off the middle: the fifth of the
        // nine lies at 4.37 / 9 = 0.486 and not at a half, where symmetric surfaces have their
        // special curves.
        uv[1 - direction] = range.range(1 - direction).interpolate((i + 0.37) / lines);
        return first.eval_position(uv);
      };
      for (QELposition const& point : sampled_crossings(path, range.range(direction), second, 40)) {
        // The parameter range that covers the box can reach beyond it in space, and records are
        // only owed inside the box.
        if (!(box >> point)) continue;
        int holders = 0;
        bool at_end = false;
        for (surf_surf_int const& record : records_of(records)) {
          holders += record.cur && record.cur->test_point_tol(point, near);
          // Close to a tangency the place where the sign changes is poorly determined, so a
          // crossing within 0.01 of a tangent curve or of a terminator is excused. At a terminator
          // several curves may also hold the point together.
          at_end |= record.int_type == int_tangent && record.cur && distance_to(*record.cur, point) < 0.01;
          for (auto const& term : {record.start_term, record.end_term})
            at_end |= term && same_point(term->term_pos, point, 0.01);
        }
        // ASSERT leaves this function at the first bad point, so one missing curve does not bring
        // a failure for every line that crosses it.
        ASSERT_TRUE(holders == 1 || at_end)
            << holders << " of " << summary(records) << " hold " << point.x() << ' ' << point.y() << ' ' << point.z();
      }
    }
  }
}

// Runs the intersection and both checks, and hands the records back for a caller to compare
// further. The function returns a value, so it must use EXPECT; ASSERT is only allowed where the
// return type is void.
surf_surf_list checked_intersection(surface const& first, surface const& second, QELbox const& box) {
  surf_surf_list records;
  EXPECT_NO_THROW(records = int_surf_surf(first, second, box));
  // Coincident surfaces have no curve to follow, and each sampled height would be noise around
  // zero.
  if (records && records->int_type == int_coincident) return records;
  for (surf_surf_int const& record : records_of(records)) expect_sound(record, {&first, &second}, box);
  // This runs for an empty list as well, so a random pair that wrongly yields nothing is still
  // caught.
  expect_complete(records, first, second, box);
  return records;
}

struct pair_case {
  char const* name;
  surface_ptr first;
  surface_ptr second;
  char const* expected;
};

// Each case runs in three placements and both orders, six variants in all, with one expected
// string for all of them.
void expect_cases(std::vector<pair_case> const& cases) {
  for (pair_case const& tried : cases) {
    int variant = 0;
    for (QELtransf const& place : placements()) {
      for (bool swapped : {false, true}) {
        SCOPED_TRACE(std::string(tried.name) + ", variant " + std::to_string(variant++));
        // The counter has already moved on when it is tested here, so the variants traced as 2 and
        // 5 negate their first surface. Variant 2 is in the given order and 5 is swapped, so each
        // surface of a case is negated once.
        surface_ptr const first = placed(swapped ? *tried.second : *tried.first, place, variant % 3 == 0);
        surface_ptr const second = placed(swapped ? *tried.first : *tried.second, place);
        EXPECT_EQ(summary(checked_intersection(*first, *second, region + place.translation())), tried.expected);
      }
    }
  }
}

surface_ptr const ground = flat(origin, z_axis);
surface_ptr const upright = tube(origin, z_axis, 1.0);
surface_ptr const doughnut = ring(origin, z_axis, 3.0, 1.0);
surface_ptr const right_cone = funnel({0, 0, 1}, z_axis, 1.0, QEL_PI / 4);  // Its apex is the origin.

// The small letters also demand the exact kind of curve: a circle returned as an intcurve fails.
// Equal crossing cylinders meet in two ellipses that cross at two points, which makes four arcs
// with two marks each. A plane through the fat torus's axis finds two circles of radius 2 with
// centres 1 to either side, cut where they meet on the axis at z = 1.732 and -1.732.
TEST(SurfaceSurface, ClosedForms) {
  expect_cases({
      {"planes", ground, flat({1, 0, 0}, {1, 1, 1}), "l"},
      {"parallel planes", ground, flat({0, 0, 1}, z_axis), ""},
      {"one plane", ground, flat({1, 2, 0}, -z_axis), "="},
      {"plane across cylinder", ground, upright, "c"},
      {"plane aslant cylinder", flat(origin, {1, 0, 2}), upright, "e"},
      {"plane along cylinder", flat({0.5, 0, 0}, x_axis), upright, "l l"},
      {"plane on cylinder", flat({1, 0, 0}, x_axis), upright, "L"},
      {"plane within tolerance of cylinder", flat({1 - 5e-7, 0, 0}, x_axis), upright, "L"},
      {"plane just into cylinder", flat({1 - 1e-5, 0, 0}, x_axis), upright, "l l"},
      {"plane outside the box", flat({0, 0, 30}, z_axis), upright, ""},
      {"plane aslant cone", flat({0, 0, 1}, {1, 0, 3}), right_cone, "e"},
      {"plane beyond apex", flat({0, 0, -1}, {1, 0, 3}), right_cone, ""},
      {"plane through apex", flat(origin, {3, 0, 1}), right_cone, "l' l'"},
      {"plane on cone", flat(origin, {1, 0, -1}), right_cone, "L'"},
      {"plane on apex only", flat(origin, {1, 0, 3}), right_cone, "p"},
      {"plane on sphere", ground, ball({1, 1, 2}, 2.0), "p"},
      {"plane through sphere", ground, ball({1, 1, 1}, 2.0), "c"},
      {"spheres", ball(origin, 1.5), ball({1, 1, 1}, 2.0), "c"},
      {"spheres touching inside", ball(origin, 1.0), ball({1, 0, 0}, 2.0), "p"},
      {"plane on torus", flat({0, 0, 1}, z_axis), doughnut, "C"},
      {"plane across torus", flat({0, 0, 0.5}, z_axis), doughnut, "c c"},
      {"plane through torus's axis", flat(origin, {1, 1, 0}), doughnut, "c c"},
      {"plane across fat torus", flat({0, 0, 0.5}, z_axis), ring(origin, z_axis, 1.0, 2.0), "c"},
      {"plane through fat torus's axis", flat(origin, x_axis), ring(origin, z_axis, 1.0, 2.0), "c'' c''"},
      {"plane across spindle", flat({0, 0, 0.5}, z_axis), ring(origin, z_axis, -1.0, 2.0), "c"},
      {"parallel cylinders", upright, tube({1, 1, 0}, z_axis, 1.5), "l l"},
      {"touching cylinders", upright, tube({1, 0, 0}, -z_axis, 2.0), "L"},
      {"one cylinder", upright, tube({0, 0, 3}, -z_axis, 1.0), "="},
      {"parallel oval cylinders", upright, funnel(origin, z_axis, 1.5, 0.0, 0.5), "l l l l"},
      {"equal crossing cylinders", upright, tube(origin, {1, 0, 1}, 1.0), "e'' e'' e'' e''"},
      {"cone and cylinder round a sphere", tube({0, 0, 2}, x_axis, 2.0 * std::sin(0.4)),
       funnel({0, 0, 1}, z_axis, std::tan(0.4), 0.4), "e'' e'' e'' e''"},
      {"coaxial cones", right_cone, funnel(origin, z_axis, 2.0, -0.3), "c"},
      {"cones on one apex", right_cone, funnel({1, 0, 1}, {1, 0, 1}, 1.0, std::atan(std::sqrt(0.5))), "l' l'"},
      {"sphere in cylinder", upright, ball({0, 0, 1}, 1.0), "C"},
      {"cylinder round torus", tube(origin, z_axis, 4.0), doughnut, "C"},
      {"coaxial tori", ring({0, 0, 1}, z_axis, 2.5, 0.8), doughnut, "c c"},
      {"sphere in torus", ball({3, 0, 0}, 1.0), doughnut, "C"},
  });
}

// Several cases slide a cylinder of radius 2 past the touching point (0, -1, 0) of the unit one.
// With its axis at y = 1 - 1e-5 the unit cylinder passes right through and there are two loops. At
// 1 + 1e-5 the loops have merged into one, and within tolerance of 1 they are two lobes that share
// a node.
TEST(SurfaceSurface, Marched) {
  // The sine is the minor radius over the major one, 1 / 3. A plane through the centre at that
  // tilt touches the torus at two opposite points and cuts it in two circles through both, which
  // makes four arcs.
  double const bitangent = std::asin(1.0 / 3.0);
  expect_cases({
      {"unequal cylinders", tube(origin, x_axis, 2.0), upright, "i i"},
      {"cylinder biting another", tube({0, 1.5, 0}, x_axis, 2.0), upright, "i"},
      {"cylinders touching inside", tube({0, 1, 0}, x_axis, 2.0), upright, "i'' i''"},
      {"just short of touching", tube({0, 1 - 1e-5, 0}, x_axis, 2.0), upright, "i i"},
      {"just past touching", tube({0, 1 + 1e-5, 0}, x_axis, 2.0), upright, "i"},
      {"within tolerance of touching", tube({0, 1 + 3e-7, 0}, x_axis, 2.0), upright, "i'' i''"},
      {"cylinders touching outside", tube({0, 3, 0}, x_axis, 2.0), upright, "p"},
      {"cylinders just overlapping", tube({0, 3 - 1e-5, 0}, x_axis, 2.0), upright, "i"},
      {"nearly equal cylinders", tube(origin, x_axis, 1.0001), upright, "i i"},
      {"hair through a sphere", tube({1, 0.3, 0}, z_axis, 0.01), ball(origin, 3.0), "i i"},
      {"sphere touching cylinder inside", ball({1, 0, 0}, 2.0), upright, "i'' i''"},
      {"hyperbola", flat({1, 0, 0}, x_axis), right_cone, "i"},
      {"sphere through an apex", ball({2, 0, 0}, 2.0), right_cone, "i''"},
      {"plane on a torus's throat", flat({2, 0, 0}, x_axis), doughnut, "i'' i''"},
      {"plane touching a torus twice", flat(origin, {std::sin(bitangent), 0, std::cos(bitangent)}), doughnut,
       "c'' c'' c'' c''"},
      {"plane beside a fat torus's axis", flat({0.3, 0, 0}, x_axis), ring(origin, z_axis, 1.0, 2.0), "i"},
      {"pipe leaving a torus", tube({3, 0, 0}, y_axis, 1.0), doughnut, "C'' C'' i'' i''"},
  });
}

// The graphs here are quadratic, so the splines reproduce them exactly and the cuts can be worked
// out by hand. The plane 1e-5 below the dome's summit cuts an ellipse with half axes of 0.01 and
// 0.0071, far smaller than the space between the interpolated points.
TEST(SurfaceSurface, Splines) {
  surface_ptr const dome =
      graph([](double x, double y) { return -0.1 * (x - 0.4) * (x - 0.4) - 0.2 * (y - 0.3) * (y - 0.3); });
  // At height 0 this falls into two lines that cross at (0.4, 0), so the ground plane finds four
  // branches, each with a terminator there.
  surface_ptr const saddle = graph([](double x, double y) { return 0.1 * (x - 0.4) * (x - 0.4) - 0.2 * y * y; });
  // The bottom runs along x = 0.3y at height 0, where the ground touches it in one line. A plane
  // 1e-5 higher cuts two curves, each 0.01 in x from the bottom.
  surface_ptr const trough = graph([](double x, double y) { return 0.1 * (x - 0.3 * y) * (x - 0.3 * y); });
  surface_ptr const level = graph([](double, double) { return 0.0; });
  expect_cases({
      {"small loop", flat({0, 0, -1e-5}, z_axis), dome, "i"},
      {"summit", ground, dome, "p"},
      {"saddle", ground, saddle, "i' i' i' i'"},
      {"trough", ground, trough, "L"},
      {"shallow cut of a trough", flat({0, 0, 1e-5}, z_axis), trough, "i i"},
      {"flat spline", ground, level, "="},
      {"one spline", dome, dome, "="},
      {"small loop of two splines", placed(*level, translate_transf({0, 0, -1e-4})), dome, "i"},
      {"corner cut off", flat({2.99, 2.99, 0}, {1, 1, 0}), dome, "i"},
      {"small sphere", ball({0.4, 0.3, 0.001}, 0.01), dome, "i"},
  });
}

// What a rolling ball leaves: a tube that touches its supports all along, and meets its neighbours at tangencies.
TEST(SurfaceSurface, RoundsAndTheirNeighbours) {
  // The spine is lifted by 0.4, the radius of the pipe, so the round rests on the ground along its
  // whole length.
  curve_ptr const spine = placed(*wave(0.0), translate_transf(0.4 * z_axis));
  surface_ptr const round = std::make_shared<spline>(new pipe_spl_sur(0.4, *spine));
  // The pairs of tori with minor radius 0.5 have spines that touch at the origin, so they share
  // the circle round that point, in two tangent arcs, and cross in two further curves that leave
  // from it. The barely overlapping pair has centres 3.0034 apart, while the spines' radii differ
  // by 3, so the spines cross at a very small angle.
  expect_cases({
      {"support", ground, round, "I"},
      {"end cap", flat({0.3, 0, 0}, {1, 0.4, 0.3}), round, "i"},
      {"equal round", tube({0.3, 0, 0.4}, {-1, 2, 0}, 0.4), round, "i'' i'' i'' i''"},
      {"larger round", tube({0.3, 0, 0.6}, {-1, 2, 0}, 0.6), round, "i'' i''"},
      {"corner ball", ball(spine->eval_position(3.0), 0.4), round, "C"},
      {"torus and equal round", tube({3, 0, 0}, {1, 0.5, 0}, 1.0), ring({-9, 0, 0}, z_axis, 12.0, 1.0),
       "i'' i'' i'' i''"},
      {"tori in an S", ring({-2, 0, 0}, z_axis, 2.0, 0.5), ring({3, 0, 0}, z_axis, 3.0, 0.5), "C'' C'' i'' i''"},
      {"tori bending alike", ring({2, 0, 0}, z_axis, 2.0, 0.5), ring({3, 0, 0}, z_axis, 3.0, 0.5), "C'' C'' i'' i''"},
      {"tori in two planes", ring({2, 0, 0}, z_axis, 2.0, 0.5), ring({0, 0, 2}, x_axis, 2.0, 0.5), "C'' C'' i'' i''"},
      {"tori on a plane that barely overlap", ring({0, 0, 0.5}, z_axis, 4.0, 0.5),
       ring({1, 2.832, 0.51}, z_axis, 1.0, 0.51), "i'' i'' i'' i''"},
      {"rounds on a plane whose edges touch", tube({2, 0, 3}, y_axis, 3.0), ring({0, 0, 0.5}, z_axis, 2.0, 0.5),
       "i'' i''"},
      {"cones touching along a ruling", right_cone, tube({1, 0, 2}, {1, 0, 1}, std::sqrt(0.5)), "L' L'' e''"},
  });
}

// Tubes of one radius bend alike where one turns off from the other, so that neither their normals nor their curvatures
// tell which way the curve leaves that circle: along the tubes, whichever way they part.
TEST(SurfaceSurface, CurvesLeaveAlongPartingTubes) {
  // The spine of this torus passes through the origin along y, and so do those of the four others.
  // All have a radius of 0.5, so each pair shares the circle in the plane y = 0.
  surface_ptr const bend = ring({2, 0, 0}, z_axis, 2.0, 0.5);
  for (surface_ptr const& other : {tube(origin, y_axis, 0.5), ring({-3, 0, 0}, z_axis, 3.0, 0.5),
                                   ring({3, 0, 0}, z_axis, 3.0, 0.5), ring({0, 0, 2}, x_axis, 2.0, 0.5)}) {
    int ends = 0;
    surf_surf_list const records = int_surf_surf(*bend, *other, region);
    for (surf_surf_int const& record : records_of(records)) {
      // The shared circle is itself a tangent record. Only the curves that leave it are of
      // interest here.
      if (record.int_type == int_tangent) continue;
      for (double const t : {record.start_param, record.end_param}) {
        // Both directions are unit vectors, so the length of the cross product is the sine of the
        // angle between the curve's end and the tubes.
        EXPECT_LT(cross(record.cur->eval_direction(t), y_axis).len(), 1e-7) << other->type_name();
        ++ends;
      }
    }
    // Without this count the test would pass if no crossing curves came back at all.
    EXPECT_GE(ends, 4);
  }
}

// There is no expected string, so only the soundness and completeness checks judge these results.
// With ten kinds there are 200 seeds: seed 37 pairs kinds 7 and 3, and seed 137 pairs the same two
// in other positions.
TEST(SurfaceSurface, RandomPlacementsOfAllKinds) {
  constexpr int rounds = 2;
  std::vector<surface_ptr> const kinds = surface_kinds();
  for (unsigned seed = 0; seed < rounds * kinds.size() * kinds.size(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    dice luck(seed);
    surface_ptr const first = placed(*kinds[seed % kinds.size()], luck.placement(), seed % 3 == 0);
    surface_ptr const second = placed(*kinds[seed / kinds.size() % kinds.size()], luck.placement(), seed % 7 < 3);
    QELposition const corner = origin + luck.vector(3.0);
    // About half the cases use a smaller box between two random corners, which can cut curves
    // short. Enlarging it by 0.3 keeps it from being almost flat when the corners nearly agree in
    // a coordinate.
    checked_intersection(*first, *second, luck.coin() ? region : enlarge_box({corner, origin + luck.vector(3.0)}, 0.3));
  }
}

// The second surface is put against a random point of the first, and then pressed in or drawn back a little.
TEST(SurfaceSurface, RandomTangencies) {
  constexpr int rounds = 2;
  std::vector<surface_ptr> const kinds = surface_kinds();
  for (unsigned seed = 0; seed < rounds * kinds.size() * kinds.size(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    dice luck(seed);
    surface const* const pair[2] = {kinds[seed % kinds.size()].get(), kinds[seed / kinds.size() % kinds.size()].get()};
    surface_ptr touching[2];
    for (int side : {0, 1}) {
      surface_foot foot = pair[side]->find_foot(origin + 0.5 * x_axis + luck.vector(1.5));
      // Where the surface is singular in u, as at an apex or a pole, the point is given up for the
      // foot of a fixed one.
      if (pair[side]->singular_u(foot.uv.u)) foot = pair[side]->find_foot({2, 0, 0});
      QELunit_vector const x = normalise(perpendicular_part(luck.vector(1.0), foot.normal));
      // The cross product makes x, y and the normal a right-handed frame, so the normal goes to z.
      // With the sign reversed it goes to -z, and so the two surfaces come to lie with their
      // normals either alike or opposed.
      QELvector const y = (luck.coin() ? 1.0 : -1.0) * cross(foot.normal, x);
      // The factor side leaves the first surface at exactly 0. The index runs from 0 to 3, so
      // about half the seeds touch exactly and the others are 1e-4 off, one way or the other.
      double const lift = side * std::array{0.0, 1e-4, 0.0, -1e-4}[static_cast<int>(luck.between(0, 4))];
      touching[side] = placed(*pair[side], coordinate_transf(foot.point + lift * foot.normal, x, y).inverse());
    }
    surf_surf_list const records = checked_intersection(*touching[0], *touching[1], region);
    // After a lift the origin is no longer on the second surface, so no tangency is owed there.
    // The checks inside checked_intersection have been made by then.
    if (distance_to(*touching[1], origin) > QELresabs || (records && records->int_type == int_coincident)) continue;
    bool found = false;
    for (surf_surf_int const& record : records_of(records)) {
      // The contact may come back as a point of a tangent curve or as a terminator, either of a
      // lone point or of curves that cross there.
      found |= record.int_type == int_tangent && record.cur && record.cur->test_point_tol(origin);
      for (auto const& term : {record.start_term, record.end_term}) found |= term && term->term_pos == origin;
    }
    EXPECT_TRUE(found) << summary(records);
  }
}

// No box is passed here. The cylinders touch at (0, -1, 0), and what is compared is the terminator
// itself and not just its position: the start of one lobe and the end of the next must hold the
// same one.
TEST(SurfaceSurface, NeedsNoBoxAndSharesTerminators) {
  surf_surf_list const lobes = int_surf_surf(*tube({0, 1, 0}, x_axis, 2.0), *upright);
  ASSERT_EQ(summary(lobes), "i'' i''");
  EXPECT_TRUE(lobes->start_term == lobes->next->end_term);
  EXPECT_TRUE(lobes->start_term->term_pos == QELposition(0, -1, 0));

  surf_surf_list const loops = int_surf_surf(*tube(origin, x_axis, 2.0), *upright);
  ASSERT_EQ(summary(loops), "i i");
  EXPECT_TRUE(loops->cur->periodic());
}

// They part so slowly there that the point is not to be had from where their normals are parallel.
TEST(SurfaceSurface, RoundsTouchWhereTheirEdgesDo) {
  // Tube and torus both rest on the plane z = 0, the tube along the line x = 2.5 and the torus
  // along a circle of radius 2.5. Line and circle touch at (2.5, 0, 0), which must be a terminator
  // for each radius.
  for (double const radius : {0.5, 3.0, 10.0, 12.5}) {
    surf_surf_list const loops =
        int_surf_surf(*tube({2.5, 0, radius}, y_axis, radius), *ring({0, 0, 0.5}, z_axis, 2.5, 0.5), region);
    ASSERT_TRUE(loops && loops->start_term) << radius;
    bool found = false;
    for (surf_surf_int const& loop : records_of(loops)) {
      for (auto const& term : {loop.start_term, loop.end_term})
        found = found || (term && term->term_pos == QELposition(2.5, 0, 0));
    }
    EXPECT_TRUE(found) << radius;
  }
}

TEST(SurfaceSurface, EndsAtTheTerminatorsGiven) {
  // The point is 2e-7 away from where the surfaces really touch, (0, -1, 0), so a recomputed node
  // can be told from the given one.
  QELposition const given(2e-7, -1, 0);
  help_point const help[] = {{given, {QELnull, QELnull}, {QELnull, QELnull}, help_terminator}};
  surf_surf_list const lobes = d3_sf_sf_int(*tube({0, 1, 0}, x_axis, 2.0), *upright, region, QELresfit, help);
  ASSERT_EQ(summary(lobes), "i'' i''");
  // The distance must be exactly zero. A comparison with a tolerance would also accept a node that
  // the solver had worked out for itself.
  EXPECT_EQ(distance(lobes->start_term->term_pos, given), 0.0);
}

TEST(SurfaceSurface, FollowsACurveThatOnlyDipsOverAnEdge) {
  surface_ptr const trough = graph([](double x, double) { return 0.05 * x * x; });
  for (double depth : {1e-4, 2e-3, 0.1}) {
    // The cylinder's foremost point is y = depth - 3, so it reaches over the trough's edge at y =
    // -3 by depth. Its half width there is sqrt(4 - (2 - depth)^2), which is sqrt(depth * (4 -
    // depth)): 0.02 for a depth of 1e-4 and 0.62 for 0.1.
    double const half_width = std::sqrt(depth * (4.0 - depth));
    QELposition const ends[] = {{half_width, -3, 0.05 * half_width * half_width},
                                {-half_width, -3, 0.05 * half_width * half_width}};
    // Only one end is given as help. The curve must still run over to the other, which the last
    // loop checks.
    help_point const help[] = {{ends[0], {QELnull, QELnull}, {QELnull, QELnull}}};
    surf_surf_list const found =
        d3_sf_sf_int(*trough, *tube({0, depth - 5.0, 0}, z_axis, 2.0), region, QELresfit, help);
    ASSERT_EQ(summary(found), "i") << depth;
    for (QELposition const& end : ends) EXPECT_TRUE(found->cur->test_point_tol(end)) << depth;
  }
}

TEST(SurfaceSurface, RefusesBadGeometry) {
  EXPECT_THROW(int_surf_surf(plane(), *upright), orvo_exception);
  EXPECT_THROW(int_surf_surf(plane({std::nan(""), 0, 0}, z_axis), *upright), orvo_exception);
}

// Sets up an SSI on two surfaces, with optional offsets, and turns rough positions into points for
// it to start from. Near places the solver's evaluation at the surface parameters of a position,
// and on_curve goes on to relax it onto the intersection. Both return the solver's own SSI_FVAL,
// which the next call overwrites, so anything needed from it must be read or handed over first.
class seeded {
 public:
  seeded(surface const& first, surface const& second, double first_offset = 0.0, double second_offset = 0.0,
         double tolerance = QELresabs)
      : first_(&first, first.param_range(region)),
        second_(&second, second.param_range(region)),
        solver(&first_, &second_, region, -1.0, tolerance, first_offset, second_offset) {}

  SSI_FVAL& near(QELposition const& point) {
    // Both surfaces' parameters are overwritten together, so that the evaluation does not mix this
    // point with the one before.
    solver.fval().overwrite_svecs(first_.sf().param(point), second_.sf().param(point));
    return solver.fval();
  }
  SSI_FVAL& on_curve(QELposition const& point) {
    EXPECT_TRUE(solver.nearpoint(near(point)));
    return solver.fval();
  }

 private:
  // The solver is given the addresses of these two, and members are built in the order of
  // declaration. They must therefore stay above it, whatever the order in the initialiser list.
  BOUNDED_SURFACE first_;
  BOUNDED_SURFACE second_;

 public:
  SSI solver;
};

// The surfaces are offset along their normals, and the curve wanted is where the offsets meet,
// like the centre line of a ball rolling on both. For radii 2 and 1 with offsets of 0.3 that is
// the curve between cylinders of radii 2.3 and 1.3.
TEST(SeededMarcher, TracesOneSpine) {
  struct spine_case {
    surface_ptr first;
    surface_ptr second;
    double offsets[2];
    QELposition seed;
    bool periodic;
  };
  // The seeds are only rough: (1, 0, 2) lies on the surfaces themselves, and on_curve has to move
  // it out to the offset curve near (1.3, 0, 2.27).
  spine_case const cases[] = {{tube(origin, x_axis, 2.0), upright, {0.3, 0.3}, {1, 0, 2}, true},
                              {tube(origin, x_axis, 2.0), upright, {-0.3, 0.3}, {0, 1, -2}, true},
                              {hills(), upright, {0.25, -0.25}, {1, 0, 0.5}, true},
                              {hills(), flat({0.5, 0, 0}, {1, 0.2, 0}), {-0.25, -0.25}, {0.5, 0, 0}, false},
                              {hills(), surface_kinds().back(), {0.1, 0.1}, {0, 0, 0}, false}};
  for (auto const& [first, second, offsets, seed, periodic] : cases) {
    // The result is declared outside the block, so the marcher is destroyed before the checks and
    // the curve has to stand without it.
    surf_surf_list spine;
    {
      seeded march(*first, *second, offsets[0], offsets[1]);
      march.solver.add_help_point(march.on_curve(seed));
      // A second help point a little further on belongs to the same curve, which must still come
      // back as one record.
      march.solver.add_help_point(march.on_curve(seed + 0.3 * y_axis));
      spine = march.solver.intersect();
    }
    ASSERT_EQ(summary(spine), "i");
    EXPECT_EQ(spine->cur->periodic(), periodic);
    for (double fraction : {0.0, 0.13, 0.5, 0.77, 1.0}) {
      double const t = spine->param_range().interpolate(fraction);
      QELposition const centre = spine->cur->eval_position(t);
      // The pcurve's parameters at t serve as the guess for the foot on each surface.
      surface_foot const a = first->find_foot(centre, spine->pcur1->eval_position(t));
      surface_foot const b = second->find_foot(centre, spine->pcur2->eval_position(t));
      // Going from each foot along its normal by the offset must lead back to the centre, with the
      // sign of the offset choosing the side.
      EXPECT_TRUE(a.point + offsets[0] * a.normal == centre);
      EXPECT_TRUE(b.point + offsets[1] * b.normal == centre);
      EXPECT_LT(distance(first->eval_position(spine->pcur1->eval_position(t)), a.point), 10.0 * QELresfit);
      EXPECT_TRUE(parallel(spine->cur->eval_deriv(t), cross(a.normal, b.normal), 1e-6));
    }
  }
}

TEST(SeededMarcher, RunsFromEntryToExit) {
  seeded march(*tube(origin, x_axis, 2.0), *upright);
  // The position is taken from the point the solver returns, after relaxation, and not from the
  // rough seed. The exit's seed (0, 1, 2) is off the larger cylinder and has to come down to z =
  // 1.732.
  QELposition const entry = march.solver.add_entry_point(march.on_curve({1, 0, 2}))->fval.P();
  QELposition const exit = march.solver.add_exit_point(march.on_curve({0, 1, 2}))->fval.P();
  surf_surf_list const arc = march.solver.intersect();
  ASSERT_EQ(summary(arc), "i");
  // The two surfaces meet in closed loops, but the record must be just the stretch from the entry
  // to the exit, running in that direction.
  EXPECT_TRUE(arc->cur->eval_position(arc->param_range().start_pt()) == entry);
  EXPECT_TRUE(arc->cur->eval_position(arc->param_range().end_pt()) == exit);
}

TEST(SeededMarcher, TakesNoArcForALoopWhileItIsNearTheSeed) {
  surface_ptr const first = hills(), second = flat({0.5, 0, 0}, {1, 0.2, 0});
  // The wide tolerance covers many more positions around the seed. Being close to the seed again
  // must not be taken for a closed loop, for the plane cuts the hills in an open curve.
  for (double const tolerance : {QELresabs, 0.1}) {
    seeded march(*first, *second, 0.0, 0.0, tolerance);
    march.solver.add_help_point(march.on_curve({0.5, 0, 0}));
    surf_surf_list const arc = march.solver.intersect();
    ASSERT_EQ(summary(arc), "i");
    EXPECT_FALSE(arc->cur->closed()) << tolerance;
  }
}

TEST(SeededMarcher, FindsTheNodeUnaided) {
  QELposition const node(0, -1, 0);
  seeded march(*tube({0, 1, 0}, x_axis, 2.0), *upright);
  // The search starts off the node at about (0.1, -1, 0.2) and must arrive where the two normals
  // are parallel. The node is read in the next statement, before on_curve overwrites the
  // evaluation.
  ASSERT_TRUE(march.solver.turning_point(march.near({0.1, -1, 0.2})));
  EXPECT_TRUE(march.solver.fval().P() == node);

  // This help point is on the lobe far from the node. Nothing tells the solver of a terminator, so
  // it must find by itself that the lobe both starts and ends at the node.
  march.solver.add_help_point(march.on_curve({0, 1, 2}));
  surf_surf_list const lobe = march.solver.intersect();
  ASSERT_EQ(summary(lobe), "i''");
  EXPECT_TRUE(lobe->start_term->term_pos == node);
  EXPECT_TRUE(lobe->end_term == lobe->start_term);
}

}  // namespace

}  // namespace qel
