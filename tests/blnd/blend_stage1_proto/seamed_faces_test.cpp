// Faces that meet themselves in a seam.
#include <gtest/gtest.h>

#include "blnd/blending.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/body_builder.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"
#include "tests/support/spline_prism.hpp"

namespace qel {

namespace {

class seamed_faces : public testing::Test {
  scenarios::started_library library_;
};

TEST_F(seamed_faces, a_round_goes_all_the_way_round_a_face_with_a_seam) {
  double const w = std::sqrt(0.5), pi = std::numbers::pi;
  for (double const r : {5.0, 8.0}) {
    SCOPED_TRACE(r);
    // Nine control points with weights 1 and sqrt(0.5) in turn give an exact circle, which starts
    // and ends at (r, 0). The rim is picked at the opposite point, away from the seam.
    owned_body const body = seamed_prism(
        2, {{r, 0, 0}, {r, r, 0}, {0, r, 0}, {-r, r, 0}, {-r, 0, 0}, {-r, -r, 0}, {0, -r, 0}, {r, -r, 0}, {r, 0, 0}},
        {1, w, 1, w, 1, w, 1, w, 1}, {0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 4});
    expect_solid(body.get(), 10 * pi * r * r, 1e-4);
    outcome const result = api_blend_edges({sharp_edge_at(body.get(), {-r, 0, 10})}, 1.0);
    ASSERT_TRUE(result.ok()) << result.message();
    // The section cut off is a unit square less a quarter disc, carried round the axis. For r = 5
    // that takes 2 pi (4 * 0.2146 + 0.1667), about 6.44, from 785.40.
    expect_solid(body.get(), 10 * pi * r * r - 2 * pi * ((r - 1) * (1 - pi / 4) + 1.0 / 6), 1e-4);
  }
}

TEST_F(seamed_faces, both_rims_of_a_hole_with_a_seam_are_rounded) {
  owned_body const body = shape_from("block -5 -5 0 15 15 10; cylinder 5 5 -1 5 5 20 4; subtract");
  EDGE const* rim = sharp_edge_at(body.get(), {1, 5, 10});
  for (FACE* face : faces_of(rim)) {
    if (is_CONE(face->geometry())) sg_split_face_at_percent(face, false, 0.5);
  }
  ENTITY_LIST rims;
  // Collected after the split, so that the circular edges it leaves are the ones rounded.
  for (EDGE* edge : edges_of(body.get())) rims.add(is_elliptical_edge(edge) ? edge : nullptr);
  outcome const result = api_blend_edges(rims, 1.0);
  ASSERT_TRUE(result.ok()) << result.message();
  double const pi = std::numbers::pi;
  // The block less the hole is 4000 - 160 pi. These rounds widen the hole, so their centres lie at
  // radius 5 and the 1/6 is subtracted.
  expect_solid(body.get(), 4000 - 160 * pi - 4 * pi * (5 * (1 - pi / 4) - 1.0 / 6), 1e-4);
}

TEST_F(seamed_faces, a_sharp_seam_is_rounded_or_mitred_across) {
  struct request {
    QELposition edge;
    double volume;
  };
  // The unrounded teardrop has a volume of 1800. Its outline reaches x = 22.5, so the point (22,
  // 0) is nearest to the rims.
  for (auto const& [edge, volume] :
       {request{{0, 0, 5}, 1775.398214}, {{22, 0, 0}, 1756.724819}, {{22, 0, 10}, 1756.724819}}) {
    SCOPED_TRACE(edge.z());
    owned_body const teardrop =
        seamed_prism(3, {{0, 0, 0}, {30, -20, 0}, {30, 20, 0}, {0, 0, 0}}, {1, 1, 1, 1}, {0, 0, 0, 0, 1, 1, 1, 1});
    outcome const result = api_blend_edges({sharp_edge_at(teardrop.get(), edge)}, 2.0);
    EXPECT_TRUE(result.ok()) << result.message();
    expect_solid(teardrop.get(), volume, 1e-4);
  }
}

}  // namespace

}  // namespace qel
