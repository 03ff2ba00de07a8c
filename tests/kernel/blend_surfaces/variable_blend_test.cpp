/*
 * Checks blends whose radius varies along an edge, over a table of convex and concave edges
 * between planes, cylinders and a dome. blend_on builds each one from an edge and a radius law, in
 * one of two forms: the envelope of the balls, or arcs between their contacts. expect_touches then
 * checks single slices against the supports, and expect_exact the surface they make. The later
 * tests turn to slices solved from scratch, limits on solving, marching, extension, and places
 * where no ball fits. The law has to be calibrated to the edge before any slice is asked for.
 */
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/solved_slices.hpp"
#include "kernel/blend_surfaces/spring_int_cur.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "surface_checks.hpp"

namespace qel {

namespace {

// The ball touches both surfaces, and its centre lies in the plane square to the defining curve at
// each parameter.
struct edge_case {
  char const* name;
  std::shared_ptr<surface const> left;
  std::shared_ptr<surface const> right;
  bool convex;
  std::shared_ptr<curve const> defining;
  QELinterval range;
};

// Copies a surface or curve with its own type, so that the table can hold different kinds behind
// pointers to their base.
template <class Kind>
std::shared_ptr<Kind const> given(Kind const& value) {
  return std::make_shared<Kind const>(value);
}

std::vector<edge_case> edge_cases() {
  plane const top({0, 0, 0}, {0, 0, 1});
  plane const side({0, 0, 0}, {1, 0, 0});
  cone const wall({0, 0, 0}, {0, 0, 1}, {10, 0, 0}, 1, 0, 1);
  // The axis leans by 0.3 in 1, and the radius is the length of (10, 0, -3), the root of 109.
  cone const leaning({0, 0, 0}, {0.3, 0, 1}, {10, 0, -3}, 1, 0, 1);
  ellipse const rim({0, 0, 0}, {0, 0, 1}, {10, 0, 0});
  // A level plane cuts the leaning cylinder in an ellipse. Its minor radius is that of the
  // cylinder, about 10.44, and its major one is longer by the root of 1.09, which makes 10.9.
  ellipse const slanted_rim({0, 0, 0}, {0, 0, 1}, {std::sqrt(109.0) * std::sqrt(1.09), 0, 0},
                            std::sqrt(109.0) / (std::sqrt(109.0) * std::sqrt(1.09)));
  // The centre is 6 above the plane, so the rim has a radius of 8, as 100 - 36 = 64.
  sphere const dome({0, 0, 6}, 10);
  ellipse const dome_rim({0, 0, 0}, {0, 0, 1}, {8, 0, 0});
  return {{"block edge", given(top), given(side), true, given(straight({}, {0, 1, 0})), {0, 10}},
          {"corner of two walls", given(side), given(top), false, given(straight({}, {0, 1, 0})), {0, 10}},
          {"rim of a cylinder", given(top), given(wall), true, given(rim), {0.5, 2.5}},
          {"rim of a leaning cylinder", given(top), given(leaning), true, given(slanted_rim), {0.5, 2.5}},
          {"foot of a boss", given(wall), given(top), false, given(rim), {0.5, 2.5}},
          {"rim of a dome", given(-top), given(dome), true, given(-dome_rim), {-2.5, -0.5}}};
}

std::unique_ptr<var_radius> rising(double start, double end) { return std::make_unique<var_rad_two_ends>(start, end); }

// Falls and rises again, with a slope of 0 at both ends.
std::unique_ptr<var_radius> dipping(QELinterval const& range) {
  double const params[] = {range.start_pt(), range.mid_pt(), range.end_pt()};
  // The radius is the first coordinate: 2 at the start, 1 halfway and 1.5 at the end. The second
  // coordinate only runs along and is not the parameter.
  QELpar_pos const radii[] = {{2, 0}, {1, 1}, {1.5, 2}};
  QELpar_vec const slopes[] = {{0, 1}, {0.05, 1}, {0, 1}};
  return std::make_unique<var_rad_functional>(bs2_curve_hermite_interp(radii, slopes, params));
}

use_handle<srf_srf_v_bl_spl_sur> blend_on(edge_case const& edge, std::unique_ptr<var_radius> law, bool envelope) {
  auto const blend = make_handle<srf_srf_v_bl_spl_sur>(*edge.left, *edge.right, edge.convex, *edge.defining, edge.range,
                                                       std::move(law));
  // The law learns the range of the edge here, before the approximation asks it for radii.
  blend->calibrate_radius(edge.range.start_pt(), edge.range.end_pt());
  blend->set_envelope(envelope);
  EXPECT_TRUE(blend->make_approximating_surface(edge.range));
  return blend;
}

void expect_touches(srf_srf_v_bl_spl_sur const& blend, double v) {
  v_bl_contacts const slice = blend.eval_springs(v, 2);
  ASSERT_TRUE(slice.made());
  QELvector d;
  // The span takes one derivative, so `d` becomes the direction of the edge.
  QELposition const on_edge = blend.def_curve().evaluate(v, std::span(&d, 1));
  double const radius = blend.radius(v, blend_left);
  EXPECT_NEAR(dot(slice.centre() - on_edge, normalise(d)), 0.0, 1e-9);
  for (blend_surface_side const side : both_blend_sides) {
    // Each support is asked afresh for the point nearest to the centre, so the slice is not judged
    // by its own contacts alone.
    surface_foot const foot = blend.support(side).get_surface()->find_foot(slice.centre());
    EXPECT_NEAR(distance(foot.point, slice.centre()), std::abs(radius), 1e-9);
    EXPECT_LT(distance(foot.point, slice.contact[side].P), 1e-8);
  }
}

void expect_exact(srf_srf_v_bl_spl_sur* blend) {
  spline const shape(blend);
  // On a convex edge the normal points away from the centre of the ball, and on a concave one
  // towards it.
  double const outwards = blend->convex() ? 1.0 : -1.0;
  for (int i = 0; i <= 12; ++i) {
    double const v = blend->v_range().interpolate(i / 12.0);
    SCOPED_TRACE(testing::Message() << "v " << v);
    expect_touches(*blend, v);
    v_bl_contacts const slice = blend->eval_springs(v, 1);
    double const radius = slice.radius[blend_left];
    for (double const u : {0.0, 0.3, 0.8, 1.0}) {
      QELposition const point = shape.eval_position({u, v});
      EXPECT_NEAR(distance(point, slice.centre()), radius, 1e-9);
      // Where the radius changes, a surface of arcs is not square to the radius between its
      // springs. Only the envelope has the normals of the balls all the way across.
      if (blend->envelope() || u == 0.0 || u == 1.0) {
        EXPECT_TRUE(same_point(slice.centre() + outwards * radius * shape.eval_normal({u, v}), point, 1e-7));
      }
      for (double const step : {-0.1, 0.1}) {
        // No neighbouring ball may reach through the envelope, while arcs make no such promise. At
        // the ends of the range the neighbour lies beyond it, where slices can be made as well.
        if (!blend->envelope()) break;
        v_bl_contacts const other = blend->eval_springs(v + step, 0);
        EXPECT_GT(distance(point, other.centre()), other.radius[blend_left] - 1e-9);
      }
      EXPECT_LE(distance(shape.sur()->position({u, v}), point), shape.fitol());
    }
  }
}

std::vector<QELpar_pos> places_on(spl_sur const& shape) {
  QELinterval const &u = shape.u_range(), &v = shape.v_range();
  return {{u.interpolate(0.5), v.interpolate(0.113)},
          {u.interpolate(0.02), v.interpolate(0.47)},
          {u.interpolate(0.9), v.interpolate(0.93)}};
}

TEST(VariableBlend, IsExactInBothForms) {
  for (edge_case const& edge : edge_cases()) {
    for (bool const envelope : {true, false}) {
      SCOPED_TRACE(testing::Message() << edge.name << (envelope ? ", envelope" : ", arcs"));
      // The two laws differ in kind: one rises steadily from 1 to 2, the other has a turning point
      // inside the range.
      for (bool const functional : {false, true}) {
        use_handle<srf_srf_v_bl_spl_sur> const blend =
            blend_on(edge, functional ? dipping(edge.range) : rising(1, 2), envelope);
        // The approximation must not have stopped short of the range asked for.
        ASSERT_EQ(blend->v_range(), edge.range);
        expect_exact(blend.get());
        expect_well_behaved(spline(blend), places_on(*blend));
      }
    }
  }
}

TEST(VariableBlend, MakesSlicesAnywhere) {
  for (edge_case const& edge : edge_cases()) {
    SCOPED_TRACE(edge.name);
    use_handle<srf_srf_v_bl_spl_sur> const blend = blend_on(edge, rising(1, 2), true);
    double const length = edge.range.length();
    for (double const share : {-2.0, -1.5, -1.0, -0.5, 0.5, 1.5}) {
      SCOPED_TRACE(share);
      // Each slice then has to be found with no neighbour to start from. A share of -2 is two
      // whole lengths before the start.
      blend->forget_slices();
      expect_touches(*blend, edge.range.start_pt() + share * length);
    }
  }
}

// The edge of a long half rod, whose wall is given by a circle at one end.
TEST(VariableBlend, TouchesAHairFarAlongIt) {
  double const hair = 2.5e-5, radius = 1e-5;
  // The direction is oblique on purpose of the numbers: no coordinate of it is zero, so each point
  // along the rod is rounded.
  QELunit_vector const along = normalise(QELvector(2, 3, 5)), across = normalise(QELvector(3, -2, 0));
  cone const wall({}, along, hair * across, 1, 0, 1);
  plane const flat({}, cross(along, across));
  straight const edge(QELposition() + hair * across, along);
  use_handle<srf_srf_v_bl_spl_sur> const blend =
      blend_on({"", given(wall), given(flat), true, given(edge), {0, 100}}, rising(radius, radius), true);
  for (int i = 0; i <= 1000; ++i) {
    double const v = 0.1 * i;
    v_bl_contacts const slice = blend->eval_springs(v, 0);
    ASSERT_TRUE(slice.made()) << v;
    // A ball inside the cylinder that touches it is 2.5e-5 - 1e-5 = 1.5e-5 from the axis, even 100
    // away from the circle that defines the cylinder.
    EXPECT_NEAR(distance(slice.centre(), QELposition() + v * along), hair - radius, 1e-12) << v;
  }
}

// The cone has no normal there, and so no ball is easily found from there.
TEST(VariableBlend, FindsNoMoreSlicesThanAreAllowed) {
  edge_case const edge = edge_cases().front();
  auto const blend = blend_on(edge, rising(1, 2), false);
  {
    // The limit holds for as long as this object lives, and the first slice uses it up.
    slice_limit const limit(1);
    EXPECT_TRUE(blend->eval_springs(2.125, 0).made());
    EXPECT_FALSE(limit.reached());
    EXPECT_FALSE(blend->eval_springs(7.875, 0).made());
    EXPECT_TRUE(limit.reached());
  }
  // The refused slice was not remembered as impossible: with the limit gone, it is found.
  EXPECT_TRUE(blend->eval_springs(7.875, 0).made());
}

TEST(VariableBlend, ReachesAnApex) {
  // The radius falls by 1 for every 2 of height, so from 10 at the base the apex is at a height of
  // 20, exactly where the edge begins.
  cone const roof({0, 0, 0}, {0, 0, 1}, {10, 0, 0}, 1, -std::sqrt(0.2), std::sqrt(0.8));
  plane const wall({0, 0, 0}, {-1, 0, 0});
  straight const down({0, 0, 20}, {0, std::sqrt(0.2), -std::sqrt(0.8)});
  use_handle<srf_srf_v_bl_spl_sur> const blend =
      blend_on({"", given(roof), given(wall), false, given(down), {0, 10}}, rising(0.2, 0.3), true);
  // The slice at the apex must now be solved there, not taken from those kept while approximating.
  blend->forget_slices();
  expect_touches(*blend, 0.0);
}

TEST(VariableBlend, IsMarchedAndApproximatedByItsSections) {
  for (edge_case const& edge : edge_cases()) {
    SCOPED_TRACE(edge.name);
    use_handle<srf_srf_v_bl_spl_sur> const blend = blend_on(edge, dipping(edge.range), true);
    list_of_contacts slices;
    // Only the two ends are given, and march puts in the slices between them until the fit is
    // close enough.
    for (double const v : {edge.range.start_pt(), edge.range.end_pt()}) slices.add(blend->eval_springs(v, 1));
    ASSERT_TRUE(march(*blend, QELresfit, slices));
    // An upper bound, so that a march which is accurate but splits far too often also fails.
    EXPECT_LT(slices.count(), 60);

    std::vector<ratBez_section> sections;
    std::vector<double> params;
    for (v_bl_contacts const& slice : slices.slices()) {
      sections.push_back(blend->get_section(slice));
      params.push_back(slice.v);
      bs3_curve_ptr const across = blend->make_cross_curve(slice);
      EXPECT_LT(distance(across->position(0.0), slice.left_pt()), 1e-9);
      // The curve across is a circular arc, so a point between its ends is one radius from the
      // centre too.
      EXPECT_NEAR(distance(across->position(0.3), slice.centre()), slice.radius[blend_left], 1e-9);
    }
    // The sections and their parameters must stay in step, one pair for each slice in order of v.
    bs3_surface_ptr const fitted = cubic_bspline_srf(sections, params);
    for (int i = 0; i <= 20; ++i) {
      double const v = edge.range.interpolate(i / 20.0);
      // Halfway across and mostly between the slices is where a surface fitted through them strays
      // most easily.
      EXPECT_LT(distance(fitted->position({0.5, v}), spline(blend).eval_position({0.5, v})), 3 * QELresfit);
    }

    v_bl_contacts const middle = blend->eval_springs(edge.range.interpolate(0.4), 0);
    // The line is drawn through a known contact at an odd angle, so the search has one right
    // answer. It starts from the first slice, well away from it.
    straight const across(middle.right_pt(), QELvector(0.3, 0.2, 0.1));
    v_bl_contacts const found = blend->int_spring_curve(blend_right, across, slices.first());
    ASSERT_TRUE(found.made());
    EXPECT_NEAR(found.v, middle.v, 1e-8);
  }
}

TEST(VariableBlend, ExtendsWithItsSprings) {
  for (edge_case const& edge : edge_cases()) {
    SCOPED_TRACE(edge.name);
    spline const original(blend_on(edge, rising(1, 2), true));
    QELinterval const wanted = enlarge_interval(edge.range, 0.2 * edge.range.length());
    for (double const u : {0.0, 1.0}) {
      std::unique_ptr<curve> const spring = original.v_param_line(u);
      ASSERT_TRUE(int_cur_of<spring_int_cur>(*spring));
      // The spring is extended without its surface. The blend it was taken from is still as long
      // as the edge.
      EXPECT_EQ(extend_curve(*spring, wanted), wanted);
      text_writer writer;
      save_curve(spring.get());
      text_reader const reader(writer.text);
      std::unique_ptr<curve> const restored = restore_curve();
      EXPECT_EQ(restored->eval_position(wanted.start_pt()), original.eval_position({u, wanted.start_pt()}));
      // Inversion must work on a curve that has been restored, not just evaluation.
      EXPECT_NEAR(restored->param(original.eval_position({u, edge.range.interpolate(0.3)})),
                  edge.range.interpolate(0.3), 1e-8);
    }
    spline longer = original;
    EXPECT_EQ(extend_surface(longer, {{-0.1, 1.1}, wanted}), QELpar_box(QELinterval(-0.1, 1.1), wanted));
    // The added part is held to the same standard as the rest, slice by slice.
    expect_exact(longer.definition_as<srf_srf_v_bl_spl_sur>());
  }
}

TEST(VariableBlend, PinchesWhereItsSupportsTouch) {
  cone const trunk({0, 0, 0}, {1, 0, 0}, {0, 10, 0}, 1, 0, 1), equal({0, 0, 0}, {0, 0, 1}, {10, 0, 0}, 1, 0, 1);
  // The minor radius is 10 as well, so at pi/2 the edge reaches a point where the cylinders share
  // a tangent plane. The range ends just there, while its other end stays clear of such a place.
  ellipse const edge({0, 0, 0}, {1, 0, -1}, {10, 0, 10}, std::sqrt(0.5));
  for (bool const envelope : {true, false}) {
    use_handle<srf_srf_v_bl_spl_sur> const blend =
        blend_on({"", given(trunk), given(equal), false, given(edge), {-1.2, QEL_HALF_PI}}, rising(1, 2), envelope);
    spline const shape(blend);
    EXPECT_TRUE(shape.singular_v(QEL_HALF_PI));
    // The section shrinks to nothing at the end, so derivatives there and just before it are
    // compared with those a little farther back.
    for (double const short_of : {0.0, 1e-9, 1e-6, 1e-3}) {
      surface_derivs const at = shape.eval_derivs({0.3, QEL_HALF_PI - short_of}, 2);
      EXPECT_TRUE(same_vector(at.Sv(), shape.eval_derivs({0.3, QEL_HALF_PI - 1e-4}, 1).Sv(), 0.05));
      EXPECT_LT(at.Svv().len(), 30.0);
      EXPECT_TRUE(shape.test_point_tol(at.P));
    }
  }
}

// Under a dome 4 high there is room for a ball of 2. A larger one may touch both supports elsewhere.
TEST(VariableBlend, StopsWhereTheBallNoLongerFits) {
  plane const floor({0, 0, 0}, {0, 0, -1});
  ellipse const rim({0, 0, 0}, {0, 0, -1}, {8, 0, 0});
  // The radius rises from 1 to 3 over [0, 2], so it passes 2 at the parameter 1, which is where
  // the checks divide.
  srf_srf_v_bl_spl_sur blend(floor, sphere({0, 0, -6}, 10), true, rim, {0, 2}, rising(1, 3));
  blend.calibrate_radius(0, 2);
  for (double const v : {0.1, 0.5, 0.9, 1.1, 1.5, 1.9}) {
    blend.forget_slices();
    // Past that place a slice may still be made, but it must then be reported as too big.
    EXPECT_EQ(blend.eval_springs(v, 1).made() && !blend.blend_too_big(blend.eval_springs(v, 1)), v < 1) << v;
  }
  blend.make_approximating_surface(QELinterval(0, 2));
  EXPECT_LE(blend.v_range().end_pt(), 1.0);
  list_of_contacts slices;
  for (double const v : {0.0, 1.9}) slices.add(blend.eval_springs(v, 1));
  // The far end is among the slices handed in, but the march must not bridge the stretch where no
  // ball fits.
  EXPECT_FALSE(march(blend, QELresfit, slices));
}

// A patch on a square of side 2 can be followed to a little past its sides.
TEST(VariableBlend, RestsOnNothingBeyondACornerPatch) {
  plane const floor({}, {0, 0, 1}), wall({}, {1, 0, 0});
  QELposition const corners[] = {{-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}};
  auto const patch = make_handle<VBL_SURF>(4);
  for (int i = 0; i < 4; ++i) {
    QELposition const &from = corners[i], &to = corners[(i + 1) % 4];
    // Each side runs from one corner to the next over [0, 2], and the last returns to the first.
    patch->set_geometry(i, straight(from, normalise(to - from)), 0, 2, floor, {.fullness = 1.0});
  }
  ASSERT_TRUE(patch->make_sur());
  // The edge crosses the middle of the patch, so its parameter is the y coordinate, and the patch
  // ends at -1 and 1.
  srf_srf_v_bl_spl_sur blend(wall, spline(patch), false, straight({}, {0, 1, 0}), {-0.5, 0.5}, rising(0.1, 0.1));
  blend.calibrate_radius(-0.5, 0.5);
  for (double const v : {-0.9, 0.0, 0.9}) expect_touches(blend, v);
  EXPECT_TRUE(blend.eval_springs(1.2, 1).made());
  for (double const v : {-20.0, -3.0, 2.0, 30.0}) EXPECT_FALSE(blend.eval_springs(v, 1).made()) << v;
}

// A round that turns all the way, and one that rests on it.
TEST(VariableBlend, ClosesOnItselfAndCarriesAnother) {
  // The cylinder's rim is picked by its position in the table, so the order of edge_cases matters
  // here.
  edge_case rim = edge_cases()[2];
  rim.range = rim.defining->param_range();
  double const params[] = {rim.range.start_pt(), rim.range.mid_pt(), rim.range.end_pt()};
  // The radius and its slope are the same at both ends, so the blend meets itself smoothly after a
  // full turn.
  QELpar_pos const radii[] = {{1, 0}, {2, 1}, {1, 2}};
  QELpar_vec const slopes[] = {{0, 1}, {0, 1}, {0, 1}};
  use_handle<srf_srf_v_bl_spl_sur> const first =
      blend_on(rim, std::make_unique<var_rad_functional>(bs2_curve_hermite_interp(radii, slopes, params)), true);
  EXPECT_EQ(first->v_closure(), PERIODIC);
  expect_exact(first.get());
  spline const ring(first);
  EXPECT_EQ(ring.eval_position({0.5, 1.0}), ring.eval_position({0.5, 1.0 + QEL_TWO_PI}));

  plane const wall({0, 0, 0}, {0, -1, 0.05});
  // A circle of radius 2 that touches both the wall at x = 10 and the top at z = 0. The plane
  // leans away from y = 0, so this edge only lies near the true intersection.
  ellipse const cut({8, 0, -2}, {0, 1, 0}, {0, 0, 2});
  for (bool const envelope : {true, false}) {
    use_handle<srf_srf_v_bl_spl_sur> const second =
        blend_on({"cut", given(ring), given(wall), true, given(cut), {0.2, 1.3}}, rising(0.2, 0.4), envelope);
    expect_exact(second.get());
    expect_well_behaved(spline(second), places_on(*second));
    // Those between others are interpolated, and those from a guess are solved for.
    v_bl_contacts const start = second->eval_springs(0.7, 1);
    for (int i = 1; i < 60; ++i) {
      // The small shift keeps these parameters away from round fractions of the range.
      double const v = second->v_range().interpolate(i / 60.0 + 1e-4);
      v_bl_contacts const solved = second->eval_springs(v, 1, &start), between = second->eval_section(v, 1);
      for (int const side : {0, 1}) {
        EXPECT_LT(distance(solved.contact[side].P, between.contact[side].P), 1e-10);
        EXPECT_LT((solved.contact[side].d[0] - between.contact[side].d[0]).len(), 1e-8);
      }
    }
    // Each that is solved for takes several of the first blend.
    long const before = solved_slices();
    // Solving for all 999 sections would take several thousand slices of the first blend, so
    // staying under 1000 shows that most are interpolated.
    for (int i = 1; i < 1000; ++i) second->eval_section(second->v_range().interpolate(i / 1000.0), 1);
    EXPECT_LT(solved_slices() - before, 1000);
  }
}

}  // namespace

}  // namespace qel
