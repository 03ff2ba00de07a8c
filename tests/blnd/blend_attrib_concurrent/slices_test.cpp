/*
 * Rolls a ball of fixed radius along edges of small solids and compares the resulting blend slices
 * with closed-form geometry. A fixture builds the body, gives the march its two supports and puts
 * rough contact points into a first slice, which must converge before anything else is asked of
 * it. Tests that march then evaluate its derivatives and hang further slices on its next pointer;
 * curve fitting, surfaces and ring closing read that list from first to last. Some tests fill a
 * march by hand or need none, where the geometry calls for it.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_attrib_concurrent/coedge_intercept.hpp"
#include "blnd/blend_attrib_concurrent/marched_curves.hpp"
#include "blnd/blend_attrib_concurrent/slice_drawing.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/support/shapes.hpp"
#include "tests/support/watching_debugger.hpp"

namespace qel {

namespace {

// One point does two jobs: it picks the face or edge, and near() hands it on as the starting guess
// for the contact. It may be rough: the block edge gives (9, 5, 10), while a ball of 2 touches the
// top at x = 8.
struct support_choice {
  scenarios::entity_choice entity;
  QELposition near() const { return scenarios::position_at(entity.coordinates, 0); }
};

support_choice face_at(double x, double y, double z) { return {{scenarios::entity_choice::face, {x, y, z}}}; }
support_choice edge_at(double x, double y, double z) { return {{scenarios::entity_choice::edge, {x, y, z}}}; }

struct resting_case {
  char const* name;
  char const* shape;
  double radius;
  blend_convexity convexity;
  support_choice left, right;
  // Zero stands both for an open spine and for a closed one of unknown length, such as the slanted
  // rim, so it does not prove that a spine is open.
  double ring = 0.0;  // The length of a closed spine, where that is known.
};

// A march whose first slice rests on the two entities.
class ready_march {
 public:
  // The order matters: rest_on() writes into march.first_slice and asks the march for its offset
  // sign, so slice, definition and convexity are set before it runs. The left support heads the
  // chain and the right one follows, which gives them the indices 0 and 1 in march.support().
  explicit ready_march(resting_case const& given)
      : body_(shape_from(given.shape)), definition_(std::make_unique<var_rad_const>(given.radius)) {
    march.definition = &definition_;
    march.convexity = given.convexity;
    march.first_slice = new blend_slice(&march);
    march.first_slice->data_set = true;
    std::unique_ptr<support_entity> right = rest_on(1, given.right);
    march.supports = rest_on(0, given.left);
    march.supports->set_next(std::move(right));
  }

  // Edges are first taken to run along their curve. If the slice does not converge that way, the
  // edge supports are turned round and it is tried once more; faces have nothing to turn. Returns
  // null when both tries fail, so callers assert the result.
  blend_slice* start() {
    if (march.first_slice->iterate_slice()) return march.first_slice;
    for (support_entity* const support : {march.support(0), march.support(1)}) {
      if (auto* const edge = dynamic_cast<support_edge*>(support)) edge->direction = edge_runs_against;
    }
    return march.first_slice->iterate_slice() ? march.first_slice : nullptr;
  }

  ENTITY* find(support_choice const& choice) const { return scenarios::chosen_entity(body_.get(), choice.entity); }

  concurrent_march march;

 private:
  // Fills one side of the march and of its first slice together. A face gets a bounded surface and
  // a surface contact in svec, an edge a bounded curve and a curve contact in cvec; support_type
  // tells which of the two is in use.
  std::unique_ptr<support_entity> rest_on(int side, support_choice const& choice) {
    ENTITY* const entity = find(choice);
    blend_slice& slice = *march.first_slice;
    if (choice.entity.kind == scenarios::entity_choice::face) {
      auto support = std::make_unique<support_face>(nullptr, static_cast<FACE*>(entity));
      surface const* const shape = support->sf();
      march.support_surface[side] = BSF_make_bounded_surface(shape, shape->param_range(support->get_box()));
      slice.support_type[side] = support_is_face;
      slice.rev_offset[side] = march.offset_sign() < 0;
      slice.svec[side].emplace(march.support_surface[side].get(), shape->param(choice.near()));
      return support;
    }
    auto* const edge = static_cast<EDGE*>(entity);
    auto support = std::make_unique<support_edge>(nullptr, edge);
    support->direction = edge_runs_along;
    march.support_curve[side] = std::make_unique<BOUNDED_CURVE>(support->crv(), edge->param_range());
    slice.support_type[side] = support_is_edge;
    slice.cvec[side].emplace(march.support_curve[side].get(), support->crv()->param(choice.near()));
    return support;
  }

  owned_body body_;
  blend_definition definition_;
};

// The centre is 5 above the floor and so 2 above the edge of the step, which leaves sqrt(25 - 4),
// about 4.58, sideways.
double const ball_on_step = std::sqrt(21.0);  // How far out a ball of 5 rests on a step of 3.

// Tests pick entries by index (0, 1 and 4) and the slanted rim by its name, so reordering or
// renaming entries changes what they test.
resting_case const cases[] = {
    {"block edge", "block 0 0 0 10 10 10", 2.0, blend_is_convex, face_at(9, 5, 10), face_at(10, 5, 9)},
    {"cylinder rim", "cylinder 0 0 0 0 0 10 5", 1.0, blend_is_convex, face_at(4, 0, 10), face_at(5, 0, 9),
     8.0 * std::numbers::pi},
    {"slanted rim", "cylinder 0 0 -20 0 0 20 10; block -30 -30 0 30 30 40; rotate 0 1 0 20; subtract", 2.0,
     blend_is_convex, face_at(0, 8, 0), face_at(0, 10, -2)},
    {"pipe tee", "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 20 5; unite", 1.0, blend_is_concave, face_at(0, 6, 8),
     face_at(0, 5, 10)},
    {"step", "block 0 0 0 30 20 2; block 0 0 0 10 20 5; unite", 5.0, blend_is_concave, face_at(14, 10, 2),
     edge_at(10, 10, 5)},
    {"boss", "block 0 0 0 60 60 2; cylinder 30 30 0 30 30 5 10; unite", 5.0, blend_is_concave, edge_at(40, 30, 5),
     face_at(44, 30, 2), 2.0 * std::numbers::pi*(10.0 + ball_on_step)},
    {"slanted boss",
     "cylinder 0 0 -20 0 0 5 10; block -30 -30 1 30 30 40; rotate 0 1 0 10; subtract;"
     "block -40 -40 -22 40 40 -2; unite",
     5.0, blend_is_concave, edge_at(0, 10, 1), face_at(0, 14, -2)},
};

// Both contacts must lie one radius from the centre and in the plane through it across the spine;
// together these make the slice a true cross-section of the ball's sweep.
void expect_on_supports(blend_slice const& slice, double radius) {
  for (int const side : {0, 1}) {
    EXPECT_NEAR(distance(slice.spine_pos, slice.get_spring_pos(side)), radius, 1e-10);
    EXPECT_NEAR((slice.spine_pos - slice.get_spring_pos(side)) % slice.get_spine_dir(), 0.0, 1e-10);
  }
}

// The derivatives of a slice, against those of the curves through its neighbours.
void expect_derivatives(blend_slice& slice) {
  // Steps of h either way give central differences. The first derivative is divided by the real
  // change in v, the second by h squared, which takes the two steps as equal; hence its looser
  // bound of 1e-3. A failed assertion here leaves this helper, not the test that called it.
  constexpr double h = 1e-3;
  std::unique_ptr<blend_slice> const before = slice.make_next_slice(-h, nullptr, true);
  std::unique_ptr<blend_slice> const after = slice.make_next_slice(h, nullptr, true);
  ASSERT_TRUE(before && after);
  auto const compare = [&](QELposition const& p0, QELposition const& p1, QELposition const& p2, QELvector const& first,
                           QELvector const& second) {
    EXPECT_LT(((p2 - p0) / (after->v - before->v) - first).len(), 1e-5);
    EXPECT_LT((((p2 - p1) - (p1 - p0)) / (h * h) - second).len(), 1e-3);
  };
  compare(before->spine_pos, slice.spine_pos, after->spine_pos, slice.get_spine_dir(), slice.get_spine_Pvv());
  for (int const side : {0, 1}) {
    compare(before->get_spring_pos(side), slice.get_spring_pos(side), after->get_spring_pos(side),
            slice.get_spring_dir(side), slice.get_spring_Pvv(side));
  }
}

TEST(ConcurrentSlices, MarchAlongTheirSupports) {
  for (resting_case const& given : cases) {
    SCOPED_TRACE(given.name);
    ready_march ready(given);
    blend_slice* slice = ready.start();
    ASSERT_TRUE(slice);
    ASSERT_TRUE(slice->eval_derivs(2));
    for (int steps = 0; steps < 8; ++steps) {
      expect_on_supports(*slice, given.radius);
      expect_derivatives(*slice);
      double const step = std::min(0.5, slice->curvature_step_size(0.01));
      // The new slice is released into the list that hangs on the first one, so the march can be
      // walked again from its start.
      slice->next = slice->make_next_slice(step, nullptr, true).release();
      ASSERT_TRUE(slice->next);
      EXPECT_GT((slice->next->spine_pos - slice->spine_pos) % slice->get_spine_dir(), 0.0);
      // The step is a request: v may come out slightly different, so later code reads v from the
      // slice and does not add up steps.
      EXPECT_NEAR(slice->next->v - slice->v, step, 0.01 * step);
      slice = slice->next;
    }
    if (given.ring == 0.0) continue;
    while (slice->v < given.ring - 1.0) slice = slice->next = slice->make_next_slice(0.5, nullptr, true).release();
    // The loop stops with at most 1.0 to go, and this step asks for the rest. What is still
    // missing is measured along the spine and added to v, so the check is on the length of the
    // ring and not on hitting its start exactly. For the cylinder rim that is 8 pi, about 25.13.
    slice = slice->next = slice->make_next_slice(given.ring - slice->v, nullptr, true).release();
    double const missing = (ready.march.first_slice->spine_pos - slice->spine_pos) % slice->get_spine_dir();
    EXPECT_NEAR(slice->v + missing, given.ring, 1e-6);
  }
}

// As far as the curvature of the blend lets one go without losing the spine.
blend_slice* march_on(blend_slice* slice, double to) {
  // The 1e-9 keeps rounding from adding a minute last step. If a slice cannot be made, null ends
  // the loop and is returned, with the list cut off after the last good slice. A slice already at
  // the target comes back unchanged.
  while (slice && slice->v < to - 1e-9) {
    double const step = std::min({to - slice->v, 0.5, slice->curvature_step_size(0.01)});
    slice = slice->next = slice->make_next_slice(step, nullptr, true).release();
  }
  return slice;
}

TEST(ConcurrentSlices, GiveTheSurfaceThatTheBallSweeps) {
  for (resting_case const& given : cases) {
    SCOPED_TRACE(given.name);
    ready_march ready(given);
    blend_slice* const first = ready.start();
    ASSERT_TRUE(first && first->eval_derivs(2));
    blend_slice* const last = march_on(first, 4.0);
    ASSERT_TRUE(last);
    std::optional<marched_curves> curves = fit_marched_curves(first, last);
    ASSERT_TRUE(curves);
    // The fitted curves share the parameter v with the slices, which is why they can be evaluated
    // at slice->v below.
    EXPECT_EQ(curves->spine->range(), QELinterval(first->v, last->v));
    marched_surface const round = make_marched_round(ready.march, std::move(*curves));
    // The surface normal is to point out of the body. On a convex edge the ball lies inside the
    // material, so the normal points away from the centre; on a concave one it points towards it.
    double const outwards = given.convexity == blend_is_convex ? -1.0 : 1.0;
    for (blend_slice const* slice = first; slice; slice = slice->next) {
      EXPECT_LT(distance(round.spine->eval_position(slice->v), slice->spine_pos), 1e-7);
      for (int const side : {0, 1}) {
        EXPECT_LT(
            distance(ready.march.support(side)->point_curve->eval_position(slice->v), slice->get_spring_pos(side)),
            1e-7);
      }
      // The vector being normalised is the sum of those from the two contacts to the centre. Going
      // back along it by one radius lands on the ball midway between the contacts, well inside the
      // blend, so the foot is sought from a point that should already lie on the surface.
      surface_foot const foot =
          round.shape->find_foot(slice->spine_pos - given.radius * normalise(2.0 * slice->spine_pos.from_origin() -
                                                                             slice->get_spring_pos(0).from_origin() -
                                                                             slice->get_spring_pos(1).from_origin()));
      EXPECT_NEAR(distance(foot.point, slice->spine_pos), given.radius, 1e-7);
      EXPECT_NEAR(foot.normal % (slice->spine_pos - foot.point), outwards * given.radius, 1e-6);
    }
  }
}

// The centre is found again on the tube round a support edge.
TEST(ConcurrentSlices, PlaceTheirCentresOnTheTubeRoundAnEdge) {
  // Cases that rest on two faces pass through without a check; the step and the two bosses are the
  // ones that count here.
  for (resting_case const& given : cases) {
    SCOPED_TRACE(given.name);
    ready_march ready(given);
    blend_slice* const first = ready.start();
    ASSERT_TRUE(first && first->eval_derivs(2));
    ASSERT_TRUE(march_on(first, 4.0));
    for (int const side : {0, 1}) {
      auto const* const on = dynamic_cast<support_edge const*>(ready.march.support(side));
      if (!on) continue;
      // Filled in when the tube is made and then needed by collect_params(), so the same object
      // must serve both calls.
      off_cur_spine_param along;
      std::unique_ptr<surface> const tube = offset_curve_into_surface(on->crv(), given.radius, along);
      for (blend_slice const* slice = first; slice; slice = slice->next) {
        EXPECT_LT(distance(tube->eval_position(slice->collect_params(side, *tube, along)), slice->spine_pos), 1e-7);
      }
    }
  }
}

// A ball of 5 on a floor at 2, against a step.
TEST(ConcurrentSlices, KnowHowTheBallRestsOnAnEdge) {
  // The centre is at height 7. With the top at 5 the edge is below it and the ball rests on the
  // edge alone. At 7 the edge is level with it, and the ball just touches the wall x = 10 there.
  // At 8 the edge is above it, sqrt(24) or about 4.9 sideways, so a ball of 5 would reach through
  // the wall.
  struct {
    double top;
    cb_edge_support_relation expected;
  } const steps[] = {{5, esr_on_edge}, {7, esr_tangent_face}, {8, esr_past_face}};
  for (auto const& [top, expected] : steps) {
    std::string const shape = "block 0 0 0 30 20 2; block 0 0 0 10 20 " + std::to_string(top) + "; unite";
    ready_march ready({"", shape.c_str(), 5.0, blend_is_concave, face_at(14, 10, 2), edge_at(10, 10, top)});
    blend_slice* const slice = ready.start();
    ASSERT_TRUE(slice);
    EXPECT_EQ(slice->get_edge_support_relation(1), expected) << top;
    // Cleared for each height, so that a face found in it comes from this call. A false result
    // goes with a face to carry on with, here the wall the ball has become tangent to.
    ENTITY* next = nullptr;
    EXPECT_EQ(slice->continue_past_boundary(1, nullptr, next), expected != esr_tangent_face);
    EXPECT_EQ(is_FACE(next), expected == esr_tangent_face);
  }
}

TEST(ConcurrentSlices, GoOnOverSmoothEdges) {
  for (double const radius : {2.0, 9.0}) {
    // The wall y = 0 runs to x = 20 and turns there, without a corner, into an arc of radius 10
    // about (20, 10). Both radii are below 10, so the ball also fits inside the arc.
    ready_march ready({"", "prism 0 20 0 0 20 0 via 27.071067811865 2.928932188135 30 10 30 30 0 30", radius,
                       blend_is_convex, face_at(10, 1, 20), face_at(10, 0, 19)});
    ASSERT_TRUE(ready.start());
    // Where the contact on the wall reaches the smooth edge. The centre is then (20, radius, 20 -
    // radius), and the contact on the top lies straight above it.
    QELposition const crossing(20, 0, 20 - radius);
    QELpar_pos const uv[] = {ready.march.support_surface[0]->sf().param({20, radius, 20}),
                             ready.march.support_surface[1]->sf().param(crossing)};
    std::unique_ptr<blend_slice> const slice =
        blend_slice::make_slice_at_pos(1, crossing, uv, nullptr, &ready.march, 10.0);
    ASSERT_TRUE(slice);
    expect_on_supports(*slice, radius);
    // Set by hand, as no containment check has been run on this slice.
    slice->containment[1] = point_boundary_face;
    auto* const smooth = static_cast<EDGE*>(ready.find(edge_at(20, 0, 10)));
    ENTITY* next = nullptr;
    EXPECT_FALSE(slice->continue_past_boundary(1, smooth, next));
    EXPECT_EQ(next, ready.find(face_at(27.07, 2.93, 10)));
    // The wall meets the bottom at a right angle here, so there is no smooth neighbour to go on
    // to, unlike at the smooth edge above.
    auto* const sharp = static_cast<EDGE*>(ready.find(edge_at(10, 0, 0)));
    EXPECT_TRUE(slice->continue_past_boundary(1, sharp, next));
  }
}

TEST(ConcurrentSlices, EndWhereTheirCapsCrossOver) {
  ready_march ready(cases[0]);
  blend_slice* const slice = ready.start();
  ASSERT_TRUE(slice);
  QELvector const to_left = normalise(slice->get_spring_pos(0) - slice->spine_pos);
  QELvector const to_right = normalise(slice->get_spring_pos(1) - slice->spine_pos);
  // A plane through the spine that cuts the section so far round from the left.
  auto const cut_at = [&](double angle) {
    // The normal is at right angles to cos(angle) * to_left + sin(angle) * to_right, so the plane
    // holds that direction and cuts the arc at this angle. This needs to_left and to_right to be
    // perpendicular, as they are on a block edge, where the arc runs from 0 to about 1.57.
    return plane(slice->spine_pos, normalise(std::cos(angle) * to_right - std::sin(angle) * to_left));
  };
  // The last plane lies 9 from the centre, beyond a ball of 2, so it misses the section
  // altogether.
  plane const early = cut_at(0.3), late = cut_at(1.2), past(slice->spine_pos + 9.0 * to_left, normalise(to_left));
  // Caps at 0.3 and 1.2 leave the arc between them; swapped, they leave nothing. A cap that misses
  // ends the slice when it is alone or when both miss, but not when the other one cuts. Without
  // caps nothing ends.
  struct {
    surface const *left, *right;
    bool ended;
  } const caps[] = {{&early, &late, false}, {&late, &early, true}, {&early, nullptr, false}, {&past, nullptr, true},
                    {&past, &late, false},  {&past, &past, true},  {nullptr, nullptr, false}};
  for (auto const& [left, right, ended] : caps) {
    // Each row works on a fresh copy, so no cap or angle carries over from the row before. The
    // intersection must follow the setting of both caps and come before endcapped().
    std::unique_ptr<blend_slice> const copy = slice->copy();
    copy->set_capping_surface(0, left);
    copy->set_capping_surface(1, right);
    copy->intersect_with_capping_surfaces();
    EXPECT_EQ(copy->endcapped(false), ended);
    double const* const angles = copy->capping.cap_param;
    // Both angles are measured from the left contact, the right cap's too. They are compared just
    // in rows where the plane with the known angle is on that side.
    EXPECT_TRUE(left != &early || std::abs(angles[0] - 0.3) < 1e-9);
    EXPECT_TRUE(right != &late || std::abs(angles[1] - 1.2) < 1e-9);
  }
}

// Ends a march that has come round where it began.
blend_slice* close_ring(blend_slice* first) {
  // Marching to 2 first takes the slice clear of the start; otherwise the distance test below
  // would hold at once and the ring would have no length.
  blend_slice* slice = march_on(first, 2.0);
  while (slice && (distance(slice->spine_pos, first->spine_pos) > 1.0)) slice = march_on(slice, slice->v + 0.5);
  if (!slice) return nullptr;
  // A copy of the first slice closes the ring exactly, with a new v. The chord is a first
  // estimate, then replaced by the length along the spine. On a spine of radius 4 a chord of 1
  // belongs to an arc of about 1.0026, an error far above the 1e-7 that the ring test allows.
  std::unique_ptr<blend_slice> end = first->copy();
  double const chord = distance(slice->spine_pos, end->spine_pos);
  end->v = slice->v + chord;
  end->v = slice->v + slice->find_spine_section_length_to(end.get(), chord);
  return slice->next = end.release();
}

TEST(ConcurrentSlices, MakeRingsThatClose) {
  for (resting_case const& given : cases) {
    // The slanted rim is closed although its length is not given, so it is let in by name and its
    // length goes unchecked.
    bool const is_ring = given.ring > 0.0 || std::string(given.name) == "slanted rim";
    if (!is_ring) continue;
    for (bool const chamfer : {false, true}) {
      SCOPED_TRACE(std::string(given.name) + (chamfer ? ", chamfer" : ", round"));
      ready_march ready(given);
      blend_slice* const first = ready.start();
      ASSERT_TRUE(first && first->eval_derivs(2));
      blend_slice* const last = close_ring(first);
      ASSERT_TRUE(last);
      EXPECT_TRUE(given.ring == 0.0 || std::abs(last->v - given.ring) < 1e-7) << last->v;
      std::optional<marched_curves> curves = fit_marched_curves(first, last);
      ASSERT_TRUE(curves);
      if (!chamfer) curves->spine = spine_through_slices(first);
      marched_surface const made = chamfer ? make_marched_chamfer(ready.march, std::move(*curves))
                                           : make_marched_round(ready.march, std::move(*curves));
      EXPECT_TRUE(made.spine->periodic());
      // The direction along the ring is u on a chamfer and v on a round, so the periodic parameter
      // differs between them.
      EXPECT_TRUE(chamfer ? made.shape->periodic_u() : made.shape->periodic_v());
      for (int const side : {0, 1}) {
        curve const& spring = *ready.march.support(side)->point_curve->cur();
        EXPECT_TRUE(spring.periodic());
        EXPECT_LT(distance(spring.eval_position(spring.param_range().start_pt()), first->get_spring_pos(side)), 1e-7);
        // The spring must run the same way as the spine; 0.5 allows up to 60 degrees between them.
        EXPECT_GT(spring.eval_direction(spring.param_range().start_pt()) % first->get_spine_dir(), 0.5);
      }
      // Out of the body.
      QELvector const middle = 0.5 * (first->get_spring_pos(0).from_origin() + first->get_spring_pos(1).from_origin());
      QELvector const to_spine = first->spine_pos - QELposition(middle.x(), middle.y(), middle.z());
      surface_foot const foot = made.shape->find_foot(QELposition(middle.x(), middle.y(), middle.z()));
      // As with the round, the normal points away from the centre on a convex edge and towards it
      // on a concave one, for chamfers too.
      EXPECT_GT((given.convexity == blend_is_convex ? -1.0 : 1.0) * (to_spine % foot.normal), 0.0);
    }
  }
}

// The ball rolls along the top of the step until its other contact comes to the end of the floor.
TEST(ConcurrentSlices, FindWhereTheBallLeavesAFaceBesideAnEdge) {
  // The step case: the floor's end edge runs from (10, 20, 2) to (30, 20, 2), and its midpoint
  // identifies it.
  ready_march ready(cases[4]);
  COEDGE const* end = nullptr;
  for (COEDGE const* const coedge : coedges_of(ready.march.support(0)->entity)) {
    if (same_point(edge_mid_pos(coedge->edge()), {20, 20, 2})) end = coedge;
  }
  ASSERT_TRUE(end);
  // The starts lie at x = 14, 20 and 26 on the end edge, in one order or the other. They must lead
  // to the same crossing, with the floor contact at x of about 14.58 and the edge contact at (10,
  // 20, 5).
  for (double const share : {0.2, 0.5, 0.8}) {
    std::optional<coedge_intercept> const found =
        iterate_to_coed_intercept(end, end->param_range().interpolate(share), ready.march.support_surface[0].get(),
                                  ready.march.support_curve[1]->cu(), 5.0, 5.0);
    ASSERT_TRUE(found);
    EXPECT_TRUE(found->on_coedge);
    EXPECT_LT(distance(ready.march.support_surface[0]->sf().eval_position(found->uv), {10 + ball_on_step, 20, 2}),
              1e-9);
    EXPECT_LT(distance(ready.march.support_curve[1]->cu().eval_position(found->other_param), {10, 20, 5}), 1e-9);
  }
}

// The search starts on the axis of the rim that the ball is to rest on, where it has no nearest point.
TEST(ConcurrentSlices, FindACrossingFromTheMiddleOfARim) {
  owned_body const plate = shape_from("block -20 0 0 20 20 2");
  surface const& floor =
      static_cast<FACE*>(scenarios::chosen_entity(plate.get(), face_at(0, 10, 2).entity))->geometry()->equation();
  std::unique_ptr<BOUNDED_SURFACE> const bounded(
      BSF_make_bounded_surface(&floor, floor.param_range(QELbox({-30, -30, 0}, {30, 30, 4}))));
  // A circle of radius 10 at height 5, centred above the middle of the front edge. From the start
  // at (0, 0, 2) its points are equally far away, so nothing favours one of them.
  ellipse const rim({0, 0, 5}, QELunit_vector(0, 0, 1), QELvector(10, 0, 0), 1.0);
  COEDGE const* const front = sharp_edge_at(plate.get(), {0, 0, 2})->coedge();
  std::optional<coedge_intercept> const found =
      iterate_to_coed_intercept(front, front->param_range().mid_pt(), bounded.get(), rim, 5.0, 5.0);
  ASSERT_TRUE(found && found->on_coedge);
  QELposition const contact = floor.eval_position(found->uv);
  EXPECT_NEAR(contact.y(), 0.0, 1e-9);
  // By symmetry the contact may be on either side and inside or outside the rim, at x of about
  // 5.42 or 14.58 with either sign. The test accepts whichever crossing is found.
  EXPECT_NEAR(std::abs(std::abs(contact.x()) - 10.0), ball_on_step, 1e-9);
}

TEST(ConcurrentSlices, FollowASpringThatIsPushedOrSought) {
  ready_march ready(cases[1]);
  blend_slice* const slice = ready.start();
  ASSERT_TRUE(slice && slice->eval_derivs(2));
  QELpar_pos const start = slice->get_fsupp_uv(1);
  // Whether u or v goes round the wall is read from the direction of the u derivative, so the test
  // does not depend on how the cylinder is parametrised.
  bool const round_in_u = std::abs(normalise(slice->get_spring_Pu(1)) % slice->get_spine_dir()) > 0.5;
  // A tenth of a radian on the wall.
  std::unique_ptr<blend_slice> pushed = slice->copy();
  ASSERT_TRUE(pushed->push_spring(1, 0.1, 0.1));
  expect_on_supports(*pushed, 1.0);
  // The spine is a circle of radius 4, and a pushed slice gets the chord as its v: 2 * 4 *
  // sin(0.05), about 0.39983. The sign depends on which way the spine runs.
  EXPECT_NEAR(std::abs(pushed->v), 8.0 * std::sin(0.05), 1e-9);
  std::unique_ptr<blend_slice> made;
  double const target = (round_in_u ? start.u : start.v) + 0.1;
  ASSERT_TRUE(slice->iterate_slice_to_surf_param(1, round_in_u, target, true, made));
  EXPECT_LT(distance(made->spine_pos, pushed->spine_pos), 1e-8);
  // The sought slice reaches the same place, but its v is the length of the arc, 4 * 0.1.
  EXPECT_NEAR(std::abs(made->v), 0.4, 1e-8);
  EXPECT_LT((made->get_spring_dir(0, cb_below) - made->get_spring_dir(0, cb_above)).len(), 1e-9);
}

// A wall on a floor, straight up to y = 6 and bent from there on.
TEST(ConcurrentSlices, HaveTwoCurvaturesWhereASupportHas) {
  // A cubic with a double knot in the middle keeps its tangent there but may change its curvature.
  // The join is halfway between the third and fourth points, at y = 6; before it the points are in
  // line, and from there on they bend towards x > 0.
  double const knots[] = {0, 0, 0, 0, 1, 1, 2, 2, 2, 2};
  auto const rail = [&](double z) {
    QELposition const points[] = {{0, 0, z}, {0, 2, z}, {0, 4, z}, {0, 8, z}, {1, 10, z}, {3, 12, z}};
    return intcurve(bs3_curve_from_ctrlpts(3, /*closed=*/false, /*periodic=*/false, points, {}, knots));
  };
  spline const wall(use_handle<spl_sur>(new ruled_spl_sur(rail(-5), rail(5))));
  plane const floor(QELposition(), QELunit_vector(0, 0, 1));
  blend_definition definition(std::make_unique<var_rad_const>(1.0));
  concurrent_march march;
  march.definition = &definition;
  march.convexity = blend_is_concave;
  march.support_surface[0] = BSF_make_bounded_surface(&floor, QELpar_box());
  march.support_surface[1] = BSF_make_bounded_surface(&wall, wall.param_range());
  auto* const start = march.first_slice = new blend_slice(&march);
  start->data_set = true;
  start->support_type[0] = start->support_type[1] = support_is_face;
  start->svec[0].emplace(march.support_surface[0].get(), floor.param({1, 5, 0}));
  start->svec[1].emplace(march.support_surface[1].get(), wall.param({0, 5, 1}));
  ASSERT_TRUE(start->iterate_slice() && start->eval_derivs(2));
  std::unique_ptr<blend_slice> made;
  // The middle knot of the rails is reached at u = 0.5 on the wall. The slice is to stop exactly
  // there, since its second derivatives differ on the two sides.
  blend_slice* const bend = start->iterate_slice_to_surf_param(1, /*u_param=*/true, 0.5, /*mark_disc=*/true, made);
  ASSERT_TRUE(bend);
  EXPECT_LT(distance(bend->spine_pos, {1, 6, 1}), 1e-8);
  // The wall turns towards the ball with a radius of 6, and the spine has one less.
  bool const rising = bend->get_spine_dir().y() > 0.0;
  // Below and above refer to v, and the spine may run either way along y, so the straight part is
  // below the bend just when y rises with v.
  cb_side const straight_side = rising ? cb_below : cb_above, bent_side = rising ? cb_above : cb_below;
  EXPECT_LT(bend->get_spine_Pvv(straight_side).len(), 1e-9);
  // Radius 6 less the ball's 1 gives 5, hence a second derivative of 1/5 towards x > 0.
  EXPECT_LT((bend->get_spine_Pvv(bent_side) - QELvector(0.2, 0, 0)).len(), 1e-9);
  for (double const step : {-1.0, 1.0}) {
    std::unique_ptr<blend_slice> const next = bend->make_next_slice(step, nullptr, true);
    ASSERT_TRUE(next);
    // On the straight side the centre keeps x = 1. Going the other way it must leave that line,
    // which shows that a step from the bend uses the derivatives of its own side.
    EXPECT_EQ(std::abs(next->spine_pos.x() - 1.0) < 1e-9, (step > 0.0) != rising);
  }
}

