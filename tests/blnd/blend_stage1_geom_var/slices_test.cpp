// The slices of variable-radius rounds: what makes one bad, and finding one from a contact on an edge.
#include <gtest/gtest.h>

#include "blnd/blend_stage1_geom_var/cross_section_relaxation.hpp"
#include "blnd/blend_stage1_geom_var/slice_checks.hpp"
#include "blnd/blend_stage1_geom_var/surface_construction.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {
namespace {

// Each case is a cubic over 0 to 1, given by its radius and slope at both ends. The answer is a
// place where it is not positive, or nothing.
TEST(Slices, FindWhereTheRadiusDips) {
  struct dip {
    double r0, s0, r1, s1;
    std::optional<double> at;
  };
  // With slopes -4 and 4 the radius is (1 - 2t)^2, zero at 0.5; with -1 and 1 it is 1 - t + t^2,
  // at least 0.75. The last case has 1.5 - 18/8 = -0.75 at the middle. With all four numbers 1 it
  // is 1 + t(1 - t)(1 - 2t), which stays above 0.9.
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
      // The tolerance is wide because a cubic that goes below zero does so over a stretch, not at
      // one point.
      EXPECT_NEAR(*found, *each.at, 0.1) << each.r0 << " " << each.s0;
    }
  }
}

// Along the x-parallel edge of a block, where the radius is 1 + x / 10. An oblique line on the top carries one contact.
TEST(Slices, RelaxOntoACurveAcrossASupport) {
  // The contact on the top lies at (v, r, 20) with r = 1 + v / 10, and the oblique line has x = 5
  // + y / 2. So v = 5 + (1 + v / 10) / 2, which gives 0.95 v = 5.5, v = 5.789 and r = 1.579.
  plane const top({0.0, 0.0, 20.0}, {0.0, 0.0, 1.0}), front({0.0, 0.0, 0.0}, {0.0, -1.0, 0.0});
  straight const edge({0.0, 0.0, 20.0}, {1.0, 0.0, 0.0}), oblique({5.0, 0.0, 20.0}, {0.5, 1.0, 0.0});
  BOUNDED_SURFACE const held(&top, top.param_range()), free(&front, front.param_range());
  BOUNDED_CURVE const across(&oblique, QELinterval(0.0, 5.0)), along(&edge, QELinterval(0.0, 20.0));
  var_rad_two_ends law(1.0, 3.0);
  law.set_param_range(0.0, 20.0);

  // The start is the slice of radius 1 at x = 5, near the answer but not on it. The constrained
  // side must be the top, where the oblique line lies.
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

// A wall of radius 10 about the z axis that is closed at x = 10, without being periodic.
spline closed_wall() {
  // The sampler gives the point and its derivatives. The mixed one is zero because u moves only x
  // and y, and v only z.
  bs3_surface_sampler const round = [](QELpar_pos const& uv, QELvector& su, QELvector& sv, QELvector& suv) {
    su = QELvector(-10.0 * std::sin(uv.u), 10.0 * std::cos(uv.u), 0.0);
    sv = QELvector(0.0, 0.0, 1.0);
    suv = QELvector();
    return QELposition(10.0 * std::cos(uv.u), 10.0 * std::sin(uv.u), uv.v);
  };
  bs3_surface_ptr wall =
      bs3_surface_fit(round, QELpar_box(QELinterval(0.0, 2.0 * QEL_PI), QELinterval(-10.0, 5.0)), 1e-7);
  // Tells the surface that u = 0 and u = 2 pi meet, which the fit was not told.
  wall->set_form(spline_u, CLOSED);
  return spline(std::move(wall));
}

// The rim of that wall, from the seam on.
TEST(Slices, MakeTheSurfaceWithTheSpringsThroughThem) {
  // The three ranges begin at the seam, end at it, and go all the way round.
  plane const top({0.0, 0.0, 0.0}, {0.0, 0.0, 1.0});
  ellipse const rim({0.0, 0.0, 0.0}, {0.0, 0.0, 1.0}, {10.0, 0.0, 0.0});
  for (QELinterval const& range : {QELinterval(0.0, 3.0), QELinterval(-3.0, 0.0), QELinterval(0.0, 2.0 * QEL_PI)}) {
    SCOPED_TRACE(range.start_pt());
    use_handle<srf_srf_v_bl_spl_sur> const blend = make_handle<srf_srf_v_bl_spl_sur>(
        top, closed_wall(), true, rim, QELinterval(), std::make_unique<var_rad_two_ends>(1.0, 2.0));
    blend->calibrate_radius(range.start_pt(), range.end_pt());
    list_of_contacts slices;
    slices.add(blend->eval_springs(range.start_pt(), 1));
    // One slice is not enough to make a surface, so this must fail before the second end is added
    // and march() fills in between.
    EXPECT_FALSE(construct_approx(blend.get(), slices));
    slices.add(blend->eval_springs(range.end_pt(), 1));
    ASSERT_TRUE(march(*blend, 1e-4, slices));
    for (double const seam : {0.0, 2.0 * QEL_PI}) {
      // Picks the slice that lies on the seam: the first if the range starts at 0, otherwise the
      // last.
      v_bl_contacts& end = range.start_pt() == 0.0 ? *slices.first() : *slices.end();
      // Both values of u name the same point of the wall, so the spring must come out the same
      // whichever the slice holds.
      end.svec[blend_right].overwrite(seam, end.right_uv().v);
      ASSERT_TRUE(construct_approx(blend.get(), slices));
      bs2_curve_def const* const spring = blend->right_support().get_bs2_curve();
      ASSERT_TRUE(spring);
      for (int i = 0; i <= 100; ++i) {
        double const share = i / 100.0, v = range.interpolate(share);
        // The wall's u runs from 0 to 2 pi, so v = -3 is found at 3.283. The ball under the top
        // touches the wall as deep as its radius, which goes from 1 to 2: halfway, at -1.5.
        QELpar_pos const exact(range.start_pt() < 0.0 ? v + 2.0 * QEL_PI : v, -1.0 - share);
        EXPECT_LT((bs2_curve_position(v, spring) - exact).len(), 1e-5) << v;
      }
    }
  }
}

}  // namespace
}  // namespace qel
