/*
 * Marks edges of small solids with rounds, has them sorted into a graph of sequences and nodes,
 * and checks that its links agree from both sides. The graph is checked when built, after its
 * sequences are reversed, and again once they are split into single edges. Other tests follow
 * connected edges directly on the model, to see what such a search crosses and where it stops.
 * Options that a test changes are held in a scope, so they apply only within it.
 */
#include <gtest/gtest.h>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/graph_building.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/model/ranges.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

constexpr char const* block = "block 0 0 0 10 10 10";
// Both ends are half circles that run smoothly into the sides, so the upper rim has no corner.
constexpr char const* slot = "prism 0 10 0 0 10 0 via 15 5 10 10 0 10 via -5 5";
// Round at x = 15 but flat at x = 0, so the upper rim has two smooth joins and two sharp corners.
constexpr char const* bullet = "prism 0 10 0 0 10 0 via 15 5 10 10 0 10";

// The edges keep the order of the places, and the tests pick them by that index. Each gets its own
// attribute of radius 1.
struct marked_body {
  marked_body(char const* shape, std::vector<QELposition> const& places) : body(shape_from(shape)) {
    for (QELposition const& place : places) edges.push_back(sharp_edge_at(body.get(), place));
    for (EDGE* edge : edges) atts.add(new ATTRIB_CONST_ROUND(edge, 1.0));
  }

  // Declared first because the constructor looks up the edges in it.
  owned_body body;
  std::vector<EDGE*> edges;
  ENTITY_LIST atts;
};

// Answers the numbers of sequences, rings among them, and nodes.
std::array<int, 3> check_links(blend_graph const& graph) {
  std::array<int, 3> counts{};
  // Goes up for each sequence end that names a node and down for each end that a node lists, so it
  // is zero again only if both sides agree in number.
  int loose_ends = 0;
  for (blend_seq* seq = graph.seqs; seq; seq = seq->next) {
    ++counts[0];
    counts[1] += seq->periodic();
    loose_ends += (seq->start_node != nullptr) + (seq->end_node != nullptr);
    for (blend_edge const* edge : seq->edges()) {
      EXPECT_EQ(edge->seq, seq);
      EXPECT_EQ(edge->left_coedge(/*right=*/false)->start(), edge->vertex(at_start));
      // Neighbours must point at each other and share a vertex; an edge with no next one must be
      // the last.
      EXPECT_TRUE(edge->next ? edge->next->prev == edge && edge->next->vertex(at_start) == edge->vertex(at_end)
                             : edge == seq->last);
    }
  }
  for (blend_node const* node = graph.nodes; node; node = node->next) {
    ++counts[2];
    // The ends at a node are linked in a ring, so the last leads back to the first.
    EXPECT_EQ(node->ends().back().link(), node->first_end);
    for (blend_seq_end const& end : node->ends()) {
      --loose_ends;
      EXPECT_EQ(end.seq->node(end.end ? at_end : at_start), node);
      // An end is either the finish of the sequence's last edge or the start of its first, and
      // must lie at the node's vertex.
      EXPECT_EQ((end.end ? end.seq->last : end.seq->first)->vertex(end.end ? at_end : at_start), node->vertex);
    }
  }
  EXPECT_EQ(loose_ends, 0);
  return counts;
}

