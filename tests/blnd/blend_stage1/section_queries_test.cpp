// What is asked of the ends of a section, of the edges that they lie on and of the blends there.
#include <gtest/gtest.h>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1/section_coincidence.hpp"
#include "blnd/blend_stage1/src/vertex_edge_geometry.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/support/shapes.hpp"

namespace qel {
namespace {

// The upright edge at (10, 0) is smooth, and the one at the origin turns by a right angle.
TEST(section_queries, tell_smooth_edges_from_creases) {
  owned_body const body = shape_from("prism 0 10 0 0 10 0 via 15 5 10 10 0 10");
  EDGE* const crease = sharp_edge_at(body.get(), {0, 0, 5});
  EDGE* smooth = nullptr;
  for (COEDGE* coedge : {crease->coedge(), crease->coedge()->partner()}) {
    EDGE* const opposite = coedge->next()->next()->edge();
    if (!is_sharp(opposite)) smooth = opposite;
  }
  ASSERT_TRUE(smooth);
  for (EDGE* edge : {crease, smooth}) {
    intercept const middle(edge->coedge(), edge_mid_pos(edge), edge->param_range().mid_pt(), {}, false);
    EXPECT_EQ(smooth_intercept(middle), edge == smooth);
    double angle = 0.0, gap = 0.0;  // The angle is measured by its sine.
    EXPECT_TRUE(check_incpt(middle, angle, gap));
    EXPECT_NEAR(angle, edge == smooth ? 0.0 : 1.0, QELresnor);
    EXPECT_EQ(gap, 0.0);
  }
  double unused = 0.0;
  EXPECT_FALSE(check_incpt({}, unused, unused));

  EXPECT_EQ(size_of_blend(crease->coedge(), at_start), 0.0);
  new ATTRIB_CONST_ROUND(crease, 1.5);
  EXPECT_EQ(size_of_blend(crease->coedge(), at_start), 1.5);
}

TEST(section_queries, follow_left_springs_backwards) {
  straight const spring({1, 0, 0}, {1, 0, 0});
  EXPECT_TRUE(same_point(find_lateral_point(/*left=*/false, spring, 2), {3, 0, 0}));
  EXPECT_TRUE(same_point(find_lateral_point(/*left=*/true, spring, 2), {-1, 0, 0}));
}

}  // namespace
}  // namespace qel
