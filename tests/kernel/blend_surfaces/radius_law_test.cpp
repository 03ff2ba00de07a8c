/*
 * Puts each kind of radius law through the same treatment: stretching to a common range, saving,
 * reversing, splitting and scaling. Two further tests look at how a law goes on beyond its ends
 * and at when two laws can be joined into one.
 */
#include <gtest/gtest.h>

#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

// From 1 over 3 to 2, over [0, 4].
std::unique_ptr<var_rad_functional> hump() {
  // The radius is the first coordinate of each point. The second only runs along and is not the
  // parameter: it is 2 where the parameter is 4.
  double const params[] = {0, 1, 4};
  QELpar_pos const radii[] = {{1, 0}, {3, 1}, {2, 2}};
  QELpar_vec const slopes[] = {{0.5, 1}, {0, 1}, {-1, 1}};
  return std::make_unique<var_rad_functional>(bs2_curve_hermite_interp(radii, slopes, params));
}

std::vector<std::unique_ptr<var_radius>> one_of_each() {
  std::vector<std::unique_ptr<var_radius>> laws;
  straight const line({1, 2, 3}, {0, 1, 0});
  laws.push_back(std::make_unique<var_rad_two_ends>(1.0, 3.0));
  laws.push_back(hump());
  laws.push_back(std::make_unique<var_rad_fixed_width>(2.0));
  laws.push_back(std::make_unique<var_rad_holdline>(&line));
  laws.push_back(std::make_unique<var_rad_fixed_distance>(2.0));
  laws.push_back(std::make_unique<var_rad_rot_ellipse>(3.0, 2.0, 1.0, 1.5, 0.1, 0.4, true));
  laws.push_back(std::make_unique<var_rad_const>(1.5));
  // Whatever range a law was made on, it now answers over [10, 14], which the numbers in the test
  // rely on.
  for (auto const& law : laws) law->calibrate({10, 14});
  return laws;
}

TEST(RadiusLaw, IsStretchedReversedSplitAndSaved) {
  for (std::unique_ptr<var_radius> const& law : one_of_each()) {
    SCOPED_TRACE(law->type());
    text_writer writer;
    save_radius(law.get());
    // Neither the saving nor the restoring call is handed a stream: they use the writer and the
    // reader that are alive at the time.
    text_reader const reader(writer.text);
    std::unique_ptr<var_radius> const restored = restore_radius();
    EXPECT_TRUE(restored->same(*law) && restored->calibrated());

    std::unique_ptr<var_radius> const turned = law->copy();
    turned->reverse();
    // Reversal keeps the range, so 11 and 13 change places, as 10 + 14 - 11 = 13.
    EXPECT_NEAR(turned->radius(11), law->radius(13), 1e-12);
    auto const [below, above] = law->split(11);
    EXPECT_NEAR(below->radius(10.5), law->radius(10.5), 1e-12);
    EXPECT_NEAR(above->radius(12), law->radius(12), 1e-12);
    // At the very end of the range there is nothing to divide, and the first part is null.
    EXPECT_FALSE(law->split(14).first);

    restored->transform(scale_transf(3.0));
    EXPECT_NEAR(restored->radius(12), 3 * law->radius(12), 1e-12);
    double value = -1.0;
    EXPECT_EQ(law->is_const(&value), law->type() == VAR_RAD_CONST);
  }
}

TEST(RadiusLaw, GoesOnAlongItsEndTangent) {
  std::unique_ptr<var_rad_functional> const law = hump();
  EXPECT_NEAR(law->radius(-2), 1 - 2 * 0.5, 1e-12);
  // The parameter 6 is 2 beyond the end, where the radius is 2 and the slope -1.
  EXPECT_NEAR(law->radius(6), 2 - 2, 1e-12);
  law->set_const_extensions(/*start=*/true, /*end=*/false);
  EXPECT_EQ(law->radius(-2), 1);
  EXPECT_NEAR(law->slope(6), -1, 1e-12);
}

TEST(RadiusLaw, ConnectsWhereRadiiMeet) {
  // The first ends at radius 1, where the hump begins, and the second begins at 2, where the hump
  // ends. The stepped one begins at 1 and so must be refused.
  var_rad_two_ends before(2, 1), after(2, 5), stepped(1, 5);
  before.set_param_range(-2, 0);
  after.set_param_range(4, 6);
  stepped.set_param_range(4, 6);
  std::unique_ptr<var_radius> joined = var_radius_connect(before, *hump());
  ASSERT_TRUE(joined);
  joined = var_radius_connect(*joined, after);
  ASSERT_TRUE(joined);
  EXPECT_EQ(joined->param_range(), QELinterval(-2, 6));
  // One place in each of the three pieces: halfway from 2 to 1, the top of the hump, and halfway
  // from 2 to 5.
  for (auto const& [v, radius] : {std::pair(-1.0, 1.5), {1.0, 3.0}, {5.0, 3.5}}) {
    EXPECT_NEAR(joined->radius(v), radius, 1e-12);
  }
  EXPECT_FALSE(var_radius_connect(*hump(), stepped));
  EXPECT_FALSE(var_radius_connect(*hump(), var_rad_fixed_width(2)));
}

}  // namespace

}  // namespace qel
