/*
 * Puts a concurrent round or chamfer on one edge of a small body and checks the record from which
 * its march starts. Each row of the table gives a body, a point that picks the edge, the sizes,
 * and the convexity and kind to expect. The test sets the mark through the api, takes the
 * attribute from started() and compares its march record and first slice with the row. Rows of
 * kind marched_blend skip the checks of analytic surface, spine and springs.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "tests/blnd/blend_attrib_concurrent/concurrent_edge.hpp"

namespace qel {

namespace {

struct start_case {
  char const* name;
  char const* shape;
  QELposition edge;
  double left, right;  // A round when they are the same.
  // This flag alone chooses the call: ConeRimChamfer has sizes 1.5 and 1.5 and is still a chamfer.
  // Without the flag just `left` is passed as the radius, while the check of side 0 reads `right`,
  // so a round must give both alike.
  bool chamfer;
  blend_convexity convexity;
  analytic_blend_kind kind;
};

// After the angle come pairs of radius and height: 12 wide up to height 10, narrowing to 6 at
// height 18, then straight up to 30. The shoulder rows pick the circles at (12, 10), which is
// convex, and (6, 18), which is concave.
char const* const tapered = "revolve 360 0 0 12 0 12 10 6 18 6 30 0 30";

// Each point must lie on its edge: in FlatOnAShaft 6² + 8² = 10², so (6, 8, 10) is on both the
// shaft and the flat. SlantedRim is marched because its tilted plane cuts the cylinder in an
// ellipse. LowStep has a wall of 13 - 10 = 3, lower than the radius 5, so the ball cannot touch it
// tangentially.
start_case const cases[] = {
    {"BlockEdge", "block 0 0 0 10 10 10", {5, 0, 10}, 2, 2, false, blend_is_convex, analytic_cylinder},
    {"InnerEdge",
     "prism 0 10 0 0 20 0 20 10 10 10 10 20 0 20",
     {10, 10, 5},
     2,
     2,
     false,
     blend_is_concave,
     analytic_cylinder},
    {"UnequalChamfer", "block 0 0 0 10 10 10", {5, 0, 10}, 1, 3, true, blend_is_convex, analytic_plane},
    {"CylinderRim", "cylinder 0 0 0 0 0 10 10", {10, 0, 10}, 2, 2, false, blend_is_convex, analytic_torus},
    {"BossRoot",
     "block 0 0 0 30 30 5; cylinder 15 15 2 15 15 15 5; unite",
     {20, 15, 5},
     2,
     2,
     false,
     blend_is_concave,
     analytic_torus},
    {"ShoulderTop", tapered, {12, 0, 10}, 3, 3, false, blend_is_convex, analytic_torus},
    {"ShoulderRoot", tapered, {6, 0, 18}, 3, 3, false, blend_is_concave, analytic_torus},
    {"ConeRimChamfer", "cone 0 0 0 0 0 12 10 5", {5, 0, 12}, 1.5, 1.5, true, blend_is_convex, analytic_cone},
    {"FlatOnAShaft",
     "cylinder 0 0 0 0 0 20 10; block 6 -20 -1 20 20 21; subtract",
     {6, 8, 10},
     2,
     2,
     false,
     blend_is_convex,
     analytic_cylinder},
    {"SlantedRim",
     "cylinder 0 0 -20 0 0 20 10; block -30 -30 0 30 30 40; rotate 0 1 0 20; subtract",
     {0, 10, 0},
     2,
     2,
     false,
     blend_is_convex,
     marched_blend},
    {"LowStep",
     "prism 0 30 0 0 60 0 60 10 30 10 30 13 0 13",
     {30, 10, 15},
     5,
     5,
     false,
     blend_is_concave,
     marched_blend},
};

using ConcurrentStart = concurrent_edge<start_case>;

// The ball touches both supports, and the surface and curves known beforehand pass through its section.
TEST_P(ConcurrentStart, RestsTheBallOnBothSupports) {
  start_case const& given = GetParam();
  ASSERT_TRUE((given.chamfer ? api_set_const_chamfers({edge()}, given.left, given.right)
                             : api_set_const_rounds({edge()}, given.left))
                  .ok());
  ATTRIB_CONC_BLEND const* const blend = started();
  // Everything below reads through this pointer, so a null one has to end the test here.
  ASSERT_TRUE(blend);

  march_record const& march = *blend->march();
  blend_slice const& slice = *march.first_slice;
  EXPECT_EQ(march.convexity, given.convexity);
  EXPECT_EQ(march.analytic_kind, given.kind);
  for (int const side : {0, 1}) {
    // The sizes are crossed: side 0 is held to `right` and side 1 to `left`. UnequalChamfer, with
    // 1 and 3, expects a distance of 3 on side 0 and of 1 on side 1.
    double const radius = side == 0 ? given.right : given.left;
    EXPECT_NEAR(distance(slice.spine_pos, slice.get_spring_pos(side)), radius, QELresabs);
    // Leaves before the analytic pointers are followed, since a marched blend is not expected to
    // have them.
    if (given.kind == marched_blend) continue;
    EXPECT_TRUE(march.analytic_surface->test_point_tol(slice.get_spring_pos(side)));
    EXPECT_TRUE(march.analytic_spring[side]->test_point_tol(slice.get_spring_pos(side)));
    // Lying on the curve is not enough: a positive product means that the spring curve also runs
    // the same way as the spine.
    EXPECT_GT(march.analytic_spring[side]->point_direction(slice.get_spring_pos(side)) % slice.get_spine_dir(), 0.0);
  }
  if (given.kind != marched_blend) {
    EXPECT_TRUE(march.analytic_spine->test_point_tol(slice.spine_pos));
  }
}

INSTANTIATE_TEST_SUITE_P(Blends, ConcurrentStart, testing::ValuesIn(cases),
                         [](auto const& given) { return std::string(given.param.name); });

}  // namespace

}  // namespace qel
