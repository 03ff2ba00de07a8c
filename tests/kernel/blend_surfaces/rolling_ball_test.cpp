/*
 * Checks blends swept by a ball of constant radius, and the pipes related to them, against
 * geometry that can be worked out by hand. Most tests get a spine, either by marching along the
 * intersection of the two offset supports or by writing it down, build the blend from it, and pass
 * that to expect_exact or expect_well_behaved. The others look at the hard places: supports that
 * touch, folds, contacts that come to a stop, and extension. A blend needs its approximating
 * surface before it is extended or compared with one.
 */
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/spring_int_cur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/ssi.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "surface_checks.hpp"

namespace qel {

namespace {

// With a sine of 0 and a cosine of 1 a cone is a cylinder, here of radius 10 about the x axis. The
// branch has radius 5 about the z axis.
cone const trunk({0, 0, 0}, {1, 0, 0}, {0, 10, 0}, 1, 0, 1);
cone const branch({0, 0, 0}, {0, 0, 1}, {5, 0, 0}, 1, 0, 1);

// The concave round between two surfaces, on the branch of the spine that passes near a point.
use_handle<rb_blend_spl_sur> round_between(surface const& left, surface const& right, double radius,
                                           QELposition const& near, QELbox const& box) {
  // The right support goes in first and the left one second, which is why pcur2 is handed over
  // with the left support below.
  BOUNDED_SURFACE const first(&right, right.param_range(box));
  BOUNDED_SURFACE const second(&left, left.param_range(box));
  // The centre of the ball is one radius away from both supports, so its path is the intersection
  // of the two surfaces offset by that radius.
  SSI marcher(&first, &second, box, -1.0, QELresabs, radius, radius);
  // The point given need only be near the path: its parameters on each surface are the first
  // guess, which nearpoint improves before marching sets off both ways.
  marcher.fval().overwrite_svecs(right.param(near), left.param(near));
  EXPECT_TRUE(marcher.nearpoint(marcher.fval()));
  marcher.explore_help_point(marcher.add_help_point(marcher.fval()), explore_both_ways);
  surf_surf_list const spine = marcher.make_curves();
  // An exception ends the calling test, where a failed expectation would go on to use a null list.
  if (!spine) throw std::runtime_error("no spine");
  auto const round = make_handle<rb_blend_spl_sur>(left, right, spine->pcur2->cur(), spine->pcur1->cur(), *spine->cur,
                                                   QELinterval(), radius, radius);
  EXPECT_TRUE(round->make_approximating_surface());
  return round;
}

// The centre of the ball is 11 from the x axis and 6 from the z axis, so x runs between -6 and 6
// round the loop. The default box holds all of it and the round closes, while a lowest x of 2 cuts
// it open.
use_handle<rb_blend_spl_sur> junction(double lowest_x = -20) {
  return round_between(trunk, branch, 1, {5, 0, 10}, {{lowest_x, -20, 0}, {20, 20, 20}});
}

std::vector<QELpar_pos> places_on(spl_sur const& shape) {
  // All three lie inside the ranges, since the checks at each place step to both sides of it.
  QELinterval const &u = shape.u_range(), &v = shape.v_range();
  return {{u.interpolate(0.5), v.interpolate(0.113)},
          {u.interpolate(0.02), v.interpolate(0.47)},
          {u.interpolate(0.9), v.interpolate(0.93)}};
}

void expect_exact(rb_blend_spl_sur& round) {
  spline const shape(&round);
  for (int i = 0; i <= 40; ++i) {
    // Both ends are included, and on a closed round they are the same section.
    double const v = round.v_range().interpolate(i / 40.0);
    QELposition const centre = round.spine().eval_position(v);
    for (double const u : {0.0, 0.3, 1.0}) {
      EXPECT_NEAR(distance(shape.eval_position({u, v}), centre), round.radius(), 0.01 * QELresabs);
      // The normal points to the centre of the ball, as the round is concave.
      EXPECT_EQ(centre, shape.eval_position({u, v}) + round.radius() * shape.eval_normal({u, v}));
      // The approximation may stray from the exact surface by no more than the tolerance it
      // claims.
      EXPECT_LE(distance(shape.sur()->position({u, v}), shape.eval_position({u, v})), shape.fitol());
    }
    for (blend_surface_side const side : both_blend_sides) {
      // A support may also be a curve or a point, and then there is no surface to test against.
      if (surface const* const support = round.support(side).get_surface()) {
        EXPECT_TRUE(support->test_point_tol(shape.v_param_line(side)->eval_position(v)));
      }
    }
  }
}

TEST(RollingBall, IsExactRoundACylinderJunction) {
  use_handle<rb_blend_spl_sur> const round = junction();
  EXPECT_EQ(round->v_closure(), PERIODIC);
  EXPECT_FALSE(round->faces_outwards());
  expect_exact(*round);
  expect_well_behaved(spline(round), places_on(*round));

  QELposition const before = spline(round).eval_position({0.5, 3.0});
  // The range now starts at 2, yet a parameter within it still means the same point, so surfaces
  // and curves that refer to the round stay valid.
  round->move_seam(2.0);
  EXPECT_EQ(round->spine().param_range().start_pt(), 2.0);
  EXPECT_EQ(spline(round).eval_position({0.5, 3.0}), before);
  expect_exact(*round);
}

TEST(RollingBall, ExtendsWithoutReparametrising) {
  // The box cuts the loop at x = 2, as only an open round has ends to extend.
  use_handle<rb_blend_spl_sur> const round = junction(2);
  ASSERT_EQ(round->v_closure(), OPEN);
  spline const original(round);
  QELpar_box const held = original.param_range();
  QELpar_box const wanted(QELinterval(-0.3, 1.3), enlarge_interval(held.v_range(), 2.0));
  // Of the two sides asked for in u, only the upper one is allowed, so -0.3 is refused and 1.3 is
  // granted.
  round->set_may_extend(/*low_u=*/false, /*high_u=*/true);

  spline longer = original;
  EXPECT_EQ(extend_surface(longer, wanted), QELpar_box(QELinterval(0, 1.3), wanted.v_range()));
  // The copy was extended, and the surface it was copied from must not grow with it.
  EXPECT_EQ(original.param_range(), held);
  EXPECT_EQ(longer.eval_position(held.mid()), original.eval_position(held.mid()));
  expect_exact(*longer.definition_as<rb_blend_spl_sur>());

  // The spring is taken from the surface that was not extended, and must reach the longer range by
  // itself. Saved and restored, it still has to agree with the extended surface in the part that
  // was added.
  std::unique_ptr<curve> const spring = original.v_param_line(1.0);
  EXPECT_EQ(extend_curve(*spring, wanted.v_range()), wanted.v_range());
  text_writer writer;
  save_curve(spring.get());
  text_reader const reader(writer.text);
  std::unique_ptr<curve> const restored = restore_curve();
  ASSERT_TRUE(int_cur_of<spring_int_cur>(*restored));
  EXPECT_EQ(restored->eval_position(wanted.low().v), longer.eval_position({1.0, wanted.low().v}));
}

TEST(RollingBall, CarriesASecondRound) {
  // The first round is used as it comes back from being saved, so the second one rests on a
  // restored support.
  std::unique_ptr<surface> const first = saved_and_restored(spline(junction()));
  plane const wall({0, 0, 0}, {0, 1, 0.1});
  use_handle<rb_blend_spl_sur> const second =
      round_between(*first, wall, 0.3, {5.3, -1, 10.3}, {{0, -5, 5}, {9, 5, 15}});
  expect_exact(*second);
  expect_well_behaved(spline(second), places_on(*second));

  QELinterval const wanted = enlarge_interval(second->v_range(), 0.1);
  extend_spl_sur(*second, {second->u_range(), wanted});
  EXPECT_EQ(second->v_range(), wanted);
  expect_exact(*second);
}

TEST(RollingBall, RestsOnCurvesAndPoints) {
  // A unit ball rolls on a floor round a ring, and round a point, each 0.4 above it.
  blend_support const floor(plane({}, {0, 0, 1}));
  for (double const ring : {3.0, 0.0}) {
    blend_support const rail = ring > 0.0 ? blend_support(ellipse({0, 0, 0.4}, {0, 0, 1}, {ring, 0, 0}))
                                          : blend_support(QELposition(0, 0, 0.4));
    // The centre is 1 above the floor and so 0.6 above the rail, which leaves a distance of 0.8
    // sideways, as 0.36 + 0.64 = 1.
    ellipse const spine({0, 0, 1}, {0, 0, -1}, {ring + 0.8, 0, 0});
    auto const round = make_handle<rb_blend_spl_sur>(floor, rail, spine, QELinterval(), 1.0, 1.0);
    ASSERT_TRUE(round->make_approximating_surface());
    EXPECT_EQ(round->v_closure(), PERIODIC);
    expect_well_behaved(spline(round), places_on(*round));
    // Round a point, the whole edge at u = 1 is that point, and there is no curve to return.
    EXPECT_EQ(spline(round).v_param_line(1.0) == nullptr, ring == 0.0);
  }
}

TEST(RollingBall, IsNotMisledByAnotherPartOfItsCurve) {
  // The near side of the flat ring passes through the ball, which rests on the far one.
  blend_support const floor(plane({}, {0, 0, 1})), ring(ellipse({0, 0, 0.4}, {0, 0, 1}, {3, 0, 0}, 0.1));
  // The ring reaches y = 0.3 and -0.3. From the centre at y = -0.5 and 0.6 higher, the far side is
  // exactly 1 away, as 0.64 + 0.36 = 1, but the near one only about 0.63.
  rb_blend_spl_sur const round(floor, ring, straight({0, -0.5, 1}, {1, 0, 0}), {-0.1, 0.1}, 1.0, 1.0);
  EXPECT_EQ(round.eval_section(0.0).contact[blend_right].P, QELposition(0, 0.3, 0.4));
}

TEST(RollingBall, PinchesWhereItsSupportsTouch) {
  // Equal cylinders with crossing axes touch at the ends of the half ellipse.
  cone const equal({0, 0, 0}, {0, 0, 1}, {10, 0, 0}, 1, 0, 1);
  // The minor radius is 11 too, so the spine ends at y = 11 and -11, where both cylinders touch
  // the ball in one point at y = 10 or -10.
  ellipse const spine({0, 0, 0}, {1, 0, -1}, {11, 0, 11}, std::sqrt(0.5));
  spline const shape(new rb_blend_spl_sur(trunk, equal, nullptr, nullptr, spine, {-QEL_HALF_PI, QEL_HALF_PI}, 1, 1));
  EXPECT_TRUE(shape.singular_v(QEL_HALF_PI));
  // The section shrinks to nothing here, so the derivatives must tend to a limit. Those at the end
  // and just short of it are held against ones taken a little farther back, and the second
  // derivative must not blow up.
  for (double const short_of : {0.0, 1e-9, 1e-6, 1e-3}) {
    surface_derivs const at = shape.eval_derivs({0.3, QEL_HALF_PI - short_of}, 2);
    EXPECT_TRUE(same_vector(at.Sv(), shape.eval_derivs({0.3, QEL_HALF_PI - 1e-4}, 1).Sv(), 0.05));
    EXPECT_LT(at.Svv().len(), 30.0);
    EXPECT_TRUE(shape.test_point_tol(at.P));
  }
}

TEST(RollingBall, IsTheSameSurfaceOnTheNextPieceOfAnEdge) {
  // Each has a spine of its own, and they overlap by a sliver.
  spline first(junction()), second(round_between(trunk, branch, 1, {-5, 0, 10}, {{-21, -20, 0}, {21, 20, 20}}));
  QELposition const joint = first.eval_position({0.5, 2.0});
  // The second spine has its own parameter and perhaps the opposite direction, so the joint is
  // looked up on it, and the sign tells which way leads on from the first piece.
  double const there = second.param(joint).v,
               onwards = dot(first.eval_derivs({0.5, 2.0}, 1).Sv(), second.eval_derivs({0.5, there}, 1).Sv()) > 0.0
                             ? 1.0
                             : -1.0;
  // The first piece ends 0.001 past the joint, and the second begins at the joint: that is the
  // sliver in common.
  first.limit_v({1.0, 2.001});
  second.limit_v(QELinterval(there) | (there + onwards));
  surf_surf_list const records = int_surf_surf(first, second, enlarge_box(QELbox(joint), 1.0));
  ASSERT_TRUE(records);
  EXPECT_EQ(records->int_type, int_coincident);
  // The two boundaries that cross the sliver must not be reported as further intersections.
  EXPECT_FALSE(records->next);
}

TEST(RollingBall, StopsShortOfAFold) {
  // Round a leaning rod on a floor, the ball turns too sharply where it is wedged underneath.
  straight const rod({}, {std::sqrt(3.0), 0, 1});
  // At a height of 1, a cylinder of radius 1 round a rod that rises at 30 degrees is cut in an
  // ellipse with radii 2 and 1. Its centre lies where the rod itself is at that height.
  ellipse const spine({std::sqrt(3.0), 0, 1}, {0, 0, 1}, {2, 0, 0}, 0.5);
  rb_blend_spl_sur round(blend_support(plane({}, {0, 0, 1})), blend_support(rod), spine, QELinterval(), 1.0, 1.0);
  // The second argument is where to begin. At pi the ball is clear of the wedge, and the range
  // grows evenly from there until the fold stops it. At 0 the ball is in the wedge, so nothing can
  // be made and the range is left empty.
  ASSERT_TRUE(round.make_approximating_surface(NULL_REF, QEL_PI));
  EXPECT_EQ(round.v_closure(), OPEN);
  EXPECT_NEAR(round.v_range().mid_pt(), QEL_PI, 1e-3);
  EXPECT_FALSE(round.make_approximating_surface(NULL_REF, 0.0));
  EXPECT_TRUE(round.v_range().empty());
}

TEST(RollingBall, ExtendsNoFartherThanItsContactsGo) {
  // As the ball passes over the lower of two rods, its contact with that comes to a stop and would run back.
  straight const lower({}, {1, 0, 0}), upper({0, 0, 0.02}, {0, 1, 0});
  cone const round_lower({}, {1, 0, 0}, {0, 1, 0}, 1, 0, 1), round_upper({0, 0, 0.02}, {0, 1, 0}, {1, 0, 0}, 1, 0, 1);
  // The place where the ball is 1 from both rods, for a given y: first the height from the lower
  // rod, then x from the upper one.
  auto const centre_at = [](double y) {
    double const z = std::sqrt(1.0 - y * y);
    return QELposition(std::sqrt(1.0 - (z - 0.02) * (z - 0.02)), y, z);
  };
  surf_surf_list const spines = int_surf_surf(round_lower, round_upper, {{0, -2, 0.1}, {2, 2, 2}});
  ASSERT_TRUE(spines);
  curve const& spine = *spines->cur;
  // The ball is directly above the lower rod at y = 0, halfway between these two.
  double const from = spine.param(centre_at(-0.5)), beyond = spine.param(centre_at(0.5));
  ASSERT_EQ(spine.eval_position(beyond), centre_at(0.5));
  auto const round =
      make_handle<rb_blend_spl_sur>(blend_support(lower), blend_support(upper), spine, QELinterval(), 1.0, 1.0);
  ASSERT_TRUE(round->make_approximating_surface(QELinterval(from - 0.1, from + 0.1), from));
  // The spine may run either way, so the span is made from both values, and the end to look at is
  // chosen below.
  extend_spl_sur(*round, {round->u_range(), QELinterval(from) | beyond});
  double const end = beyond > from ? round->v_range().end_pt() : round->v_range().start_pt();
  // The contact on the lower rod depends on y only through its square, so it turns back at y = 0,
  // and the extension must stop there.
  EXPECT_TRUE(same_point(spine.eval_position(end), centre_at(0.0), 1e-4));
}

TEST(Pipe, FollowsItsSpine) {
  use_handle<rb_blend_spl_sur> const round = junction();
  spline const exact(round);
  std::unique_ptr<curve> const springs[] = {exact.v_param_line(0.0), exact.v_param_line(1.0)};
  bs2_curve_ptr images[2];
  // The pipe fills in the two images, which trace the springs in its own parameters.
  spline const strip(new pipe_spl_sur(-1.0, round->spine(), *springs[0], *springs[1], images[0], images[1]));
  for (int const side : {0, 1}) {
    QELpar_pos const uv = images[side]->position(7.0);
    EXPECT_TRUE(same_point(strip.eval_position(uv), springs[side]->eval_position(7.0), 2 * QELresfit));
    EXPECT_TRUE(parallel(strip.eval_normal(uv), exact.eval_normal({1.0 * side, 7.0}), 2 * QELresfit));
  }

  off_cur_spine_param along;
  ellipse const oval({0, 0, 0}, {1, 1, 1}, {5, -5, 0}, 0.7);
  std::unique_ptr<surface> const tube = offset_curve_into_surface(&oval, 1.0, along);
  EXPECT_EQ(along, off_cur_spine_v);
  // The normal of the tube points away from the spine, and v is the parameter of the spine itself.
  EXPECT_EQ(tube->eval_position({0.3, 1.0}), oval.eval_position(1.0) + tube->eval_normal({0.3, 1.0}));
  expect_well_behaved(*tube, places_on(*spl_sur_of<pipe_spl_sur>(*tube)));
}

// Inside a bend tighter than itself, a tube folds over, and its points lie nearer to other points of the spine.
TEST(Pipe, FindsTheFootBesideTheGuessWhereItFoldsOver) {
  // At its sharpest the oval has a radius of curvature of 2.5 * 2.5 / 5 = 1.25, well under the
  // tube's radius of 3.
  ellipse const oval({}, {0.0, 0.0, 1.0}, {5.0, 0.0, 0.0}, 0.5);
  off_cur_spine_param along;
  std::unique_ptr<surface> const tube = offset_curve_into_surface(&oval, 3.0, along);
  for (double const u : {0.1, 0.47, 0.5, 0.62}) {
    for (double const v : {0.3, 1.5, 3.0, 3.2}) {
      // Several feet are possible for a folded point, so only the guess can tell which one is
      // wanted.
      QELpar_pos const uv(u, v), foot = tube->param(tube->eval_position(uv), uv);
      EXPECT_LT(std::hypot(foot.u - u, foot.v - v), 1e-9) << u << ' ' << v;
    }
  }
}

}  // namespace

}  // namespace qel