TEST(blend_graph, groups_edges_and_stays_whole_when_reversed_and_split) {
  struct {
    char const* shape;
    std::vector<QELposition> places;
    // Sequences, rings and nodes. On the bullet the arc and both sides make one sequence and the
    // flat end another, meeting at two corners: {2, 0, 2}. The slot's four edges close smoothly
    // into one ring without nodes: {1, 1, 0}.
    std::array<int, 3> counts;
  } const cases[] = {
      {block, {{5, 0, 10}}, {1, 0, 0}},
      {block, {{5, 0, 10}, {0, 5, 10}, {0, 0, 5}}, {3, 0, 1}},
      {block, {{5, 0, 10}, {0, 5, 10}, {5, 10, 10}, {10, 5, 10}}, {4, 0, 4}},
      {"cylinder 0 0 0 0 0 10 5", {{5, 0, 10}}, {1, 1, 0}},
      {slot, {{5, 0, 10}, {5, 10, 10}, {15, 5, 10}, {-5, 5, 10}}, {1, 1, 0}},
      {bullet, {{15, 5, 10}, {5, 0, 10}, {5, 10, 10}, {0, 5, 10}}, {2, 0, 2}},
  };
  option_scope const own_sets(blnd_process_graphs, 1);
  for (auto const& c : cases) {
    SCOPED_TRACE(&c - cases);
    marked_body marked(c.shape, c.places);
    std::unique_ptr<blend_graph> const graph = parse_blend_attributes(marked.atts, 3);
    EXPECT_EQ(check_links(*graph), c.counts);
    for (blend_seq* seq = graph->seqs; seq; seq = seq->next) seq->reverse();
    EXPECT_EQ(check_links(*graph), c.counts);

    // The edge is looked up anew each time, since an earlier split may have moved it to another
    // sequence.
    for (EDGE const* edge : marked.edges) graph->find_edge(edge)->seq->split(graph->find_edge(edge));
    EXPECT_EQ(check_links(*graph)[0], std::ssize(marked.edges));
    for (EDGE const* edge : marked.edges) {
      // After the splits each sequence must have kept just the attribute of its own edge.
      EXPECT_EQ(graph->imp_atts(graph->find_edge(edge)->seq)->pending.array(), std::vector<ENTITY*>{edge->attrib()});
    }
  }
}

// The side and the arc join smoothly at (10, 0, 10) and would be one sequence, but the vertex
// blend there makes a node between two.
TEST(blend_graph, a_vertex_blend_ends_a_smooth_sequence) {
  marked_body marked(bullet, {{5, 0, 10}, {15, 5, 10}});
  marked.atts.add(new ATTRIB_VBLEND(vertex_at(marked.body.get(), {10, 0, 10})));
  std::unique_ptr<blend_graph> const graph = parse_blend_attributes(marked.atts, 3);
  EXPECT_EQ(check_links(*graph), (std::array{2, 0, 1}));
  EXPECT_EQ(graph->nodes->kind, bl_node_patch);
}

TEST(blend_networks, both_searches_cross_smooth_vertices_and_mitres) {
  marked_body marked(bullet, {{15, 5, 10}, {5, 0, 10}, {0, 5, 10}, {5, 0, 0}});
  for (int const newer : {0, 1}) {
    option_scope const search(new_blngraph, newer);
    ENTITY_LIST network;
    find_blend_graph(marked.edges[0], network);
    // All but the last marked edge: that one lies on the bottom and touches none of the others.
    EXPECT_EQ(network.array<EDGE>(), std::vector(marked.edges.begin(), marked.edges.end() - 1));
    ENTITY_LIST chain;
    find_smooth_edge_seq(marked.edges[1], chain);
    // The side, the arc and the far side, though the far one carries no round: this search goes by
    // smoothness and stops at the sharp corners.
    EXPECT_EQ(chain.count(), 3);
  }
}

TEST(blend_networks, a_blend_sequence_stops_where_the_radius_changes) {
  marked_body marked(bullet, {{5, 0, 10}, {15, 5, 10}, {5, 10, 10}});
  // The three edges run on smoothly, so only the new radius can keep the third out.
  find<ATTRIB_CONST_ROUND>(marked.edges[2])->set_radius(2.0);
  ENTITY_LIST sequence;
  find_blend_seq(marked.edges[0], false, sequence);
  EXPECT_EQ(sequence.array<EDGE>(), (std::vector{marked.edges[0], marked.edges[1]}));
}

}  // namespace

}  // namespace qel
