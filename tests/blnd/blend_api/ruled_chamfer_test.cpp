/*
 * Chamfers a rim so that one face becomes a spline, then checks how missing curves on that face's
 * straight edges are handled. The edges lose their geometry, complete_face must then refuse the
 * face, and add_straight_cross_curves must make it complete again. The order matters, since the
 * first successful complete_face shows that the later refusal comes from the missing curves alone.
 */
#include <gtest/gtest.h>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/degenerate_faces.hpp"
#include "blnd/blending.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

TEST(ruled_chamfer, missing_cross_curves_are_filled_with_lines) {
  scenarios::started_library const library;
  owned_body const body =
      shape_from("prism -10 10 0 0 10 0 via 13 1 15 5 15 15 0 15; block -40 -40 0 40 40 40; rotate 0 1 0 10; subtract");
  ENTITY_LIST rim;
  ASSERT_TRUE(api_smooth_edge_seq(sharp_edge_at(body.get(), {5, 0, -1}), rim).ok());
  ASSERT_TRUE(api_chamfer_edges(rim, 1).ok());
  std::vector<FACE*> const faces = faces_of(body.get());
  auto const ruled = std::ranges::find_if(faces, is_SPLINE, &FACE::geometry);
  ASSERT_NE(ruled, faces.end());

  // This mark is never fixed; it only supplies the attribute that complete_face takes as its
  // second argument.
  EDGE* other = sharp_edge_at(body.get(), {5, 0, -10});
  ASSERT_TRUE(api_set_const_chamfers({other}, 1, 1).ok());
  EXPECT_TRUE(complete_face(*ruled, find_ffblend_attrib(other)));
  for (COEDGE* coedge : coedges_of(*ruled)) {
    if (!is_linear_edge(coedge->edge())) continue;
    new ATT_BL_SEG(coedge);
    coedge->edge()->set_geometry(nullptr);
  }
  EXPECT_FALSE(complete_face(*ruled, find_ffblend_attrib(other)));

  add_straight_cross_curves(*ruled);
  EXPECT_TRUE(complete_face(*ruled, find_ffblend_attrib(other)));
  EXPECT_TRUE(check_body_validity(body.get()).ok()) << check_body_validity(body.get());
}

}  // namespace

}  // namespace qel
