// The shapes of a variable blend other than a ball's: chamfers, ellipses and held balls.
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "surface_checks.hpp"

namespace qel {

namespace {

using law_ptr = std::unique_ptr<var_radius>;
using section = var_cross_section;

// The arguments are taken by value and the owner comes back as the base type, so
// edge_between::blend needs one signature for all kinds of law.
template <class Kind, class... Args>
law_ptr law(Args... args) {
  return std::make_unique<Kind>(args...);
}

// One case for the tests: two faces, a curve in which they meet, and the stretch of that curve's
// parameter to blend. The faces are shared because several cases use the same plane.
struct edge_between {
  std::shared_ptr<surface const> left;
  std::shared_ptr<surface const> right;
  bool convex;
  std::shared_ptr<curve const> defining;
  QELinterval range;

  // The blend is calibrated over the range before it is approximated. A null other leaves one law
  // for both sides. The shape may be a temporary, as the default argument is, so its address must
  // not be used once the call has ended. ASSERT macros need a function that returns void, so
  // failures are noted with EXPECT and the blend is returned even then.
  use_handle<srf_srf_v_bl_spl_sur> blend(law_ptr one, law_ptr other = nullptr, section const& shape = section()) const {
    auto made = make_handle<srf_srf_v_bl_spl_sur>(*left, *right, convex, *defining, range, std::move(one),
                                                  std::move(other), &shape);
    made->calibrate_radius(range.start_pt(), range.end_pt());
    EXPECT_TRUE(made->make_approximating_surface(range));
    EXPECT_EQ(made->v_range(), range);
    return made;
  }
};

// The top of a wavy slab, and the ridge that it ends in.
edge_between wavy_edge() {
  // Three equal knots at each end clamp a cubic with four control points, so each curve runs from
  // its first point at 0 to its last at 1.
  std::vector<double> const knots = {0, 0, 0, 1, 1, 1};
  // These points all have x = 0, which puts the ridge in the plane x = 0 that becomes the right
  // face.
  std::vector<QELposition> const along = {{0, 0, 0}, {0, 3, 0.8}, {0, 7, -0.6}, {0, 10, 0.3}};
  std::vector<QELposition> const across = {{0, 0, 0}, {-3, 0, 0.6}, {-6, 0, 0.2}, {-9, 0, 1.0}};
  bs3_curve_ptr ridge = bs3_curve_from_ctrlpts(3, /*closed=*/false, /*periodic=*/false, along, {}, knots);
  bs3_curve_ptr const profile = bs3_curve_from_ctrlpts(3, /*closed=*/false, /*periodic=*/false, across, {}, knots);
  // Both curves start at the origin, so the sum contains each of them. That is what puts the ridge
  // on the top face as well as on the side plane.
  auto const top = std::make_shared<spline>(bs3_surface_sum_curves(profile.get(), ridge.get()));
  // The sense of the normal depends on the order of the surface's two parameters. It has to point
  // up, out of the slab, to suit an edge that is called convex.
  if (top->eval_normal({0.5, 0.5}).z() < 0.0) top->negate();
  // The ridge is given away only here, after the sum has read it. The range keeps inside the
  // curve's own 0 to 1.
  return {top,
          std::make_shared<plane>(QELposition(0, 0, 0), QELvector(1, 0, 0)),
          true,
          std::make_shared<intcurve>(std::move(ridge)),
          {0.2, 0.8}};
}

// A block's edge, the rim of a cylinder that leans, the foot of a boss, and a wavy edge.
std::vector<edge_between> edges() {
  auto const top = std::make_shared<plane>(QELposition(0, 0, 0), QELvector(0, 0, 1));
  // A sine of 0 and a cosine of 1 make the cone a cylinder, here an upright one of radius 10.
  auto const wall = std::make_shared<cone>(QELposition(0, 0, 0), QELvector(0, 0, 1), QELvector(10, 0, 0), 1, 0, 1);
  // The major axis must be square to the axis: 0.3 * 10 - 1 * 3 = 0.
  auto const leaning =
      std::make_shared<cone>(QELposition(0, 0, 0), QELvector(0.3, 0, 1), QELvector(10, 0, -3), 1, 0, 1);
  // The leaning cylinder has radius sqrt(109), the length of (10, 0, -3). The plane z = 0 cuts it
  // in an ellipse that keeps this radius along y and is stretched along x by the length of (0.3,
  // 0, 1), which is sqrt(1.09). That makes sqrt(109 * 1.09) = 10.9, which agrees with following
  // the axis from (10, 0, -3) up to (10.9, 0, 0).
  double const radius = std::sqrt(109.0), stretch = std::sqrt(1.09);
  auto const rim = std::make_shared<ellipse>(QELposition(0, 0, 0), QELvector(0, 0, 1), QELvector(10, 0, 0));
  auto const oval = std::make_shared<ellipse>(QELposition(0, 0, 0), QELvector(0, 0, 1),
                                              QELvector(radius * stretch, 0, 0), 1.0 / stretch);
  // Other tests pick from this list by place, the first as the plain block and the third as the
  // boss, so new cases belong at the end. The block's side leans by 0.2 so that its faces are not
  // at a right angle.
  return {{top,
           std::make_shared<plane>(QELposition(0, 0, 0), QELvector(1, 0, 0.2)),
           true,
           std::make_shared<straight>(QELposition(0, 0, 0), QELvector(0, 1, 0)),
           {0, 10}},
          {top, leaning, true, oval, {0.5, 2.5}},
          {wall, top, false, rim, {0.5, 2.5}},
          wavy_edge()};
}

// Runs the check on eleven slices, both ends of the range included, after testing that each
// contact lies on its support. A side without a surface, such as one that rests on a curve, is
// left to the caller's check. A slice that cannot be made ends this function but not the test that
// called it.
template <class Check>
void for_slices(var_blend_spl_sur const& blend, Check const& check) {
  for (int i = 0; i <= 10; ++i) {
    double const v = blend.v_range().interpolate(i / 10.0);
    SCOPED_TRACE(testing::Message() << "v " << v);
    v_bl_contacts const slice = blend.eval_springs(v, 1);
    ASSERT_TRUE(slice.made());
    for (blend_surface_side const side : both_blend_sides) {
      if (surface const* const on = blend.support(side).get_surface()) {
        EXPECT_LT(distance(on->find_foot(slice.contact[side].P).point, slice.contact[side].P), 1e-8);
      }
    }
    check(slice);
  }
}

// Tests the finished surface, with u = 0 on the left support and u = 1 on the right. The flag
// tangent is compared for equality, so a chamfer that came out tangent to its faces fails just as
// a rounding that did not.
void expect_sound(var_blend_spl_sur* blend, bool tangent) {
  spline const shape(blend);
  QELinterval const& v = blend->v_range();
  expect_well_behaved(shape, {{0.45, v.interpolate(0.113)}, {0.02, v.interpolate(0.47)}, {0.9, v.interpolate(0.93)}});
  for (int i = 0; i <= 8; ++i) {
    double const at = v.interpolate(i / 8.0);
    for (blend_surface_side const side : both_blend_sides) {
      surface const* const on = blend->support(side).get_surface();
      QELpar_pos const uv(side == blend_left ? 0.0 : 1.0, at);
      if (!on) continue;
      EXPECT_EQ(tangent, parallel(shape.eval_normal(uv), on->point_normal(shape.eval_position(uv)), 1e-6));
    }
    // The approximation is compared with the exact surface inside the section, and may differ by
    // no more than the tolerance it claims for itself.
    for (double const u : {0.2, 0.45, 0.8}) {
      EXPECT_LE(distance(shape.sur()->position({u, at}), shape.eval_position({u, at})), shape.fitol());
    }
  }
}

// Whether two blends of one edge have the same sections.
void expect_same_shape(var_blend_spl_sur* a, var_blend_spl_sur* b) {
  spline const first(a), second(b);
  for (double const u : {0.0, 0.3, 0.6, 1.0}) {
    QELposition const point = first.eval_position({u, a->v_range().interpolate(0.37)});
    EXPECT_LT(distance(second.find_foot(point).point, point), 1e-8);
  }
}

TEST(VariableSection, ChamfersByOffsetsAndByRanges) {
  for (edge_between const& edge : edges()) {
    SCOPED_TRACE(edge.right->type_name() + (edge.convex ? " convex" : " concave"));
    // The two laws give each side its own offset, from 1.0 to 1.5 on the left and from 1.2 to 0.8
    // on the right. Roundings of 0 leave the section flat.
    auto const offsets = edge.blend(law<var_rad_two_ends>(1.0, 1.5), law<var_rad_two_ends>(1.2, 0.8),
                                    section(shape_rounded_chamfer, 0.0, 0.0));
    for_slices(*offsets, [&](v_bl_contacts const& slice) {
      for (blend_surface_side const side : both_blend_sides) {
        // Each contact lies at its own side's offset from the common centre, so the two distances
        // differ.
        EXPECT_NEAR(distance(slice.contact[side].P, slice.centre()), offsets->radius(slice.v, side), 1e-9);
      }
      QELposition const middle = offsets->eval_across(slice, 0.5).P;
      EXPECT_EQ(middle, slice.left_pt() + 0.5 * (slice.right_pt() - slice.left_pt()));
    });
    expect_sound(offsets.get(), false);

    auto const ranges =
        edge.blend(law<var_rad_fixed_distance>(1.0), law<var_rad_fixed_distance>(1.5), section(shape_chamfer));
    for_slices(*ranges, [&](v_bl_contacts const& slice) {
      for (blend_surface_side const side : both_blend_sides) {
        // By ranges, the distances are measured from the point on the defining curve, not from a
        // centre. Each arm is also square to the curve there, and the tangent is normalised so
        // that the curve's speed does not scale the tolerance.
        QELvector const arm = slice.contact[side].P - slice.reference;
        EXPECT_NEAR(arm.len(), side == blend_left ? 1.0 : 1.5, 1e-9);
        EXPECT_NEAR(dot(arm, normalise(slice.along)), 0.0, 1e-9);
      }
    });
    expect_sound(ranges.get(), false);
  }
}

// Round a boss that stands square on its plate, the chamfer by ranges is the cone between two circles.
TEST(VariableSection, MakesTheStandardChamferWhereThereIsOne) {
  edge_between const foot = edges()[2];
  auto const ranges =
      foot.blend(law<var_rad_fixed_distance>(1.0), law<var_rad_fixed_distance>(1.5), section(shape_chamfer));
  for_slices(*ranges, [&](v_bl_contacts const& slice) {
    for (double const u : {0.0, 0.3, 1.0}) {
      QELposition const point = ranges->eval_across(slice, u).P;
      // The left contact is 1.0 up the wall, at radius 10 and z = 1, which gives 0 / 1.5 + 1 = 1.
      // The right one is 1.5 out on the plate, at radius 11.5 and z = 0, which gives 1.5 / 1.5 + 0
      // = 1. The points between satisfy the same equation: at u = 0.3 it is 0.45 / 1.5 + 0.7.
      EXPECT_NEAR((std::hypot(point.x(), point.y()) - 10.0) / 1.5 + point.z(), 1.0, 1e-9);
    }
  });
}

TEST(VariableSection, RoundsTheCornersOfAChamfer) {
  for (edge_between const& edge : edges()) {
    SCOPED_TRACE(edge.right->type_name() + (edge.convex ? " convex" : " concave"));
    auto const rounded = edge.blend(law<var_rad_two_ends>(1.0, 1.5), law<var_rad_two_ends>(1.2, 1.2),
                                    section(shape_rounded_chamfer, -0.3, 0.2));
    for_slices(*rounded, [&](v_bl_contacts const& slice) {
      // The left rounding is -0.3, so the centre of its arc is stepped back from the contact
      // against the direction in towards, and the arc has radius 0.3. The sample at u = 0.1 lies
      // on this arc.
      QELposition const left = slice.left_pt() - 0.3 * slice.towards[blend_left][0];
      EXPECT_NEAR(distance(rounded->eval_across(slice, 0.1).P, left), 0.3, 1e-9);
      // The left arc joins the flat at u = 1/3. Both first derivatives are compared just before
      // and just after it, so a jump in speed fails as well as a kink.
      section_point const before = rounded->eval_across(slice, 1.0 / 3.0 - 1e-9);
      section_point const after = rounded->eval_across(slice, 1.0 / 3.0 + 1e-9);
      EXPECT_LT((before.Su - after.Su).len(), 1e-6);
      EXPECT_LT((before.Sv - after.Sv).len(), 1e-6);
      EXPECT_TRUE(rounded->make_cross_curve(slice));
    });
    expect_sound(rounded.get(), true);

    // Roundings as large as the ball's own radius of 1.0 leave no flat between them, so the
    // section must be the ball's arc.
    auto const round = edge.blend(law<var_rad_two_ends>(1.0, 1.0));
    auto const whole = edge.blend(law<var_rad_two_ends>(1.0, 1.0), nullptr, section(shape_rounded_chamfer, 1.0, 1.0));
    expect_same_shape(round.get(), whole.get());
    // A rounding of 3.0 does not fit an offset of 1.0. This one is made directly because
    // edge.blend expects the approximation to succeed. The section is held by a unique_ptr only to
    // give it an address, and it is gone when the statement ends.
    auto const too_round = make_handle<srf_srf_v_bl_spl_sur>(
        *edge.left, *edge.right, edge.convex, *edge.defining, edge.range, law<var_rad_two_ends>(1.0, 1.0), nullptr,
        std::make_unique<section>(shape_rounded_chamfer, 3.0, 0.5).get());
    EXPECT_TRUE(too_round->blend_too_big(too_round->eval_springs(edge.range.mid_pt(), 1)));
    EXPECT_FALSE(too_round->make_approximating_surface(edge.range));
  }
}

TEST(VariableSection, TakesEllipsesWeightsAndTwoRadii) {
  for (edge_between const& edge : edges()) {
    SCOPED_TRACE(edge.right->type_name() + (edge.convex ? " convex" : " concave"));
    auto const round = edge.blend(law<var_rad_two_ends>(1.0, 1.5));
    round->set_envelope(false);
    // With equal half axes the ellipse is a circle of radius 1.0 to 1.5, and the turn from 0 to
    // 0.7 must not show.
    expect_same_shape(round.get(), edge.blend(law<var_rad_rot_ellipse>(1.0, 1.5, 1.0, 1.5, 0.0, 0.7, true)).get());
    // Weights of 1 on both sides must leave the round section as it is.
    expect_same_shape(round.get(),
                      edge.blend(law<var_rad_two_ends>(1.0, 1.5), nullptr, section(shape_thumbweights, 1, 1)).get());

    auto const oval = edge.blend(law<var_rad_rot_ellipse>(1.5, 1.8, 1.0, 1.2, 0.0, 0.5, true));
    // The empty check still runs the tests that for_slices makes itself: the slices exist and
    // their contacts lie on the supports.
    for_slices(*oval, [](v_bl_contacts const&) {});
    expect_sound(oval.get(), true);
    auto const uneven = edge.blend(law<var_rad_two_ends>(1.0, 1.5), law<var_rad_two_ends>(1.3, 1.2));
    expect_sound(uneven.get(), true);
    auto const weighted = edge.blend(law<var_rad_two_ends>(1.0, 1.5), nullptr, section(shape_thumbweights, 0.5, 1.3));
    expect_sound(weighted.get(), true);
  }
}

// Between planes at a right angle the half axes show directly.
TEST(VariableSection, TurnsAnEllipseFromItsReferenceFace) {
  plane const top({0, 0, 0}, {0, 0, 1}), side({0, 0, 0}, {1, 0, 0});
  for (bool const left : {true, false}) {
    // The last argument chooses the face from which the ellipse is turned. With the left one, the
    // half axis of 3 lies along the top and that of 1 goes down, so the centre is (-3, 5, -1) and
    // the contacts are (-3, 5, 0) and (0, 5, -1). With the right one the half axes change places.
    srf_srf_v_bl_spl_sur const blend(top, side, true, straight({}, {0, 1, 0}), {0, 10},
                                     law<var_rad_rot_ellipse>(3.0, 3.0, 1.0, 1.0, 0.0, 0.0, left));
    v_bl_contacts const slice = blend.eval_springs(5, 1);
    EXPECT_EQ(slice.left_pt(), QELposition(left ? -3 : -1, 5, 0));
    EXPECT_EQ(slice.right_pt(), QELposition(0, 5, left ? -1 : -3));
  }
}

TEST(VariableSection, KeepsAnEllipseToItsSideOfARing) {
  auto const boss = std::make_shared<cone>(QELposition(0, 0.11, 0), QELvector(0, 0, 1), QELvector(0.67, 0, 0), 1, 0, 1);
  auto const bar = std::make_shared<cone>(QELposition(0, 0, 0), QELvector(1, 0, 0), QELvector(0, 0, 1.04), 1, 0, 1);
  constexpr int count = 16;
  std::vector<intersection_sample> ring(count + 1);
  for (int i = 0; i < count; ++i) {
    // The point runs round the boss, and z is then solved on the upper side of the bar. Here y
    // stays between -0.56 and 0.78, short of the bar's radius of 1.04, so the root is real.
    double const angle = i * QEL_TWO_PI / count, y = 0.11 + 0.67 * std::sin(angle);
    ring[i].point = {0.67 * std::cos(angle), y, std::sqrt(1.04 * 1.04 - y * y)};
  }
  // The first sample is copied, not computed again at a full turn, so that the ring closes without
  // rounding error.
  ring.back() = ring.front();
  edge_between edge{boss, bar, false, make_intersection_curve(ring, *boss, *bar), {}};
  // The range can be read only after the intersection curve exists, so the edge is built with an
  // empty one first.
  edge.range = edge.defining->param_range();
  auto const blend = edge.blend(law<var_rad_rot_ellipse>(1.06, 1.06, 0.674, 0.674, 1.1, 1.1, true));
  for_slices(*blend, [&](v_bl_contacts const& slice) {
    for (int i = 0; i < 8; ++i) {
      // Contacts from eight places round the ring serve in turn as the start for the same slice.
      // Each must lead to the same centre, not to a solution across the ring.
      v_bl_contacts const from = blend->eval_springs(edge.range.interpolate(i / 8.0), 1);
      EXPECT_EQ(blend->eval_springs(slice.v, 1, &from).centre(), slice.centre());
    }
  });
}

TEST(VariableSection, HoldsTheBallToAWidthOrALine) {
  for (edge_between const& edge : edges()) {
    SCOPED_TRACE(edge.right->type_name() + (edge.convex ? " convex" : " concave"));
    for (bool const envelope : {true, false}) {
      auto const wide = edge.blend(law<var_rad_fixed_width>(1.5));
      SCOPED_TRACE(envelope);
      wide->set_envelope(envelope);
      for_slices(*wide, [&](v_bl_contacts const& slice) {
        // The law fixes the chord between the contacts, and the radius has to follow from the
        // angle between the faces.
        EXPECT_NEAR(distance(slice.left_pt(), slice.right_pt()), 1.5, 1e-9);
        EXPECT_NEAR(distance(slice.left_pt(), slice.centre()), slice.radius[blend_left], 1e-9);
      });
      expect_sound(wide.get(), true);
    }
  }
  // A line that runs away from a block's edge on its top, and leaves it when followed backwards.
  plane const top({0, 0, 0}, {0, 0, 1}), side({0, 0, 0}, {1, 0, 0});
  // The line is x = -1 - 0.1y, so it reaches the block's edge at y = -10. A ball touching both of
  // these square faces has a radius equal to its contact's distance from the edge: 1 at v = 0 and
  // 2 at v = 10.
  straight const held({-1, 0, 0}, {-0.1, 1, 0});
  edge_between const edge{std::make_shared<plane>(top),
                          std::make_shared<plane>(side),
                          true,
                          std::make_shared<straight>(QELposition(), QELvector(0, 1, 0)),
                          {0, 10}};
  auto const follow = edge.blend(law<var_rad_holdline>(&held));
  EXPECT_TRUE(follow->left_support().has_holdline());
  for_slices(*follow, [&](v_bl_contacts const& slice) {
    EXPECT_TRUE(held.test_point_tol(slice.left_pt()));
    EXPECT_NEAR(slice.radius[blend_left], 1 + 0.1 * slice.v, 1e-9);
    EXPECT_NEAR(slice.radius_slope(blend_left), 0.1, 1e-9);
  });
  expect_sound(follow.get(), true);
  EXPECT_NEAR(follow->end_radius(/*at_start=*/false), 2.0, 1e-9);
}

// Where a ball turns back, rounding gives its velocity any direction.
TEST(VariableSection, NeedsNoVelocityOfTheBall) {
  auto const rounded = edges().front().blend(law<var_rad_two_ends>(1.0, 1.0));
  rounded->set_envelope(false);
  v_bl_contacts slice = rounded->eval_springs(5.0, 1);
  QELposition const middle = rounded->eval_across(slice, 0.5).P;
  // The derivative of the spine is replaced by a tiny one that points across the edge. With the
  // envelope off, the section must not depend on it.
  slice.spine.d[0] = QELvector(1e-9, 0, 0);
  EXPECT_EQ(rounded->eval_across(slice, 0.5).P, middle);
}

// A step lower than the ball: it rests on the step's top edge and on the floor, or on two edges.
TEST(VariableSection, RestsOnEdges) {
  // The lip is only 0.5 above the floor and the radius is at least 1, so the ball cannot touch the
  // riser. With radius 1 its centre is at z = 1 and sqrt(1 - 0.25) = 0.87 out from the lip.
  plane const floor({0, 0, 0}, {0, 0, 1}), riser({0, 0, 0}, {1, 0, 0});
  straight const lip({0, 0, 0.5}, {0, 1, 0});
  ellipse const ring({0, 0, 0.5}, {0, 0, 1}, {10, 0, 0}), ring_edge({0, 0, 0}, {0, 0, 1}, {10, 0, 0});
  cone const boss({0, 0, 0}, {0, 0, 1}, {10, 0, 0}, 1, 0, 1);
  for (bool const round : {false, true}) {
    SCOPED_TRACE(round);
    // The casts are needed because the two types share only a base class, and the conditional
    // operator does not look for one.
    curve const& edge = round ? static_cast<curve const&>(ring_edge) : lip;
    curve const& rest = round ? static_cast<curve const&>(ring) : lip;
    surface const& wall = round ? static_cast<surface const&>(boss) : riser;
    for (bool const envelope : {true, false}) {
      auto const blend = make_handle<crv_srf_v_bl_spl_sur>(wall, &rest, floor, nullptr, false, edge,
                                                           QELinterval(0.5, 2.5), law<var_rad_two_ends>(1.0, 2.0));
      blend->set_envelope(envelope);
      ASSERT_TRUE(blend->make_approximating_surface(QELinterval(0.5, 2.5)));
      for_slices(*blend, [&](v_bl_contacts const& slice) {
        EXPECT_TRUE(rest.test_point_tol(slice.left_pt()));
        EXPECT_NEAR(distance(slice.left_pt(), slice.centre()), blend->radius(slice.v, blend_left), 1e-9);
        EXPECT_NEAR(slice.centre().z(), blend->radius(slice.v, blend_left), 1e-9);
        // The ball must lie on the open side of the step. Adding 10 to x in the straight case lets
        // both cases be compared with the wall's radius of 10.
        EXPECT_GT(round ? std::hypot(slice.centre().x(), slice.centre().y()) : slice.centre().x() + 10, 10);
      });
      expect_sound(blend.get(), true);
    }
  }
  // The far edge rises from 0.2 to 0.25 over the range. At the start the edges are about 2.02
  // apart, and a ball of radius 1.5 can rest on them with its centre near z = 1.45 or hang below
  // near -0.75. The test for a centre above 1 tells these apart.
  straight const far({2, 0, 0.2}, {0, 1, 0.01}), middle({1, 0, 0}, {0, 1, 0});
  auto const trough = make_handle<crv_crv_v_bl_spl_sur>(riser, &lip, floor, &far, false, middle, QELinterval(0, 5),
                                                        law<var_rad_two_ends>(1.5, 2.0));
  ASSERT_TRUE(trough->make_approximating_surface(QELinterval(0, 5)));
  for_slices(*trough, [&](v_bl_contacts const& slice) {
    EXPECT_TRUE(lip.test_point_tol(slice.left_pt()));
    EXPECT_TRUE(far.test_point_tol(slice.right_pt()));
    EXPECT_GT(slice.centre().z(), 1.0);
  });
  expect_sound(trough.get(), true);
}

TEST(VariableSection, IsHeldByATangentEdgeOrALoftCurve) {
  plane const top({0, 0, 0}, {0, 0, 1}), side({0, 0, 0}, {1, 0, 0});
  straight const edge({0, 0, 0}, {0, 1, 0}), tangent_edge({-1, 0, 0}, {-0.1, 1, 0}), loft({0, 0, 0}, {0.2, 1, 0});
  // A ball of radius 3 that touched both planes would meet the top 3 away from the edge. The
  // tangent edge is only 1 to 2 away, so contacts on it show that it does hold the blend.
  auto const free = make_handle<sfcv_free_bl_spl_sur>(top, &tangent_edge, side, nullptr, true, edge, QELinterval(0, 10),
                                                      law<var_rad_two_ends>(3.0, 3.0));
  ASSERT_TRUE(free->make_approximating_surface(QELinterval(0, 10)));
  for_slices(*free, [&](v_bl_contacts const& slice) { EXPECT_TRUE(tangent_edge.test_point_tol(slice.left_pt())); });
  expect_sound(free.get(), true);

  auto const lofted = make_handle<srf_srf_v_bl_spl_sur>(top, side, true, edge, QELinterval(0, 10),
                                                        law<var_rad_two_ends>(1.0, 2.0), nullptr, nullptr, &loft);
  lofted->calibrate_radius(0, 10);
  ASSERT_TRUE(lofted->make_approximating_surface(QELinterval(0, 10)));
  for_slices(*lofted, [&](v_bl_contacts const& slice) {
    // The sections lie in planes square to the loft curve, through its point nearest to the
    // reference. The curve runs about 11 degrees off the edge, so sections square to the edge
    // would fail. It is straight, so its direction may be taken at any parameter.
    QELposition const root = loft.eval_position(loft.foot_param(slice.reference));
    EXPECT_NEAR(dot(slice.centre() - root, loft.eval_direction(0)), 0.0, 1e-9);
  });
  expect_sound(lofted.get(), true);
}

}  // namespace

}  // namespace qel
