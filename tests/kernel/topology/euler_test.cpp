// Euler operations, splitting, merging and collapsing.
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/kernel/topology/fixtures.hpp"

namespace qel {

namespace {

using Euler = topology_test;

// The points must differ, since their difference serves as the direction.
CURVE* line(QELposition const& from, QELposition const& to) { return make_curve(straight(from, to - from)); }

// The coedge returned ends at the new point, so calls can be chained to draw a path.
COEDGE* draw_to(COEDGE* from, QELposition const& point) {
  return adev(from, new APOINT(point), line(coedge_end_pos(from), point));
}

// Closes a path from the end of one coedge to the start of the other. The surface is for the face
// this may create, and is null where none arises.
COEDGE* join(COEDGE* from, COEDGE* to, SURFACE* surface) {
  return aded(from, to, line(coedge_end_pos(from), coedge_start_pos(to)), surface);
}

// The fraction refers to the parameter range, not to the length. The new vertex is computed from
// the edge itself, so it lies on the curve.
EDGE* split(EDGE* edge, double fraction) {
  return sg_split_edge_at_vertex(
      edge, new VERTEX(new APOINT(edge_param_pos(edge, edge->param_range().interpolate(fraction)))));
}

// Faces, loops, edges, vertices: the expected arrays have to follow this order.
auto counts(BODY const* body) {
  return std::array{faces_of(body).size(), loops_of(body).size(), edges_of(body).size(), vertices_of(body).size()};
}

// A triangle, backed by a face without a surface. Returns its first coedge.
COEDGE* add_triangle(BODY* body, QELposition const& a, QELposition const& b, QELposition const& c) {
  COEDGE* first = draw_to(minlump(a, body)->shell()->face()->loop()->start(), b);
  // The second edge ends at c, and joining it to the start of the first closes the ring. The order
  // a, b, c sets the normal, which here belongs to the face of the first coedge.
  join(draw_to(first, c), first, make_surface(plane(a, cross(b - a, c - a))));
  return first;
}

TEST_F(Euler, BuildsATetrahedronFromAPoint) {
  owned_body const body(new BODY);
  // In this order the base has its normal along -z, out of the solid. The side faces are built on
  // the partners of its coedges, which run the other way round.
  QELposition const a(0, 0, 0), b(0, 6, 0), c(6, 0, 0), apex(0, 0, 6);
  COEDGE* b_to_a = add_triangle(body.get(), a, b, c)->partner();
  COEDGE *a_to_c = b_to_a->next(), *c_to_b = a_to_c->next();
  COEDGE* up = draw_to(b_to_a, apex);
  // The loop b, a, apex closes at b, and its normal points along -x. What is left of the backing
  // face shrinks with each join and at the end is the side y = 0, which therefore gets its surface
  // last.
  COEDGE* down = join(up, b_to_a, make_surface(plane(a, {-1, 0, 0})));
  join(down->partner(), c_to_b, make_surface(plane(apex, {1, 1, 1})));
  a_to_c->face()->set_geometry(make_surface(plane(a, {0, -1, 0})));
  EXPECT_TRUE(is_valid(body.get()));
  // The legs are all 6 long: 6 * 6 * 6 / 6 = 36.
  EXPECT_NEAR(body_volume(body.get()), 36, 1e-9);
}

TEST_F(Euler, TwoBridgesSewSheetsOfDifferentLumps) {
  owned_body const body(new BODY);
  COEDGE* first = add_triangle(body.get(), {0, 0, 0}, {4, 0, 0}, {0, 3, 0})->partner();
  COEDGE* second = add_triangle(body.get(), {4, 0, 0}, {0, 0, 0}, {0, -3, 0})->partner();
  // Each bridge joins two corners at the same place and so needs no curve. Together they enclose a
  // slit with just two coedges, one from each sheet, which kefl then closes, leaving one common
  // edge.
  aded(first, second);
  aded(second, first);
  ASSERT_EQ(coedges_of(first->face()).size(), 2u);
  first->edge()->set_convexity(edge_cvty_tangent);
  kefl(second);
  // Without their backing faces the sheets enclose nothing, so the rest must be double-sided to be
  // valid.
  for (FACE* face : faces_of(body.get())) face->geometry() ? face->set_sides(double_sided) : kf(face);
  EXPECT_TRUE(is_valid(body.get()));
  // Two triangles have six edges and six corners; one edge and two corners are now shared, which
  // leaves 5 and 4.
  EXPECT_EQ(counts(body.get()), (std::array<std::size_t, 4>{2, 2, 5, 4}));
  EXPECT_EQ(lumps_of(body.get()).size(), 1u);
  EXPECT_NEAR(body_area(body.get()), 12, 1e-9);
}

TEST_F(Euler, SeamsComeAndGo) {
  for (char const* shape : {"cylinder 0 0 0 0 0 4 3", "cone 0 0 0 0 0 4 3 0"}) {
    owned_body const body = shape_from(shape);
    auto const before = counts(body.get());
    double const volume = body_volume(body.get());
    // The wall is the face with the most loops, one at each end. The seam connects them into a
    // single loop and divides no face, so no surface is passed. Removing it must restore both.
    FACE* wall = std::ranges::max(faces_of(body.get()), {}, [](FACE* face) { return loops_of(face).size(); });
    COEDGE* seam = join(wall->loop()->start(), wall->loop()->next()->start(), nullptr);
    EXPECT_TRUE(is_valid(body.get())) << shape;
    EXPECT_NEAR(body_volume(body.get()), volume, 1e-9);
    ke(seam->edge());
    EXPECT_TRUE(is_valid(body.get())) << shape;
    EXPECT_EQ(counts(body.get()), before);
  }
}

TEST_F(Euler, MergingUndoesSplittingAndRollsBack) {
  for (char const* shape : {cube, "cylinder 0 0 0 6 0 8 3", "revolve 270 4 0 9 0 via 11 3 9 6 4 6", wavy_slab}) {
    SCOPED_TRACE(shape);
    owned_body const body = shape_from(shape);
    std::string const saved = save_to_string(body.get());
    auto const before = counts(body.get());
    double const volume = body_volume(body.get());
    {
      bulletin_board undone;
      // Collected before any splitting, so the new pieces are not split in turn. The list also
      // serves later to show that the original edges are the ones that survive the merge.
      std::vector<EDGE*> const edges = edges_of(body.get());
      for (EDGE* edge : edges) {
        // Set before the split, so finding it on the last piece shows that attributes are passed
        // on to new edges.
        add_generic_named_attribute(edge, "mark");
        EXPECT_TRUE(find_named_attrib(split(split(edge, 0.3), 0.6), "mark"));
        trim_edge_geom(edge);
      }
      EXPECT_TRUE(is_valid(body.get()));
      EXPECT_NEAR(body_volume(body.get()) / volume, 1.0, 1e-9);

      merge_redundant_topology(body.get());
      EXPECT_TRUE(is_valid(body.get()));
      EXPECT_EQ(counts(body.get()), before);
      EXPECT_EQ(edges_of(body.get()), edges);
      EXPECT_NEAR(body_volume(body.get()) / volume, 1.0, 1e-9);
    }
    // The board has gone out of scope and rolled everything back, so even the saved text must be
    // identical.
    EXPECT_EQ(save_to_string(body.get()), saved);
  }
}

TEST_F(Euler, TheOlderFaceSurvivesAMerge) {
  owned_body const body = shape_from(cube);
  FACE* top = face_at(body.get(), {5, 5, 10});
  COEDGE* first = top->loop()->start();
  COEDGE* opposite = first->next()->next();
  split(first->edge(), 0.5);
  split(opposite->edge(), 0.5);
  // Joins the midpoints of two opposite sides. The new half gets a surface of its own in the same
  // plane z = 10, so the halves can be merged although their planes have different root points.
  EDGE* cut = join(first, opposite->next(), make_surface(plane({7, 7, 10}, {0, 0, 1})))->edge();
  EXPECT_TRUE(is_valid(body.get()));

  ENTITY_LIST vertices, removed;
  merge_edge_list(ENTITY_LIST(edges_of(top)), vertices);
  EXPECT_FALSE(cut->coedge());
  // Merging only detaches the edge from the body; deleting it is left to the caller, who may still
  // look at it first.
  cut->lose();
  merge_vertex_list(
      vertices, [](EDGE*, EDGE*) { return false; }, removed);
  EXPECT_TRUE(removed.empty());
  merge_vertex_list(vertices, nullptr, removed);
  EXPECT_EQ(removed.count(), 2);
  EXPECT_EQ(face_at(body.get(), {5, 5, 10}), top);
  EXPECT_EQ(counts(body.get()), (std::array<std::size_t, 4>{6, 6, 12, 8}));
  EXPECT_TRUE(is_valid(body.get()));
}

TEST_F(Euler, MergingTheHalvesOfARingLeavesNoEdge) {
  // The profile is a circle of radius 2 in two arcs, which sweep out two faces meeting in two
  // rings. Merged, they are a whole torus, a face that needs no loop.
  owned_body const body = shape_from("revolve 360 8 0 via 10 -2 12 0 via 10 2");
  merge_redundant_topology(body.get());
  EXPECT_EQ(counts(body.get()), (std::array<std::size_t, 4>{1, 0, 0, 0}));
}

TEST_F(Euler, ShortEdgesCollapseIntoTolerantVertices) {
  // The last two points are 1e-4 apart, so the roof has a tiny ridge, which is the only edge below
  // 1e-3.
  owned_body const body = shape_from("hull 0 0 0 9 0 0 0 9 0 9 9 0 4 4 5 4.0001 4 5");
  ENTITY_LIST edges, vertices;
  detect_short_edges(body.get(), edges, 1e-3);
  ASSERT_EQ(edges.count(), 1);
  replace_edge_with_tvertex(edges, vertices);
  // With the ridge gone this is a pyramid on a square: five faces, eight edges, five vertices.
  EXPECT_EQ(counts(body.get()), (std::array<std::size_t, 4>{5, 5, 8, 5}));
  EXPECT_TRUE(is_valid(body.get()));
  double tolerance = 0;
  EXPECT_TRUE(find_max_tolerance(body.get(), tolerance));
  // One vertex halfway between the two old ones has to reach 5e-5 to either side. The volume is
  // that of the pyramid, 81 * 5 / 3 = 135.
  EXPECT_NEAR(tolerance, 5e-5, 1e-5);
  EXPECT_NEAR(body_volume(body.get()), 135, 1e-2);
}

TEST_F(Euler, TolerantEdgesSplitMergeAndTurnBack) {
  owned_body const body = shape_from(wavy_slab);
  // Made tolerant before the split, so the pieces come from a tolerant edge and the merge has to
  // deal with tolerant ones.
  for (EDGE* edge : edges_of(body.get())) split(replace_edge_with_tedge(edge, 1e-4), 0.4);
  EXPECT_TRUE(is_valid(body.get()));
  merge_redundant_topology(body.get());
  EXPECT_EQ(edges_of(body.get()).size(), 12u);
  for (EDGE* edge : edges_of(body.get())) replace_tedge_with_edge(edge);
  for (VERTEX* vertex : vertices_of(body.get())) replace_tvertex_with_vertex(vertex);
  // Both edges and vertices have to be turned back, as either kind alone could still carry a
  // tolerance.
  EXPECT_FALSE(is_tolerant(body.get()));
  EXPECT_TRUE(is_valid(body.get()));
}

}  // namespace

}  // namespace qel
