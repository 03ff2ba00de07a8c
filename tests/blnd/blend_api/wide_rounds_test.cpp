// Rounds wider than their faces on bodies that the scenario language has no words for.
#include <gtest/gtest.h>

#include "blnd/blending.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/split_merge.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/execution.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

constexpr char const* low_step = "prism 0 10 0 0 30 0 30 5 15 5 15 7 0 7";
// The plain step holds 1800. The round touches the floor and runs through the edge 2 above it, so
// its axis is sqrt(8) from the wall, and it adds about 1.53175 to the section over a length of 10.
constexpr double rounded_step = 1815.3175043;

class wide_rounds : public testing::Test {
  scenarios::started_library library_;
};

// Returns the new edge, while the old one keeps the other part; a caller that wants the whole
// length needs both. The new vertex has to lie at parameter t, so both are taken from the middle
// before the split.
EDGE* split_middle(EDGE* edge) {
  double const t = edge->param_range().mid_pt();
  return sg_split_edge_at_param(edge, new VERTEX(new APOINT(edge_mid_pos(edge))), t);
}

// The radius of 3 is more than the height of 2 of the steps it is used on.
void round_and_expect(BODY* body, ENTITY_LIST const& edges, double volume) {
  outcome const done = api_blend_edges(edges, 3);
  ASSERT_TRUE(done.ok()) << done.message();
  expect_solid(body, volume);
}

}  // namespace

TEST_F(wide_rounds, far_edge_may_have_a_vertex_in_its_middle) {
  owned_body const body = shape_from(low_step);
  split_middle(sharp_edge_at(body.get(), {15, 7, 5}));
  round_and_expect(body.get(), {sharp_edge_at(body.get(), {15, 5, 5})}, rounded_step);
}

TEST_F(wide_rounds, blended_edge_may_have_a_vertex_in_its_middle) {
  owned_body const body = shape_from(low_step);
  EDGE* const edge = sharp_edge_at(body.get(), {15, 5, 5});
  EDGE* const rest = split_middle(edge);
  round_and_expect(body.get(), {edge, rest}, rounded_step);
}

TEST_F(wide_rounds, far_edge_of_a_boss_may_have_two_vertices) {
  owned_body const body = shape_from("block -15 -15 0 15 15 5; cylinder 0 0 2 0 0 7 8; unite");
  // The closed rim has a vertex already, so one split gives it two. The body holds 4500 + 128 *
  // pi, about 4902.1, before the round.
  split_middle(sharp_edge_at(body.get(), {8, 0, 7}));
  round_and_expect(body.get(), {sharp_edge_at(body.get(), {8, 0, 5})}, 4985.3956347);
}

TEST_F(wide_rounds, kept_face_carries_another_round_after_a_reload) {
  owned_body body = shape_from(low_step);
  round_and_expect(body.get(), {sharp_edge_at(body.get(), {15, 5, 5})}, rounded_step);
  double volumes[2];
  for (double& volume : volumes) {
    // The small round goes on a copy, so body keeps only the wide one. The first volume comes
    // after one reload, the second after two, because body itself is reloaded at the end of each
    // pass.
    owned_body const copy(restore_body_from_string(save_to_string(body.get())));
    outcome const done = api_blend_edges({sharp_edge_at(copy.get(), {15, 7, 5})}, 0.5);
    ASSERT_TRUE(done.ok()) << done.message();
    EXPECT_TRUE(check_body_validity(copy.get()).ok());
    volume = body_volume(copy.get());
    EXPECT_LT(volume, rounded_step);
    body.reset(restore_body_from_string(save_to_string(body.get())));
  }
  EXPECT_NEAR(volumes[0], volumes[1], 1e-9);
}

// Its sections swing out by a hundred times the body's size. Volumes are measured from the middle of the box.
TEST_F(wide_rounds, box_keeps_to_the_part_of_a_vast_round_that_is_its_face) {
  owned_body const body = shape_from("sphere 0 0 0 0.8; cylinder -0.4 -1.2 0.8 -0.4 0 0.8 0.6; unite");
  EDGE* const edge = sharp_edge_at(body.get(), {-0.1317, -0.7438, 0.2633});
  outcome const done = api_blend_edges({edge}, 31030.66);
  ASSERT_TRUE(done.ok()) << done.message();
  // The cylinder reaches x = -0.4 - 0.6 = -1 and z = 0.8 + 0.6 = 1.4, and the sphere gives the
  // limits at 0.8. A round that fills a hollow edge stays within the hull, whatever its radius.
  QELbox const convex_hull({-1.0, -1.2, -0.8}, {0.8, 0.8, 1.4});
  EXPECT_TRUE(enlarge_box(convex_hull, 0.1) >> get_body_box(body.get()));
}

// Imported rounds are splines, whose breaks the coarser rules must not skip.
TEST_F(wide_rounds, rough_volume_of_splines_is_true_to_its_accuracy) {
  scenarios::live_scenario part(1e-7);
  scenarios::report const made = part.carry_out(
      "  prism 0 3.9 0 -8.7 5.8 -8.7 via 14.5 0 5.8 8.7 0 8.7 via -8.7 0\n"
      "  round 6.7 at 2.9 -8.7 0 at 14.5 0 0 at 2.9 8.7 0 at -8.7 0 0\n"
      "  degrade 6.7 0 0 0\n");
  ASSERT_EQ(made.what, scenarios::status::ok) << made.complaint;
  // The volume at the default accuracy is the measure for the others, and each may differ from it
  // by its own accuracy as a share of the whole.
  double const fine = body_volume(part.body());
  for (double const accuracy : {1e-5, 1e-7}) {
    EXPECT_NEAR(body_mass_properties(part.body(), accuracy).volume, fine, accuracy * fine);
  }
}

}  // namespace qel
