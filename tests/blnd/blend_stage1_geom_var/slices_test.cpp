// The slices of variable-radius rounds: what makes one bad, and finding one from a contact on an edge.
#include <gtest/gtest.h>

#include "blnd/blend_stage1_geom_var/cross_section_relaxation.hpp"
#include "blnd/blend_stage1_geom_var/slice_checks.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {
namespace {

TEST(Slices, FindWhereTheRadiusDips) {
  struct dip {
    double r0, s0, r1, s1;
    std::optional<double> at;
  };
  dip const cases[] = {
      {-0.1, 5.0, 1.0, 5.0, QELresnor},  // already negative
      {1.0, 0.0, -0.1, 0.0, 1.0 - QELresnor},
      {1.0, 1.0, 1.0, 1.0, std::nullopt},   // only rises
      {1.0, -4.0, 1.0, 4.0, 0.5},           // touches zero
      {1.0, -1.0, 1.0, 1.0, std::nullopt},  // stays well above
      {2.0, -12.0, 1.0, 6.0, 0.5},
  };
  for (dip const& each : cases) {
    std::optional<double> const found = neg_cubic(0.0, each.r0, each.s0, 1.0, each.r1, each.s1);
    ASSERT_EQ(found.has_value(), each.at.has_value()) << each.r0 << " " << each.s0;
    if (found) {
      EXPECT_NEAR(*found, *each.at, 0.1) << each.r0 << " " << each.s0;
    }
  }
}

// Along the x-parallel edge of a block, where the radius is 1 + x / 10. An oblique line on the top carries one contact.
TEST(Slices, RelaxOntoACurveAcrossASupport) {
  plane const top({0.0, 0.0, 20.0}, {0.0, 0.0, 1.0}), front({0.0, 0.0, 0.0}, {0.0, -1.0, 0.0});
  straight const edge({0.0, 0.0, 20.0}, {1.0, 0.0, 0.0}), oblique({5.0, 0.0, 20.0}, {0.5, 1.0, 0.0});
  BOUNDED_SURFACE const held(&top, top.param_range()), free(&front, front.param_range());
  BOUNDED_CURVE const across(&oblique, QELinterval(0.0, 5.0)), along(&edge, QELinterval(0.0, 20.0));
  var_rad_two_ends law(1.0, 3.0);
  law.set_param_range(0.0, 20.0);

  SVEC constrained(&held), other(&free);
  constrained.relax({5.0, 1.0, 20.0});
  other.relax({5.0, 0.0, 19.0});
  CVEC contact(&across, 1.0), defining(&along, 5.0);
  VB_RELAX relaxation(constrained, other, contact, defining, law, law, true);
  ASSERT_TRUE(relaxation.relax());
  double const v = 5.5 / 0.95;
  EXPECT_NEAR(relaxation.param(), v, QELresabs);
  EXPECT_TRUE(relaxation.av_pos() == QELposition(v, 1.0 + 0.1 * v, 19.0 - 0.1 * v));
  EXPECT_TRUE(other.P() == QELposition(v, 0.0, 19.0 - 0.1 * v));
}

}  // namespace
}  // namespace qel
