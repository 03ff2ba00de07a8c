// Tubes round edges, and edges drawn beside others.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/support/shapes.hpp"
#include "tvx/extended_blending.hpp"

namespace qel {
namespace {

using std::numbers::pi;

// Checks tubes laid round edges, the curves in which a tube meets a body, and edges drawn beside
// others, mostly against areas and volumes worked out by hand. Each test starts from a block with
// sides of 10 or puts another shape in its place, and picks edges by a nearby point. A tube may be
// sliced against the body into a graph, whose edges are imprinted and then serve as holdlines; a
// projected edge can serve in the same way. The bodies that come back through pointers are given
// owners, so that they go when the test ends.
class edge_tools : public testing::Test {
 protected:
  // Takes the edges by value, so changes to the list do not reach the caller. Its expectations do
  // not stop the test, hence the empty owner when no tube was made.
  owned_body tube_round(ENTITY_LIST edges, double radius) {
    BODY* tube = nullptr;
    outcome const made = api_tvk_edge_offset(body.get(), radius, edges, tube);
    EXPECT_TRUE(made.ok()) << made.message();
    if (!tube) return {};
    EXPECT_TRUE(check_body_validity(tube).ok()) << check_body_validity(tube);
    return owned_body(tube);
  }
  static double area(BODY const* sheet) {
    double total = 0.0;
    for (FACE const* face : faces_of(sheet)) total += face_area(face);
    return total;
  }

