// What a blend will look like, before it is made.
#include <gtest/gtest.h>

#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

constexpr char const* block = "block 0 0 0 10 10 10";

class previews : public testing::Test {
  scenarios::started_library library_;
};

TEST_F(previews, a_preview_lies_near_the_blend_and_leaves_the_body) {
  struct {
    char const* shape;
    QELposition on_edge;
    bool chamfer;
    // How far the preview may lie from the real blend. A chamfer between planes is flat and must
    // agree closely, while a round may be shown by an approximation.
    double near;
  } const cases[] = {
      {block, {5, 0, 10}, false, 0.02},
      {block, {5, 0, 10}, true, 1e-6},
      {"cylinder 0 0 0 0 0 10 5", {5, 0, 10}, false, 0.02},
      {"cylinder 0 0 -10 0 0 10 5; cylinder 0 0 0 12 0 0 3; unite", {5, 0, 3}, false, 0.03},
  };
  for (auto const& tried : cases) {
    SCOPED_TRACE(tried.shape);
    owned_body const body = shape_from(tried.shape);
    ENTITY_LIST const edges{sharp_edge_at(body.get(), tried.on_edge)};
    ASSERT_OK(tried.chamfer ? api_set_const_chamfers(edges, 1, 2) : api_set_const_rounds(edges, 1));
    // Measured before the preview, so that the check after it shows the body was not cut.
    double const volume = body_volume(body.get());
    BODY* made = nullptr;
    ENTITY_LIST failed;
    ASSERT_OK(api_preview_blends(body.get(), made, edges, failed));
    owned_body const preview(made);
    EXPECT_TRUE(failed.empty());
    ASSERT_EQ(faces_of(made).size(), 1u);
    EXPECT_EQ(edges_of(made).size(), 4u);
    expect_solid(body, volume);

    // The faces are noted before the fix, so the blend can be found as the one face that is not
    // among them.
    ENTITY_LIST const old_faces(faces_of(body.get()));
    ASSERT_OK(api_fix_blends(edges));
    std::vector<FACE*> const faces = faces_of(body.get());
    FACE const* const blend = *std::ranges::find_if(faces, [&](FACE* face) { return !old_faces.contains(face); });
    surface const& shown = faces_of(made).front()->geometry()->equation();
    for (double const u : {0.0, 0.3, 0.5, 1.0}) {
      for (double const v : {0.0, 0.17, 0.6}) {
        QELpar_pos const uv(u, shown.param_range_v().interpolate(v));
        QELposition const point = shown.eval_position(uv);
        EXPECT_LT(distance(blend->geometry()->equation().find_foot(point).point, point), tried.near);
        // A cosine above 0.99 allows about 8 degrees, and it also fails if the preview faces the
        // wrong way.
        EXPECT_GT(dot(shown.eval_normal(uv), sg_get_face_normal(blend, point)), 0.99);
      }
    }
  }
}

TEST_F(previews, a_ball_that_finds_no_place_has_no_preview_and_no_cross_curve) {
  // The cut leaves the part with x below 3, and its edge lies at y = 4 since 9 + 16 = 25. A ball
  // of 4.5 inside would need its centre at x = -1.5, yet only 0.5 from the axis, so there is no
  // place for it.
  owned_body const body = shape_from("cylinder 0 0 0 0 0 30 5; block 3 -9 -1 9 9 31; subtract");
  ENTITY_LIST const edges{sharp_edge_at(body.get(), {3, 4, 15})};
  ASSERT_OK(api_set_const_rounds(edges, 4.5));
  ATTRIB_BLEND* const round = find<ATTRIB_BLEND>(edges.first());
  BODY* made = nullptr;
  ENTITY_LIST failed;
  ASSERT_OK(api_preview_blends(body.get(), made, edges, failed));
  owned_body const preview(made);
  // The preview call itself succeeds, and the list receives the mark that failed, not its edge.
  EXPECT_EQ(failed.first(), round);
  std::unique_ptr<curve> arc;
  double const middle = static_cast<EDGE*>(edges.first())->param_range().mid_pt();
  EXPECT_EQ(api_make_blend_cross_curve(round, middle, arc).error_number(), BL_BLEND_TOO_BIG);
}

TEST_F(previews, a_lost_preview_is_refused_and_one_list_serves_for_both) {
  owned_body const body = shape_from(block);
  ENTITY_LIST edges{sharp_edge_at(body.get(), {5, 0, 10})};
  ASSERT_OK(api_set_const_rounds(edges, 1));
  BODY* made = nullptr;
  // The list is read as the edges to show and then refilled with the failures, so it comes back
  // empty here.
  ASSERT_OK(api_preview_blends(body.get(), made, edges, edges));
  EXPECT_EQ(faces_of(made).size(), 1u);
  EXPECT_TRUE(edges.empty());
  ASSERT_OK(api_del_entity(made));
  EXPECT_EQ(api_preview_blends(body.get(), made, edges, edges).error_number(), API_NULL_ENTITY);
}

TEST_F(previews, the_cross_curve_of_a_round_is_its_arc) {
  owned_body const body = shape_from(block);
  EDGE* const edge = sharp_edge_at(body.get(), {5, 0, 10});
  ASSERT_OK(api_set_const_rounds({edge}, 2));
  std::unique_ptr<curve> arc;
  // The arc has radius 2 about (5, 2, 8) and is measured by angle. It starts on the left face, and
  // halfway, at pi / 4, it is sqrt(2) from the centre in both y and z.
  ASSERT_OK(api_make_blend_cross_curve(find<ATTRIB_BLEND>(edge), edge->param_range().mid_pt(), arc));
  EXPECT_NEAR(arc->param_range().length(), QEL_PI / 2, 1e-9);
  EXPECT_EQ(arc->eval_position(QEL_PI / 4), QELposition(5, 2 - std::sqrt(2.0), 8 + std::sqrt(2.0)));
  EXPECT_TRUE(side_coedge(edge, left_side)->face()->geometry()->equation().test_point_tol(arc->eval_position(0)));
}

}  // namespace

}  // namespace qel
