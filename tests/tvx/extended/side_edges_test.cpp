// Blends that rest on edges in place of faces, follow a loft edge, or have another section than a ball's.
#include <gtest/gtest.h>

#include "blnd/blend_util_error/blend_messages.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/support/shapes.hpp"
#include "tvx/extended_blending.hpp"

namespace qel {
namespace {

// Along the front edge of a strip that is 2 wide.
class strip_edge : public testing::Test {
 protected:
  // Tests fill this by position, so the order of the members matters. What is left out asks for a
  // plain round between two faces.
  struct request {
    double radius;
    EDGE* side = nullptr;
    bool tangent = true;
    EDGE* second_side = nullptr;
    bool second_tangent = true;
    EDGE* loft = nullptr;
    std::unique_ptr<var_cross_section> section = nullptr;
  };

  EDGE* at(double y, double z) { return sharp_edge_at(body.get(), {15, y, z}); }

  // Returns the outcome of the fixing alone; that of the setter goes to check_outcome. The request
  // comes by value because its section is moved out.
  outcome blend(request wanted) {
    EDGE* const front = at(0, 10);
    check_outcome(api_set_tvk_blends({front}, std::make_unique<var_rad_two_ends>(wanted.radius, wanted.radius), nullptr,
                                     std::move(wanted.section), nullptr, nullptr, nullptr, wanted.side,
                                     wanted.second_side, wanted.tangent, wanted.second_tangent, 0.0, 0.0, wanted.loft));
    return api_fix_blends({front});
  }

  void expect_volume(request wanted, double volume) {
    outcome const made = blend(std::move(wanted));
    EXPECT_TRUE(made.ok()) << made.message();
    EXPECT_TRUE(check_body_validity(body.get()).ok());
    EXPECT_NEAR(body_volume(body.get()), volume, 1e-4);
  }

  // Declared before the body, so that it is destroyed after it.
  scenarios::extended_library library;
  // The volume is 30 * 2 * 10 = 600 before any blend.
  owned_body body = shape_from("prism 0 10 0 0 30 0 30 2 0 2");
};

// The ball of radius 4 is wider than the strip: its centre lies at y = 4 and z = 10 - sqrt(16 -
// 4), which cuts 2.014725 off the section, times 30.
TEST_F(strip_edge, is_rounded_by_a_ball_on_a_sharp_edge) { expect_volume({4, at(2, 10), false}, 539.558258); }
// The edge gives the radius.
TEST_F(strip_edge, is_rounded_up_to_a_tangent_edge) { expect_volume({1, at(2, 10), true}, 574.247780); }
// The same volume as a plain round of radius 1 leaves: 600 - 30 * (1 - pi / 4).
TEST_F(strip_edge, is_rounded_along_a_loft_edge) {
  expect_volume({1, nullptr, true, nullptr, true, at(2, 0)}, 593.561945);
}
// Cuts slightly less away than the circular section of radius 1, which leaves 593.561945.
TEST_F(strip_edge, has_a_section_with_thumbweights) {
  expect_volume(
      {1, nullptr, true, nullptr, true, nullptr, std::make_unique<var_cross_section>(shape_thumbweights, 1.5, 0.5)},
      593.889578);
}
TEST_F(strip_edge, has_no_curvature_continuous_section) {
  auto section = std::make_unique<var_cross_section>(shape_curvature_continuous);
  EXPECT_EQ(blend({1, nullptr, true, nullptr, true, nullptr, std::move(section)}).error_number(), BL_NOT_IMPLEM);
}

// Each pass needs the body as it was, since the edges are looked up on it again. Two sharp sides
// are not tried.
TEST_F(strip_edge, cannot_be_tangent_to_an_edge_and_rest_on_another) {
  for (bool const first_tangent : {false, true}) {
    EXPECT_FALSE(blend({1, at(2, 10), first_tangent, at(0, 0), true}).ok());
    EXPECT_FALSE(blend({1, at(2, 10), true, at(0, 0), first_tangent}).ok());
    EXPECT_NEAR(body_volume(body.get()), 600, 1e-9);
  }
}

// The ball would have to run along the holdline without getting on along its edge.
TEST(holdline, square_to_its_edge_is_refused) {
  scenarios::extended_library const library;
  owned_body const block = shape_from("block 0 0 0 10 10 10");
  ENTITY_LIST const blended{sharp_edge_at(block.get(), {5, 0, 0})};
  radius_ptr law;
  // Making and setting the law must succeed, so that the refusal comes from the fixing. Both edges
  // bound the face at z = 0 and meet at the origin.
  ASSERT_TRUE(api_make_radius_holdline(sharp_edge_at(block.get(), {0, 5, 0}), law).ok());
  ASSERT_TRUE(api_set_tvk_blends(blended, std::move(law)).ok());
  EXPECT_FALSE(api_fix_blends(blended).ok());
}

}  // namespace
}  // namespace qel
