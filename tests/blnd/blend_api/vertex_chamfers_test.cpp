// Vertices cut off or filled by planes, and flats on faces.
#include <gtest/gtest.h>

#include "blnd/blending.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

class vertex_chamfers : public testing::Test {
  scenarios::started_library library_;
};

TEST_F(vertex_chamfers, a_corner_is_cut_through_points_on_its_edges) {
  owned_body const body = shape_from("block 0 0 0 10 10 10");
  VERTEX* const corner = vertex_at(body.get(), {10, 10, 10});
  // The order of the legs does not matter to the result: setbacks of 1, 2 and 3 along square edges
  // cut off 1 * 2 * 3 / 6 = 1 whichever leg gets which.
  std::vector<EDGE*> const legs = edges_around(corner);
  std::string const before = save_to_string(body.get());
  // The refusals come first, on the body that is chamfered later: 11 is longer than the edges of
  // 10, 0 cuts nothing, and the edge at (5, 0, 0) does not meet the corner.
  EXPECT_EQ(api_chamfer_vertex(corner, 11).error_number(), BL_CHAMFER_TOO_BIG);
  EXPECT_EQ(api_chamfer_vertex(corner, 0).error_number(), API_ZERO_OFFSET);
  EXPECT_EQ(api_chamfer_vertex(corner, 1, legs[0], 1, legs[1], 1, sharp_edge_at(body.get(), {5, 0, 0})).error_number(),
            BL_CHAMF_EDGE_ERR);
  // A setback of 6 would fit one corner, but two corners share each edge and 6 + 6 is more than
  // 10.
  EXPECT_EQ(api_chamfer_vertices(ENTITY_LIST(vertices_of(body.get())), 6).error_number(), BL_CHAMFER_TOO_BIG);
  EXPECT_EQ(save_to_string(body.get()), before);
  ASSERT_OK(api_chamfer_vertex(corner, 1, legs[0], 2, legs[1], 3, legs[2]));
  expect_solid(body, 999);
}

TEST_F(vertex_chamfers, vertices_of_all_kinds_are_chamfered) {
  double const tip = QEL_PI * 0.36 * 0.8 / 3;  // of a 3-4-5 cone, cut at 1 along its side
  // The dimple of a horn torus of radius 2, filled for a sixth of a turn round the tube.
  double const dimple = QEL_PI * (5 * std::sqrt(3.0) - 8 * QEL_PI / 3);
  struct {
    char const* shape;
    QELposition vertex;
    double offset;
    // Positive where the plane fills a hollow, negative where it cuts. Offset 3 at a square corner
    // gives 27 / 6 = 4.5. The pyramid's slanted edges are 9 long, so 4.5 halves them and takes an
    // eighth of its volume, 64 * 7 / 3.
    double change;
  } const cases[] = {
      {"block 0 0 0 10 10 10; block 5 5 5 11 11 11; subtract", {5, 5, 5}, 3, 4.5},
      {"hull -4 -4 0 4 -4 0 4 4 0 -4 4 0 0 0 7", {0, 0, 7}, 4.5, -64 * 7 / 24.0},
      {"cone 0 0 0 0 0 4 3 0", {0, 0, 4}, 1, -tip},
      {"cone 0 0 0 0 0 4 0 3", {0, 0, 0}, 1, -tip},
      {"block -5 -5 -2 5 5 4; cone 0 0 0 0 0 8 0 6; subtract", {0, 0, 0}, 1, tip},
      // The plane meets the top and front of the other tower too.
      {"prism 0 10 0 0 30 0 30 30 20 30 20 5 5 5 5 10 0 10", {5, 10, 10}, 3, -4.5},
      {"revolve 360 0 -2 4 -2 4 0 via 2 2 0 0", {0, 0, 0}, 2 * QEL_PI / 3, dimple},
  };
  for (auto const& tried : cases) {
    SCOPED_TRACE(tried.shape);
    owned_body const body = shape_from(tried.shape);
    double const volume = body_volume(body.get());
    ASSERT_OK(api_chamfer_vertices({vertex_at(body.get(), tried.vertex)}, tried.offset));
    expect_solid(body, volume + tried.change);
  }
}

