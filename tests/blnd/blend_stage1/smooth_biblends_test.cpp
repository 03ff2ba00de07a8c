// Vertices where a blended edge goes on along another and a smooth edge comes in from the side.
#include "blnd/blend_stage1/smooth_biblends.hpp"

#include <gtest/gtest.h>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/graph_building.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {
namespace {

// Marks a vertex where two rounded edges run on smoothly into each other, the straight one along y
// = 0 and the arc through (15, 5), while a smooth upright edge comes in from below. Searching
// twice must leave one mark, and make_single_bi_blend adds a second one once the first exists.
TEST(smooth_biblends, are_marked_once_and_again_where_a_mate_replaced_the_section) {
  scenarios::started_library const library;
  owned_body const body = shape_from("prism 0 10 0 0 10 0 via 15 5 10 10 0 10");
  VERTEX* const vertex = vertex_at(body.get(), {10, 0, 10});
  ENTITY_LIST atts;
  for (QELposition const& place : {QELposition(5, 0, 10), QELposition(15, 5, 10)})
    atts.add(new ATTRIB_CONST_ROUND(sharp_edge_at(body.get(), place), 1.0));
  blend_context().blseq.graph = parse_blend_attributes(atts, 3);
  COEDGE* out = sharp_edge_at(body.get(), {5, 0, 10})->coedge();
  // The coedge has to leave the vertex, so its partner is taken if it arrives there.
  if (out->start() != vertex) out = out->partner();

  auto const marks = [&] { return attribs_of<ATTRIB_VBLEND>(vertex); };
  // Before the search there is no mark on the vertex, and this call adds none.
  make_single_bi_blend(out);
  EXPECT_TRUE(marks().empty());

  for (int const expected : {1, 1}) {
    int n_smooth = 0;
    EDGE* smooth = nullptr;
    ENTITY_LIST passed;
    COEDGE* new_start = nullptr;
    EXPECT_TRUE(find_bi_blend(out, n_smooth, smooth, passed, new_start));
    EXPECT_EQ(n_smooth, 1);
    EXPECT_FALSE(is_sharp(smooth));
    EXPECT_EQ(new_start, out);
    EXPECT_EQ(std::ssize(marks()), expected);
  }
  make_single_bi_blend(out);
  ASSERT_EQ(marks().size(), 2u);
  for (ATTRIB_VBLEND const* mark : marks()) {
    EXPECT_TRUE(mark->bi_blend());
    EXPECT_FALSE(mark->primary());
    EXPECT_TRUE(current_blend_graph()->all_imp_atts()->contains(mark));
  }
  // The graph sits in the shared blend context and would otherwise outlast this test.
  blend_context().blseq.clear();
}

}  // namespace
}  // namespace qel
