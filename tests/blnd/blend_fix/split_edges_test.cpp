// Bodies from other systems have vertices in the middle of their edges, which must make no difference to a blend.
#include <gtest/gtest.h>

#include "blnd/blending.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/split_merge.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

struct split_case {
  char const* shape;
  QELposition split;
  QELposition on_edge;
  double radius;
};

TEST(SplitEdges, AreFollowedByCaps) {
  split_case const cases[] = {// Splitting a circle moves the period in which its crossings lie.
                              {"cylinder 15 0 1 15 0 6 2; block 0 -2 0 15 2 4; unite", {17, 0, 1}, {15, 0, 1}, 0.1},
                              // The vertex is within one cap, and the other cap lies on the same circle.
                              {"sphere 0 2 -2 4; cylinder -2 -2 2 -2 2 2 3; unite", {1, 2, 2}, {-2.1, 2, 1.4}, 0.2},
                              // The ball rests on the split edge, and goes on over its vertex.
                              {"prism 0 10 0 0 30 0 30 5 15 5 15 7 0 7", {15, 7, 4}, {15, 5, 5}, 3}};
  scenarios::started_library const library;
  for (split_case const& each : cases) {
    SCOPED_TRACE(each.shape);
    owned_body const whole = shape_from(each.shape), split = shape_from(each.shape);
    sg_split_edge_at_vertex(sharp_edge_at(split.get(), each.split), new VERTEX(new APOINT(each.split)));
    for (BODY const* body : {whole.get(), split.get()}) {
      ASSERT_TRUE(api_blend_edges({sharp_edge_at(body, each.on_edge)}, each.radius).ok());
      EXPECT_TRUE(check_body_validity(body).ok());
    }
    EXPECT_NEAR(body_volume(split.get()), body_volume(whole.get()), 1e-7);
  }
}

// A wide round on both pieces of its edge.
TEST(SplitEdges, CarryWideRounds) {
  scenarios::started_library const library;
  owned_body const step = shape_from("prism 0 10 0 0 30 0 30 5 15 5 15 7 0 7");
  sg_split_edge_at_vertex(sharp_edge_at(step.get(), {15, 5, 4}), new VERTEX(new APOINT(15, 5, 4)));
  ENTITY_LIST const pieces{sharp_edge_at(step.get(), {15, 5, 2}), sharp_edge_at(step.get(), {15, 5, 7})};
  ASSERT_EQ(pieces.count(), 2);
  outcome const result = api_blend_edges(pieces, 3);
  ASSERT_TRUE(result.ok()) << result.message();
  EXPECT_NEAR(body_volume(step.get()), 1815.3175043, 1e-6);
}

}  // namespace

}  // namespace qel