TEST_F(vertex_chamfers, a_vertex_between_two_edges_is_chamfered) {
  // The block takes away the half with x < 0, which leaves the apex with two straight edges. The
  // test does not fix which plane they get: the volume has only to shrink.
  owned_body const body = shape_from("cone 0 0 0 0 0 4 3 0; block -4 -4 -1 0 4 5; subtract");
  double const volume = body_volume(body.get());
  VERTEX* const vertex = vertex_at(body.get(), {0, 0, 4});
  ASSERT_EQ(edges_around(vertex).size(), 2u);
  outcome const result = api_chamfer_vertex(vertex, 0.5);
  ASSERT_TRUE(result.ok()) << result.message();
  EXPECT_TRUE(check_body_validity(body.get()).ok());
  EXPECT_LT(body_volume(body.get()), volume);
}

// No plane across the rim is better than another. One with a corner, as where the hole passes the apex, has its plane.
TEST_F(vertex_chamfers, a_smooth_closed_edge_has_no_vertex_to_chamfer) {
  for (double const angle : {0.0, 1.0}) {
    owned_body const rod = shape_from("cylinder 0 0 0 0 0 10 5");
    owned_body const tip = shape_from("cone 0 0 0 0 0 10 5 0; cylinder 2 0 -1 2 0 11 2; intersect");
    // Found before the bodies are turned, while its coordinates are known; the pointer serves
    // afterwards.
    VERTEX* const corner = vertex_at(tip.get(), {0, 0, 10});
    for (owned_body const* body : {&rod, &tip}) transform_entity(body->get(), rotate_transf(angle, {1, 2, 3}));
    EXPECT_EQ(api_chamfer_vertex(vertices_of(rod.get()).front(), 1).error_number(), BL_CHAMFER_NOT_IMPL);
    ASSERT_OK(api_chamfer_vertex(corner, 0.5));
    EXPECT_TRUE(check_body_validity(tip.get()).ok());
  }
}

TEST_F(vertex_chamfers, flats_are_cut_and_filled) {
  // That plane meets each edge at sqrt(3) from the corner, so the piece is sqrt(3) cubed / 6.
  double const corner_piece = std::sqrt(3.0) / 2;  // behind a plane at 1 from the corner of a cube
  owned_body const body = shape_from("block 0 0 0 10 10 10; block 5 5 5 11 11 11; subtract");
  // No direction is given, and the volume wanted is that of a plane square to the diagonal. The
  // next call fills the inner corner with a piece of the same size, which brings back 875.
  ASSERT_OK(api_chamfer_vertex(vertex_at(body.get(), {0, 0, 0}), 1, QELvector()));
  expect_solid(body, 875 - corner_piece);
  ASSERT_OK(api_chamfer_vertex(vertex_at(body.get(), {5, 5, 5}), 1, QELvector(1, 1, 1)));
  expect_solid(body, 875);

  owned_body const bar = shape_from("cylinder 0 0 0 0 0 40 5");
  QELunit_vector const along(0, 0, 1);
  // The side of a cylinder is found under cone_type.
  FACE* const side = faces_of_kind(bar, cone_type).front();
  // Takes 10 off the end of a bar 40 long: 30 * 25 * pi remains.
  ASSERT_OK(api_make_flat_on_faces({0, 0, 40}, -10, &along, &side, 1, bar.get()));
  expect_solid(bar, 750 * QEL_PI);

  owned_body const ball = shape_from("sphere 0 0 0 5");
  // Without a direction or faces, a cap of height 1 goes from the ball: pi * (3 * 5 - 1) / 3 of
  // its 500 * pi / 3.
  ASSERT_OK(api_make_flat_on_faces({3, 0, 4}, -1, nullptr, nullptr, 0, ball.get()));
  expect_solid(ball, QEL_PI * (500 - 14) / 3);
}

}  // namespace

}  // namespace qel
