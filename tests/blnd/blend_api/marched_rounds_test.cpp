// Rounds whose spines are found by marching, seen from the exported operations.
#include <gtest/gtest.h>

#include "blnd/blend_stage1_protoend_capping/run_off_extension.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blending.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/split_merge.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"
#include "tests/support/spline_prism.hpp"

namespace qel {

namespace {

// The upright cylinder of radius 5 meets the lying one of radius 10 where z = sqrt(100 - y * y),
// so (5, 0, 10) and (0, 5, 8.66) both pick the same closed curve.
std::string const tee = "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite";
std::string const slab = "slab 0 0 60 60 20 22 23 20 22 32 28 22 21 27 33 23 20 22 24 21";
std::string const boss_on_slab = slab + "; cylinder 28 32 5 28 32 45 8; unite";

class marched_rounds : public testing::Test {
  scenarios::started_library library_;
};

// The blend and the body check fail with different texts: a refused blend gives the message of its
// outcome, a faulty result gives the check report.
testing::AssertionResult rounded(owned_body const& body, ENTITY_LIST const& edges, double radius) {
  if (outcome const result = api_blend_edges(edges, radius); !result.ok())
    return testing::AssertionFailure() << result.message();
  check_report const report = check_body_validity(body.get());
  return report.ok() ? testing::AssertionSuccess() : testing::AssertionFailure() << report;
}

// The edges are all looked up before the first is blended, so the points describe the body as it
// was handed in. One call then makes the rounds together, which lets them meet at shared vertices.
testing::AssertionResult rounded_at(owned_body const& body, std::vector<QELposition> const& points, double radius) {
  ENTITY_LIST edges;
  for (QELposition const& point : points) edges.add(sharp_edge_at(body.get(), point));
  return rounded(body, edges, radius);
}

// A trip through the save format gives a body that shares nothing with its source, and also puts
// the marched surfaces through saving and restoring.
owned_body restored(owned_body const& body) { return owned_body(restore_body_from_string(save_to_string(body.get()))); }

// Holds each marched face against the faces beside its springs, and answers how many there are.
int expect_true_rounds(BODY const* body, double radius) {
  // The loop below includes both ends, so 23 steps give 24 points on a spring.
  constexpr int samples = 23;
  int found = 0;
  for (FACE const* face : faces_of(body)) {
    surface const& shape = face->geometry()->equation();
    rb_blend_spl_sur const* round = spl_sur_of<rb_blend_spl_sur>(shape);
    // The radius is compared exactly because it is the number that was asked for. An earlier round
    // of another radius, such as the 1.5 one under a 0.5 one, is thereby left out of the count.
    if (!round || round->radius() != radius) continue;
    ++found;
    for (COEDGE const* spring : coedges_of(face)) {
      surface const& support = spring->partner()->face()->geometry()->equation();
      // A sharp edge is where the round is cut off, not where the ball touches, and a neighbour
      // with the same blend radius is no support. Neither has to lie one radius from the spine.
      if (is_sharp(spring->edge()) || blend_surface_radius(support) == blend_surface_radius(shape)) continue;
      for (int i = 0; i <= samples; ++i) {
        double const fraction = 1.0 * i / samples;
        // The edge has its own parameter, so its point is turned into the v of the round, which is
        // also the parameter of the spine.
        double const v =
            shape.param(edge_param_pos(spring->edge(), spring->edge()->param_range().interpolate(fraction))).v;
        QELposition const centre = round->spine().eval_position(v);
        EXPECT_NEAR(distance(support.find_foot(centre).point, centre), radius, QELresabs);
        // The fraction serves as u as well, so the samples run slantwise over the face from one
        // spring to the other instead of staying on the edge. There the nearest spine point must
        // be one radius away.
        QELposition const point = shape.eval_position({fraction, v});
        EXPECT_NEAR(distance(round->spine().eval_position(round->spine().foot_param(point)), point), radius, QELresabs);
      }
    }
  }
  return found;
}

TEST_F(marched_rounds, the_ball_touches_both_supports_all_the_way) {
  // The points follow from the shapes: on the torus the hole of radius 2 leaves the tube of radius
  // 6 at z = sqrt(36 - 4), which is 5.66.
  std::tuple<std::string, QELposition, double> const requests[] = {
      {tee, {5, 0, 10}, 1.5},
      {"cylinder -20 0 0 20 0 0 10; cylinder 0 0 -15 0 0 15 4; subtract", {4, 0, 10}, 1},
      {"torus 0 0 0 20 6; cylinder 20 0 -10 20 0 10 2; subtract", {22, 0, 5.66}, 0.5},
      {slab, {30, 0, 22}, 2},
      {boss_on_slab, {36, 32, 27}, 3}};
  for (auto const& [shape, point, radius] : requests) {
    SCOPED_TRACE(shape);
    owned_body const body = shape_from(shape);
    ASSERT_TRUE(rounded_at(body, {point}, radius));
    EXPECT_EQ(expect_true_rounds(body.get(), radius), 1);
  }
}

TEST_F(marched_rounds, a_second_round_can_rest_on_one) {
  // The block takes away what lies below y = 1, so the first round ends in that plane, and its end
  // arc becomes an edge for the second round to follow.
  owned_body body = shape_from(tee + "; block -30 -30 -30 30 1 30; subtract");
  ASSERT_TRUE(rounded_at(body, {{0, 5, 8.66}}, 1.5));
  // The elements are built from left to right, so the copy is saved before the body is moved away.
  // Swapping them would save an empty owner.
  owned_body const both[] = {restored(body), std::move(body)};
  for (owned_body const& each : both) {
    // The points follow the outline in the plane y = 1: along the lying cylinder, over the end of
    // the first round, and up the other cylinder. One marched round of radius 0.5 is expected from
    // the three edges.
    ASSERT_TRUE(rounded_at(each, {{10, 1, 10}, {5.4, 1, 10.4}, {5, 1, 20}}, 0.5));
    EXPECT_EQ(expect_true_rounds(each.get(), 0.5), 1);
  }
  EXPECT_NEAR(body_volume(both[0].get()), body_volume(both[1].get()), 1e-6);
}

// Rounding an edge of a notch or a rib must give what a rounded tool would have given.
TEST_F(marched_rounds, a_second_round_can_end_against_one) {
  owned_body const filleted = shape_from(tee);
  ASSERT_TRUE(rounded_at(filleted, {{0, 5, 8.66}}, 4));
  // The upright edge at x = 3, y = 4.5 is 5.41 from the axis, just outside the cylinder of radius
  // 5, so it runs into the fillet of radius 4 and its round has to end there.
  for (auto const& [type, block] :
       {std::pair{SUBTRACTION, "block 3 4.5 -12 12 12 30"}, {UNION, "block 3 4.5 0 12 12 30"}}) {
    owned_body const expected = restored(filleted);
    owned_body tool = shape_from(block);
    ASSERT_TRUE(rounded_at(tool, {{3, 4.5, 20}}, 0.7));
    // The boolean takes over the released tool and leaves its result in the second body, which
    // stays with its owner.
    ASSERT_TRUE(api_boolean(tool.release(), expected.get(), type).ok());

    owned_body body = restored(filleted);
    ASSERT_TRUE(api_boolean(shape_from(block).release(), body.get(), type).ok());
    body = restored(body);
    // A rib shows its edge in the open at z = 20. The notch has an edge only where there was
    // material, so it is picked at z = 0, inside the lying cylinder.
    ASSERT_TRUE(rounded_at(body, {{3, 4.5, type == UNION ? 20.0 : 0.0}}, 0.7));
    EXPECT_NEAR(body_volume(body.get()), body_volume(expected.get()), 1e-5);
    EXPECT_EQ(faces_of(body.get()).size(), faces_of(expected.get()).size());
  }
}

// So short a curve is found here in too small a box.
TEST_F(marched_rounds, a_capping_curve_that_gives_out_is_extended) {
  owned_body const body = shape_from(tee);
  ASSERT_TRUE(rounded_at(body, {{5, 0, 10}}, 4));
  owned_body const block = shape_from("block -5 4.5 5 5 8 15");
  auto const step_face = [](FACE* face) {
    return cap_step_face{face, face, face->geometry()->trans_surface(NULL_REF, face->sense()), {}};
  };
  // Only the side of the block at y = 4.5 passes through this point.
  auto const is_front = [](FACE const* face) { return face->geometry()->equation().test_point_tol({0, 4.5, 10}); };
  std::vector<FACE*> const sides = faces_of(block.get()), faces = faces_of(body.get());
  cap_step_face front = step_face(*std::ranges::find_if(sides, is_front));
  // The tee has planes and cylinders, so its one spline face is the fillet.
  cap_step_face round = step_face(*std::ranges::find_if(faces, is_SPLINE, &FACE::geometry));
  surf_surf_list const line = int_surf_surf(*front.surf, *round.surf, QELbox({3.4, 4, 8}, {3.7, 5, 14}));
  ASSERT_TRUE(line && line->cur);
  // The extension works on the curve itself, so the range has to be copied before the call.
  QELinterval const before = line->cur->param_range();

  capping_curve chosen{.line = line.get()};
  // The curve may run either way, so the direction is taken from its tangent: the wanted end is
  // the one towards growing x.
  chosen.direction = line->cur->eval_deriv(before.mid_pt()).x() > 0 ? cap_forward : cap_backward;
  cap_extend_run_off_curve(chosen, front, round, QELbox({-10, -10, 0}, {10, 10, 20}));
  EXPECT_GT(line->cur->param_range().length(), before.length());
  ASSERT_TRUE(front.crossings.list);
  // The front face ends at x = 5, so the extended curve must have reached that edge and noted the
  // crossing.
  EXPECT_NEAR(front.crossings.list->int_point.x(), 5, QELresabs);
  EXPECT_TRUE(check_body_validity(body.get()).ok());
}

// Only a flat part of the wall is left, but the surface under it has kinks further on.
TEST_F(marched_rounds, a_round_stops_short_of_the_creases_of_a_surface) {
  // The surface goes round a square of side 20 with degree 1, so it has kinks at x = 0 and x = 20.
  // The intersection keeps the wall from x = 5 to 15 only.
  owned_body const body = seamed_prism(1, {{0, 0, 0}, {20, 0, 0}, {20, 20, 0}, {0, 20, 0}, {0, 0, 0}}, {1, 1, 1, 1, 1},
                                       {0, 0, 1, 2, 3, 4, 4});
  ASSERT_OK(api_boolean(shape_from("block 5 -5 -5 15 10 15").release(), body.get(), INTERSECTION));
  ASSERT_OK(api_boolean(shape_from("block -10 -5 0 5 10 10").release(), body.get(), UNION));
  // The middle piece is 10 * 10 * 10 and the added block 15 * 15 * 10, together 3250. The edge is
  // 10 long, so a round of radius 2 takes away 10 * 4 * (1 - pi / 4).
  expect_solid(body, 3250);
  ASSERT_TRUE(rounded_at(body, {{10, 0, 10}}, 2));
  expect_solid(body, 3250 - 40 * (1 - std::numbers::pi / 4));
}

TEST_F(marched_rounds, splitting_the_edge_changes_nothing) {
  std::pair<std::string, QELposition> const requests[] = {
      {tee, {5, 0, 10}}, {boss_on_slab, {36, 32, 27}}, {slab, {30, 0, 22}}, {"block 0 0 0 10 10 10", {5, 0, 10}}};
  for (auto const& [shape, point] : requests) {
    SCOPED_TRACE(shape);
    owned_body const whole = shape_from(shape);
    ASSERT_TRUE(rounded_at(whole, {point}, 1.5));

    owned_body const body = shape_from(shape);
    EDGE* edge = sharp_edge_at(body.get(), point);
    // The vertex lies at 0.4 of the range, so the two pieces differ in length.
    auto* vertex = new VERTEX(new APOINT(edge_param_pos(edge, edge->param_range().interpolate(0.4))));
    // The split keeps one piece in the old edge and returns the other. Both go into one call, and
    // the equal face count below shows that no additional face is left at the split.
    ASSERT_TRUE(rounded(body, {edge, sg_split_edge_at_vertex(edge, vertex)}, 1.5));
    EXPECT_NEAR(body_volume(body.get()), body_volume(whole.get()), 1e-5);
    EXPECT_EQ(faces_of(body.get()).size(), faces_of(whole.get()).size());
  }
}

}  // namespace

}  // namespace qel