  // Declared before the body, so it is set up first and destroyed last.
  scenarios::extended_library library;
  owned_body body = shape_from("block 0 0 0 10 10 10");
};

TEST_F(edge_tools, a_tube_runs_on_straight_beyond_an_edge) {
  owned_body const tube = tube_round({sharp_edge_at(body.get(), {5, 0, 10})}, 2);
  EXPECT_EQ(faces_of(tube.get()).size(), 3U);
  EXPECT_EQ(edges_of(tube.get()).size(), 4U);
  // The edge is 10 long and the tube goes on for 2 past either end, which makes 14. Only the side
  // counts: the three pieces in a row are bounded by four circles, with no caps.
  EXPECT_NEAR(area(tube.get()), 2 * pi * 2 * 14, 1e-4);
}

// Each edge goes on straight beside a face that is missing.
TEST_F(edge_tools, a_tube_ends_where_the_boundary_of_a_sheet_begins) {
  // The extra outline point at (5, 0) divides the front in two, so open removes only the half from
  // x = 5 to x = 10.
  body = shape_from("prism 0 10 0 0 5 0 10 0 10 10 0 10; open 7.5 0 5");
  for (double const z : {0.0, 10.0}) {
    ENTITY_LIST edges{sharp_edge_at(body.get(), {2.5, 0, z})};
    // An edge without a partner bounds the hole left by the missing face. These join the list
    // after the sharp edge, which is the remaining 5 of the front's top or bottom.
    for (EDGE* edge : edges_of(body.get())) {
      if (!edge->coedge()->partner()) edges.add(edge);
    }
    EXPECT_EQ(faces_of(tube_round(edges, 1).get()).size(), 3U);
  }
}

TEST_F(edge_tools, a_wire_slices_nothing) {
  EDGE const* const edge = sharp_edge_at(body.get(), {5, 0, 10});
  BODY *wire = nullptr, *graph = nullptr;
  ASSERT_TRUE(api_fafa_int(edge->coedge()->face(), edge->coedge()->partner()->face(), wire).ok());
  owned_body const owned_wire(wire);
  EXPECT_EQ(api_tvk_slice(wire, body.get(), graph).error_number(), BOOL_NOT_SOLID);
}

// The lines in which it meets the faces bound the round of its radius.
TEST_F(edge_tools, a_tube_draws_holdlines) {
  EDGE* const edge = sharp_edge_at(body.get(), {5, 0, 10});
  owned_body const tube = tube_round({edge}, 2);
  BODY* graph = nullptr;
  ASSERT_TRUE(api_tvk_slice(tube.get(), body.get(), graph).ok());
  owned_body const owned_graph(graph);
  ENTITY_LIST const met(edges_of(graph));
  outcome const drawn = api_tvk_imprint(graph, met);
  EXPECT_TRUE(drawn.ok()) << drawn.message();
  EXPECT_TRUE(check_body_validity(body.get()).ok()) << check_body_validity(body.get());
  // Two lines divide the top and the front, and two arcs divide the end faces, which the tube runs
  // through: 6 + 4 = 10.
  EXPECT_EQ(faces_of(body.get()).size(), 10U);
  std::vector<EDGE*> const edges = edges_of(body.get());
  // An imprinted edge has the same plane on both sides, so the first edge that is not sharp is one
  // of those just drawn.
  EXPECT_TRUE(api_blend_holdline({edge}, {*std::ranges::find_if_not(edges, is_sharp)}, /*find_smooth_bl=*/true,
                                 /*find_smooth_hl=*/true)
                  .ok());
  // A round of radius 2 takes 2 * 2 - pi off the square corner of the section, along a length of
  // 10.
  EXPECT_NEAR(body_volume(body.get()), 1000 - (4 - pi) * 10, 1e-4);
}

TEST_F(edge_tools, a_tube_closes_round_a_rim) {
  body = shape_from("cylinder 0 0 0 0 0 10 5");
  owned_body const tube = tube_round({sharp_edge_at(body.get(), {5, 0, 10})}, 2);
  EXPECT_EQ(faces_of(tube.get()).size(), 1U);
  // A closed rim has no ends to run on from, so the tube is one whole torus with radii 5 and 2, of
  // area 4 * pi * pi * 5 * 2.
  EXPECT_NEAR(area(tube.get()), 4 * pi * pi * 5 * 2, 1e-6);
}

TEST_F(edge_tools, a_tube_keeps_its_distance_from_a_marched_edge) {
  body = shape_from("cylinder 0 0 -10 0 0 10 5; cylinder 0 0 0 12 0 0 3; unite");
  // The point lies on both cylinders, as 4 * 4 + 3 * 3 = 25 and 3 * 3 + 0 * 0 = 9, and so on the
  // curve where they meet.
  EDGE const* const rim = sharp_edge_at(body.get(), {4, 3, 0});
  owned_body const tube = tube_round({const_cast<EDGE*>(rim)}, 0.5);
  surface const& shape = faces_of(tube.get()).front()->geometry()->equation();
  QELpar_box const range = shape.param_range();
  for (int i = 0; i < 40; ++i) {
    // The two parameters advance at different rates, so 40 points cover the tube both around and
    // along without a nested loop.
    QELpar_pos const uv(range.u_range().interpolate(i % 7 / 7.0), range.v_range().interpolate(i / 40.0));
    QELposition const point = shape.eval_position(uv);
    QELposition foot;
    rim->geometry()->equation().point_perp(point, foot);
    EXPECT_NEAR(distance(point, foot), 0.5, QELresabs);
  }
}

TEST_F(edge_tools, follow_a_smooth_chain) {
  body = shape_from("prism 0 3 0 0 10 0 10 7 via 9.1213203435596424 9.1213203435596424 7 10 0 10");
  // Edges are still picked in the unscaled coordinates, while the distances passed to the calls
  // are in scaled ones: a radius of 2 is 1 in the body's own measure.
  body->set_transform(new TRANSFORM(scale_transf(2)));
  // The arc, the back and the right side join smoothly. The front edge, given third, meets them
  // only at a corner, and one edge is left in the list afterwards.
  QELposition const along[] = {{9.12, 9.12, 3}, {3, 10, 3}, {5, 0, 3}, {10, 3, 3}};
  ENTITY_LIST edges;
  for (QELposition const& point : along) edges.add(sharp_edge_at(body.get(), point));
  BODY* tube = nullptr;
  ASSERT_TRUE(api_tvk_edge_offset(body.get(), 2, edges, tube).ok());
  owned_body const owned_tube(tube);
  EXPECT_TRUE(check_body_validity(tube).ok()) << check_body_validity(tube);
  EXPECT_EQ(edges.iteration_count(), 1);
  // Three edges of the chain and a straight piece at either end.
  EXPECT_EQ(faces_of(tube).size(), 5U);
  // Straight on from either end of the chain to 1 beyond the box.
  EXPECT_NEAR(area(tube), 2 * pi * (2 * 8 + 1.5 * pi), 1e-4);

  EDGE* const side = sharp_edge_at(body.get(), {3, 10, 3});
  // Says whether the top lies to the left of the edge in the edge's own direction. The coedge
  // found may belong to the top or to the side face, and may run with the edge or against it;
  // changing either one flips the answer, so comparing the two gives it in all four cases.
  bool const left = (coedge_mid_norm(side->coedge()).z() > 0.5) == (side->coedge()->sense() == FORWARD);
  ASSERT_TRUE(api_tvk_edge_project(body.get(), side, true, 2, left, {0, 0, 1}).ok());
  EXPECT_TRUE(check_body_validity(body.get()).ok()) << check_body_validity(body.get());
  std::vector<FACE*> const faces = faces_of(body.get());
  EXPECT_EQ(faces.size(), 8U);
  // The line runs 1 inside the top along the whole chain, so the inner part is 9 by 9 with a
  // corner of radius 2: 81 - (4 - pi) = 77 + pi. The division brings the seven faces to eight.
  EXPECT_TRUE(std::ranges::any_of(faces, [](FACE* face) { return std::fabs(face_area(face) - (77 + pi)) < 0.01; }));
}

TEST_F(edge_tools, refuse_what_cannot_be) {
  body = shape_from("cylinder 0 0 0 0 0 10 5");
  EDGE* const rim = sharp_edge_at(body.get(), {5, 0, 10});
  double const none = std::numeric_limits<double>::quiet_NaN(), endless = std::numeric_limits<double>::infinity();
  // Counted once the body stands, so that the same count at the end shows that the refused calls
  // left nothing behind.
  int const entities = live_entity_count();
  BODY* tube = nullptr;
  // A tube of radius 6 would be wider than the rim's own radius of 5.
  for (double const distance : {0.0, -1.0, 6.0, none, endless}) {
    ENTITY_LIST edges{rim};
    EXPECT_FALSE(api_tvk_edge_offset(body.get(), distance, edges, tube).ok()) << distance;
  }
  ENTITY_LIST nothing;
  EXPECT_FALSE(api_tvk_edge_offset(body.get(), 1, nothing, tube).ok());
  {
    // The body is destroyed at the end of this block, so the list is left with an entry for an
    // edge that is gone. The good rim added next must not hide it.
    owned_body const gone = shape_from("cylinder 0 0 0 0 0 10 5");
    nothing.add(edges_of(gone.get()));
  }
  nothing.add(rim);
  EXPECT_EQ(api_tvk_edge_offset(body.get(), 1, nothing, tube).error_number(), API_NULL_ENTITY);
  for (bool const left : {false, true}) {
    for (double const distance : {6.0, 100.0, none, endless}) {
      EXPECT_FALSE(api_tvk_edge_project(body.get(), rim, true, distance, left, {0, 0, 1}).ok()) << distance;
    }
    // The distance of 1 is less than the rim's radius, which leaves the direction as the reason to
    // refuse: first of no length, then not finite.
    EXPECT_FALSE(api_tvk_edge_project(body.get(), rim, true, 1, left, {}).ok());
    EXPECT_FALSE(api_tvk_edge_project(body.get(), rim, true, 1, left, {none, 0, endless}).ok());
  }
  EXPECT_EQ(tube, nullptr);
  EXPECT_EQ(live_entity_count(), entities);
}

TEST_F(edge_tools, an_edge_is_drawn_at_a_distance_from_another) {
  struct drawing {
    char const* shape;
    QELposition edge;
    double (*distance)(QELposition const&);  // from that edge, as seen from above
  };
  auto const from_front = [](QELposition const& point) { return point.y(); };
  auto const from_rim = [](QELposition const& point) { return 5 - std::hypot(point.x(), point.y()); };
  drawing const drawings[] = {{"cylinder 0 0 0 0 0 10 5", {5, 0, 10}, from_rim},
                              {"slab 0 0 10 10 5 5 6 6 5 7 8 6 6 8 7 5 5 6 5 4", {5, 0, 5.6}, from_front},
                              {"block 0 0 0 10 10 10", {5, 0, 10}, from_front}};
  QELtransf const placements[] = {rotate_transf(1, {1, 2, 3}) * scale_transf(4) * translate_transf({7, -8, 9}), {}};
  // Only an edge with the top on both sides passes, which the edges of the original shape do not,
  // so exactly one must be found after drawing.
  auto const on_top = [](EDGE const* edge) {
    return std::ranges::all_of(
        faces_of(edge), [&](FACE const* face) { return sg_get_face_normal(face, edge_mid_pos(edge)).z() > 0.5; });
  };
  for (drawing const& each : drawings) {
    for (QELtransf const& placement : placements) {
      SCOPED_TRACE(each.shape);
      body = shape_from(each.shape);
      double const volume = body_volume(body.get());
      EDGE* const edge = sharp_edge_at(body.get(), each.edge);
      COEDGE const* const coedge = edge->coedge();
      bool const left = (coedge_mid_norm(coedge).z() > 0.5) == (coedge->sense() == FORWARD);
      // The volume, the edge and the side are taken before the body is placed, in the shape's own
      // coordinates.
      body->set_transform(new TRANSFORM(placement));
      QELvector const up = QELvector(0, 0, 1) * placement;
      // This direction lies along the straight edges and in the plane of the cylinder's rim, so it
      // cannot stand for up. The refusal must leave the body fit for the next call.
      EXPECT_FALSE(api_tvk_edge_project(body.get(), edge, false, 1, left, QELvector(1, 0, 0) * placement).ok());
      // The distance grows with the placement's scale: 8 where it enlarges by 4, and 2 where it
      // does nothing. In the shape's own measure it is 2 both times.
      outcome const drawn = api_tvk_edge_project(body.get(), edge, false, 2 * placement.scaling(), left, up);
      EXPECT_TRUE(drawn.ok()) << drawn.message();
      EXPECT_TRUE(check_body_validity(body.get()).ok()) << check_body_validity(body.get());
      // With the placement gone, the checks below can use the plain coordinates in which the
      // shapes and the two distance functions are written.
      body->set_transform(nullptr);
      EXPECT_NEAR(body_volume(body.get()), volume, 1e-9 * volume);
      std::vector<EDGE*> edges = edges_of(body.get());
      ASSERT_EQ(std::ranges::count_if(edges, on_top), 1);
      EDGE* const beside = *std::ranges::find_if(edges, on_top);
      for (double const share : {0.0, 0.1, 0.33, 0.5, 0.8, 1.0}) {
        EXPECT_NEAR(each.distance(edge_param_pos(beside, beside->param_range().interpolate(share))), 2, QELresfit);
      }
      // Only the block, last in the list, goes on to be rounded, since the volume expected below
      // is that of a straight edge between square faces.
      if (&each != std::end(drawings) - 1) continue;
      EXPECT_TRUE(api_blend_holdline({edge}, {beside}, /*find_smooth_bl=*/true, /*find_smooth_hl=*/true).ok());
      EXPECT_NEAR(body_volume(body.get()), 1000 - (4 - pi) * 10, 1e-4);
    }
  }
}

}  // namespace
}  // namespace qel