TEST(ConcurrentSlices, CanBeWatched) {
  ready_march ready(cases[0]);
  blend_slice* const slice = ready.start();
  ASSERT_TRUE(slice);
  EXPECT_EQ(show_blend_slice(nullptr), -1.0);
  watching_debugger const debugger;
  EXPECT_EQ(show_blend_slices(slice), 1);
  ASSERT_EQ(debugger.points.size(), 1U);
  ASSERT_EQ(debugger.lines.size(), 2U);
  // The second line is the arc of the section: its points are as far from the drawn centre as the
  // value returned for the slice, and it ends exactly at the right contact.
  for (QELposition const& point : debugger.lines[1]) {
    EXPECT_NEAR(distance(point, debugger.points[0]), show_blend_slice(slice), 1e-9);
  }
  EXPECT_TRUE(debugger.lines[1].back() == slice->get_spring_pos(1));
}

// A block edge that ends at y = 0 and y = 10.
TEST(ConcurrentSlices, NoticeWhereASpringLeavesItsFace) {
  ready_march ready(cases[0]);
  blend_slice* const start = ready.start();
  ASSERT_TRUE(start && start->eval_derivs(2));
  spring_exit exit;
  EXPECT_TRUE(start->check_spring_in(nullptr, 0, true, exit));
  // The march starts at y = 5, so 5 is left to either end of the edge. Two steps inside, 5 - 1e-7
  // and 5 both count as on the boundary, and 8 is past it.
  double const steps[] = {2.0, 5.0 - 1e-7, 5.0, 8.0};
  point_face_containment const expected[] = {point_inside_face, point_boundary_face, point_boundary_face,
                                             point_outside_face};
  for (int i = 0; i < 4; ++i) {
    std::unique_ptr<blend_slice> const next = start->make_next_slice(steps[i]);
    ASSERT_TRUE(next);
    EXPECT_EQ(next->check_spring_in(start, 0, true, exit), i == 0);
    EXPECT_EQ(next->containment[0], expected[i]) << i;
    EXPECT_EQ(exit.hit.edge != nullptr, i > 0);
    if (i == 0) continue;
    // The share of the step taken before the boundary: 5 / 8 = 0.625 for the longest. For 5 - 1e-7
    // the quotient is just over one and is held to 1.
    EXPECT_NEAR(exit.fraction, std::min(1.0, 5.0 / steps[i]), 1e-6);
    EXPECT_NEAR(std::abs(exit.hit.point.y() - 5.0), 5.0, 1e-9);
    // One on the boundary has been moved onto it.
    EXPECT_NEAR(distance(next->spine_pos, start->spine_pos), i < 3 ? 5.0 : 8.0, 1e-9);
  }
}

}  // namespace

}  // namespace qel
