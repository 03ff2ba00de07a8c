// Where the sheet meets the blank, the Boolean lays its boundary by geometry. The records that stage two leaves must
// say the same.
#include <gtest/gtest.h>

#include "blnd/blend_stage2/src/containment_repair.hpp"
#include "blnd/blending.hpp"
#include "kernel/boolean/boolean_stages.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/boolean/intersection_graph.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

// How far apart a record, a graph vertex and a surface may lie and still count as being in the
// same place.
constexpr double touching = 1e-5;

struct staged_blend {
  char const* shape;
  std::vector<QELposition> on_edges;
};

struct record {
  QELposition where;
  FACE const* face;
};

bool is_at(record const& each, VERTEX const* node) { return same_point(each.where, node->position(), touching); }

// Flattens the intersection attributes of one edge or vertex into plain points, each paired with
// the face that was hit. An edge may add several points for one face, a vertex at most one.
void add_records(ENTITY const* owner, std::vector<record>& records) {
  for (ATTRIB_EFINT const* attrib : attribs_of<ATTRIB_EFINT>(owner)) {
    // An attribute can outlive its face or name one without a surface, and the test later
    // evaluates that surface.
    if (attrib->face()->is_lost() || !attrib->face()->geometry()) continue;
    for (edge_face_int const& hit : records_of(attrib->intersect())) {
      if (hit.kind != efint_dummy_coincidence) records.push_back({hit.int_point, attrib->face()});
      // The break comes after the first hit whether or not it was added, so a vertex whose first
      // hit is a dummy coincidence adds nothing for that face.
      if (is_VERTEX(owner)) break;
    }
  }
}

class Records : public testing::TestWithParam<staged_blend> {
  scenarios::started_library library_;
};

// Compares in both directions: each vertex of the intersection graph needs a record, and each
// record that lies on its face needs a graph vertex. Checking only one way would let surplus or
// absent records through.
TEST_P(Records, AgreeWithWhatTheBooleanFinds) {
  owned_body const body = shape_from(GetParam().shape);
  ENTITY_LIST edges;
  for (QELposition const& point : GetParam().on_edges) edges.add(sharp_edge_at(body.get(), point));
  ASSERT_TRUE(api_set_const_rounds(edges, 1).ok());
  BODY *sheet = nullptr, *graph = nullptr;
  ASSERT_TRUE(api_make_blend_sheet(edges, sheet).ok());
  // Owned before the next assertion, which leaves the test at once when it fails.
  owned_body const owned_sheet(sheet);
  ASSERT_TRUE(api_make_blend_wire(sheet, body.get(), graph).ok());
  owned_body const owned_graph(graph);

  std::vector<record> recorded;
  // Both bodies are read because the records sit on the edges and vertices of the sheet as well as
  // on those of the blank.
  for (BODY const* each : {sheet, static_cast<BODY*>(body.get())}) {
    for (EDGE const* edge : edges_of(each)) add_records(edge, recorded);
    for (VERTEX const* vertex : vertices_of(each)) add_records(vertex, recorded);
  }
  ENTITY_LIST nodes;
  for (WIRE const* wire : wires_of(graph)) {
    for (EDGE const* edge : graph_edges_of(wire)) {
      // Neighbouring edges share vertices, but a node met twice would do no harm, since the list
      // is only searched and walked.
      nodes.add(edge->start());
      nodes.add(edge->end());
    }
  }
  for (VERTEX const* node : nodes.array<VERTEX>()) {
    EXPECT_TRUE(std::ranges::any_of(recorded, [&](record const& each) { return is_at(each, node); }))
        << "nothing is recorded at " << node->position().x() << ' ' << node->position().y() << ' '
        << node->position().z();
  }
  for (record const& each : recorded) {
    EXPECT_TRUE(each.face->geometry()->equation().test_point_tol(each.where, touching));
    // A record may lie on the surface beyond the bounds of the face. The Boolean makes no vertex
    // there, so only points inside the face or on its boundary are looked up.
    if (point_in_face(each.where, each.face) == point_outside_face) continue;
    EXPECT_TRUE(std::ranges::any_of(nodes.array<VERTEX>(), [&](VERTEX const* node) { return is_at(each, node); }))
        << "nothing is found at " << each.where.x() << ' ' << each.where.y() << ' ' << each.where.z();
  }
}

INSTANTIATE_TEST_SUITE_P(
    , Records,
    testing::Values(staged_blend{"block 0 0 0 10 10 10", {{5, 0, 10}}},
                    staged_blend{"block 0 0 0 10 10 10", {{5, 0, 10}, {0, 5, 10}}},
                    staged_blend{"cylinder 0 0 0 0 0 10 5", {{5, 0, 10}}},
                    staged_blend{"block 0 0 0 20 20 5; cylinder 10 10 1 10 10 12 4; unite", {{14, 10, 5}}},
                    staged_blend{"block 0 0 0 20 20 5; block 5 5 1 15 15 12; unite",
                                 {{10, 5, 5}, {15, 10, 5}, {10, 5, 12}}},
                    staged_blend{"hull 0 0 0 20 0 0 0 20 0 3 4 15", {{10, 0, 0}}},
                    staged_blend{"cylinder -20 0 0 20 0 0 8; cylinder 0 0 0 0 0 20 4; unite", {{4, 0, 6.93}}}));

// No blend leads up to where two plain blocks meet.
TEST(ContainmentRepair, DropsWiresWithoutSprings) {
  // The corner of one block sits inside the other. The planes at 5 cross those at 10 in pairs of
  // different axes, 3 * 2 = 6, which gives a ring of six edges.
  owned_body const tool = shape_from("block 5 5 5 15 15 15"), blank = shape_from("block 0 0 0 10 10 10");
  outcome const done = api_frame("graph", nullptr, [&] {
    BODY* const graph = bool_stage_one(tool.get(), blank.get());
    // Gathered before the repair, because afterwards the graph has no wire through which to reach
    // them.
    std::vector<EDGE*> const edges = edges_of(graph);
    EXPECT_EQ(edges.size(), 6u);
    fix_blend_containments(graph);
    EXPECT_FALSE(graph->wire());
    for (EDGE const* edge : edges) EXPECT_TRUE(edge->is_lost());
    graph->lose();
  });
  EXPECT_TRUE(done.ok()) << done.message();
}

}  // namespace

}  // namespace qel
