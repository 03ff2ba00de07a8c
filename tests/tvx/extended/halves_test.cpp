// Marked edges that are split, or merged with others.
#include <gtest/gtest.h>

#include <array>
#include <functional>

#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/tvx/extended/rounded_edge.hpp"

namespace qel {
namespace {

// The edge is split at x = 8.
class edge_halves : public rounded_edge {
 protected:
  // With lines across both faces, so that the vertex stays.
  void split_by_imprinting() {
    // The tool's corner planes x = 8, y = 5 and z = 5 cut the top and the front of the block. The
    // lines at x = 8 reach the edge from both sides at (8, 0, 20), so more than two edges meet in
    // the new vertex and it cannot be merged away.
    owned_body const tool = shape_from("block 8 -5 5 30 5 30");
    BODY* graph = nullptr;
    ASSERT_TRUE(api_tvk_slice(tool.get(), body.get(), graph).ok());
    owned_body const owned_graph(graph);
    // The whole graph goes in, so the line on the top and the one on the front both land on the
    // body.
    ASSERT_TRUE(api_tvk_imprint(graph, ENTITY_LIST(edges_of(graph))).ok());
  }
  // No other edge ends at this vertex. The two halves are collinear and lie between the same two
  // faces, which leaves them free to be treated as one edge again when blends are fixed.
  EDGE* split() { return sg_split_edge_at_vertex(at(8), new VERTEX(new APOINT(QELposition(8, 0, 20)))); }
};

// The constant half has radius 2 and the law reaches 2 at the joint, so the two agree where they
// meet. Both orders along the edge and the four combinations of edge directions must give the same
// shape.
TEST_F(edge_halves, a_radius_law_goes_on_over_a_round_that_is_merged_into_it) {
  for (bool const law_is_first : {true, false}) {
    for (int const turned : {0, 1, 2, 3}) {
      SCOPED_TRACE(testing::Message() << law_is_first << turned);
      body = shape_from("block 0 0 0 20 20 20");
      split();
      // Bit 0 turns the half from 0 to 8 and bit 1 the half from 8 to 20, so the halves also run
      // towards or away from each other.
      if (turned & 1) rev_edge(at(4));
      if (turned & 2) rev_edge(at(14));
      EDGE* const eased_edge = at(law_is_first ? 4 : 14);
      EDGE* const other = at(law_is_first ? 14 : 4);
      // The law is given along the direction of its own edge, which may have been turned.
      // Comparing vertices tells whether the joint is at its end. If so the law falls from 3 to 2,
      // otherwise it rises from 2 to 3, and the joint gets 2 either way.
      bool const ends_at_joint = eased_edge->end() == other->start() || eased_edge->end() == other->end();
      ASSERT_TRUE(api_set_tvk_blends({eased_edge}, ends_at_joint ? eased(3, 2) : eased(2, 3)).ok());
      ASSERT_TRUE(api_set_const_rounds({other}, 2).ok());
      fix({eased_edge, other});
      expect_radius(law_is_first ? 14 : 4, 2);
      // x = 4 is the middle of the half from 0 to 8 and x = 14 that of the half from 8 to 20, so
      // an eased law is halfway between 2 and 3 there.
      expect_radius(law_is_first ? 4 : 14, 2.5);
      // x = 2 and x = 17 lie a quarter of the way in from the far end. The eased step at t = 1/4
      // is 3/16 - 2/64 = (3 - 0.5)/16, which takes 3 down to 2.84375.
      expect_radius(law_is_first ? 2 : 17, 3 - (3 - 0.5) / 16);
    }
  }
}

// The mark is set on the whole edge and the split comes afterwards. Each half must then follow its
// own stretch of the law and not run through all of it again.
TEST_F(edge_halves, keep_their_parts_of_a_law) {
  for (int const variant : {0, 1, 2, 3, 4, 5, 6, 7}) {
    SCOPED_TRACE(variant);
    // The three bits make eight cases: direction of the edge, eased or linear law, and whether the
    // vertex survives.
    bool const turned = variant & 1, extended = variant & 2, vertex_stays = variant & 4;
    body = shape_from("block 0 0 0 20 20 20");
    if (turned) rev_edge(at(8));
    bool const along = at(8)->start_pos().x() < 1;
    // Whichever way the edge runs, the radius is 3 at x = 0 and 2 at x = 20, so the expected
    // values below need no cases for the direction.
    double const from = along ? 3 : 2, to = along ? 2 : 3;
    ASSERT_TRUE((extended ? api_set_tvk_blends({at(8)}, eased(from, to)) : api_set_var_blends({at(8)}, from, to)).ok());
    // The imprinting function returns nothing because it holds fatal assertions. The cast gives
    // the other branch the same type, as the conditional needs.
    vertex_stays ? split_by_imprinting() : void(split());
    fix({at(4), at(14)});
    // Two blends in a row follow a fitted curve.
    double const within = vertex_stays ? QELresfit : 1e-5;
    // A quarter of the way along the uncut edge, the linear law gives 3 - 5/20 = 2.75 and the
    // eased one 2.84375.
    expect_radius(5, extended ? 3 - (3 - 0.5) / 16 : 2.75, within);
    // x = 10 is a sixth of the way into the second half. A law started afresh on that half would
    // miss 2.5, the value at the middle of the uncut edge.
    expect_radius(10, 2.5, within);
  }
}

// On a closed edge, both ends of either half could be the one that goes. The round of the tee is marched.
TEST_F(edge_halves, of_a_ring_keep_their_sides) {
  // The point (4, 3, 0) lies on a sharp closed edge of both shapes: 16 + 9 = 25 puts it on the
  // cylinder of radius 5, and y = 3 with z = 0 on the branch of radius 3.
  char const* const shapes[] = {"cylinder 0 0 0 0 0 10 5", "cylinder 0 0 -10 0 0 10 5; cylinder 0 0 0 12 0 0 3; unite"};
  for (char const* shape : shapes) {
    for (bool const turned : {false, true}) {
      for (bool const first_is_eased : {false, true}) {
        SCOPED_TRACE(testing::Message() << shape << turned << first_is_eased);
        body = shape_from(shape);
        EDGE* const first = sharp_edge_at(body.get(), {4, 3, 0});
        // The ring now has two vertices, and the halves meet at both. The ends alone therefore
        // don't tell which half is which.
        EDGE* const second = sg_split_edge_at_vertex(first, new VERTEX(new APOINT(edge_mid_pos(first))));
        if (turned) rev_edge(second);
        EDGE *const wider = first_is_eased ? first : second, *const other = first_is_eased ? second : first;
        // The middles are taken before the fix, which replaces these edges.
        QELposition const beside_wider = edge_mid_pos(wider), beside_other = edge_mid_pos(other);
        radius_ptr law;
        // The law starts and ends at radius 1 with slope zero, the same as the constant half, so
        // it joins smoothly at both vertices and is widest in the middle of its own half.
        ASSERT_TRUE(
            api_make_radius_param_rads_tan(std::array{0.0, 0.5, 1.0}, std::array{1.0, 1.4, 1.0}, {0.0, 0.0}, law).ok());
        ASSERT_TRUE(api_set_tvk_blends({wider}, std::move(law)).ok());
        ASSERT_TRUE(api_set_const_rounds({other}, 1).ok());
        fix({wider, other});
        // The radii at the two middles are 1.4 and 1. The factor 1.2 lies between, so exchanged
        // halves would fail.
        EXPECT_GT(distance_from_edges(beside_wider), 1.2 * distance_from_edges(beside_other));
      }
    }
  }
}

TEST_F(edge_halves, of_a_chain_share_its_law) {
  // The corner is an arc of radius 3 about (7, 7), as 7 + 3 * 0.7071 = 9.1213. It touches both
  // straight sides, which makes the top edges a smooth chain.
  body = shape_from("prism 0 20 0 0 10 0 10 7 via 9.1213203435596424 9.1213203435596424 7 10 0 10");
  EDGE* const last = sharp_edge_at(body.get(), {5, 10, 20});
  // The cut at x = 4 leaves 7 to 4 in the chain and 4 to 0 outside it. The law is to end at this
  // vertex.
  sg_split_edge_at_vertex(last, new VERTEX(new APOINT(QELposition(4, 10, 20))));
  auto const at_top = [&](double x, double y) { return sharp_edge_at(body.get(), {x, y, 20}); };
  ENTITY_LIST const chain{at_top(10, 3), at_top(9.12, 9.12), at_top(6, 10)};
  CURVE* along = nullptr;
  EDGE *first = nullptr, *end = nullptr;
  ASSERT_TRUE(api_smooth_edges_to_curve(chain, along, first, end).ok());
  // The joined curve may start at either end of the chain. The law is turned with it, so that the
  // radius is 1 at (10, 0) and 2 at the cut.
  bool const from_front = first == at_top(10, 3);
  ASSERT_TRUE(
      api_set_tvk_blends(chain, from_front ? eased(1, 2) : eased(2, 1), nullptr, nullptr, along, first, end).ok());
  along->remove();
  ASSERT_TRUE(api_set_const_rounds({at_top(2, 10)}, 2).ok());
  fix({at_top(10, 3), at_top(9.12, 9.12), at_top(6, 10), at_top(2, 10)});
  // On the right-angled edges a round meets the top at its radius from the edge: 10 - 1 = 9 at the
  // start, 10 - 2 = 8 at the cut and beyond it.
  EXPECT_LT(distance_from_edges({9, 0, 20}), 1e-5);
  EXPECT_LT(distance_from_edges({4, 8, 20}), 1e-5);
  EXPECT_LT(distance_from_edges({2, 8, 20}), 1e-5);
}

// What is made of them is a new edge, exact again.
TEST_F(edge_halves, that_are_tolerant_get_one_round) {
  split();
  for (double const x : {4, 14}) replace_edge_with_tedge(at(x), 1e-5);
  // The positions are the ends of the uncut edge. The cut at x = 8 isn't among them, so one law
  // has to serve both halves.
  std::array ends{QELposition(0, 0, 20), QELposition(20, 0, 20)};
  expect_sound(api_blend_edges_pos_rad({at(4), at(14)}, ends, std::array{2.0, 2.0}));
  expect_radius(4, 2);
  expect_radius(14, 2);
}

// Marking succeeds in all these cases. The conflict shows when both halves are fixed together, as
// their shared vertex can't be merged away under two different blends.
TEST_F(edge_halves, with_unlike_blends_are_refused) {
  using marking = std::function<outcome(EDGE*, EDGE*)>;
  marking const markings[] = {[](EDGE* one, EDGE* other) {
                                check_outcome(api_set_const_rounds({one}, 2));
                                return api_set_const_rounds({other}, 3);
                              },
                              [](EDGE* one, EDGE* other) {
                                // The same two ranges with the sides exchanged.
                                check_outcome(api_set_const_chamfers({one}, 2, 3));
                                return api_set_const_chamfers({other}, 3, 2);
                              },
                              [](EDGE* one, EDGE* other) {
                                // On a right-angled edge both touch the faces 2 away from it, so
                                // the pair differs in cross section alone.
                                check_outcome(api_set_const_rounds({one}, 2));
                                return api_set_const_chamfers({other}, 2, 2);
                              },
                              [](EDGE* one, EDGE* other) {
                                // If both halves run towards rising x, the radii agree at the
                                // joint, but they grow by 1/8 per unit on one side and 1/12 on the
                                // other.
                                check_outcome(api_set_var_blends({one}, 2, 3));
                                return api_set_var_blends({other}, 3, 4);
                              },
                              [](EDGE* one, EDGE* other) {
                                // The law stays between 3 and 4, so it misses the radius 2 of the
                                // other half whichever way its edge runs.
                                check_outcome(api_set_tvk_blends({one}, eased(4, 3)));
                                return api_set_const_rounds({other}, 2);
                              }};
  for (marking const& mark : markings) {
    body = shape_from("block 0 0 0 20 20 20");
    split();
    ASSERT_TRUE(mark(at(4), at(14)).ok());
    EXPECT_EQ(api_fix_blends({at(4), at(14)}).error_number(), BL_INCOMP_RADII_AT_MERGE_VERTEX);
    // The refusal must leave the block whole: 20 * 20 * 20 = 8000.
    EXPECT_NEAR(body_volume(body.get()), 8000, 1e-9);
  }
}

}  // namespace
}  // namespace qel
