// A body whose features repeat has one of them blended, and the others follow.
#include <gtest/gtest.h>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/messages/model.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/pattern.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

class patterns : public testing::Test {
  scenarios::started_library library_;
};

// A plate with a row of six holes.
class patterned_plate : public patterns {
 protected:
  // Five motions and the seed give six holes, at x = 5, 15 and so on up to 55. The rims are
  // collected after the pattern is made, so the list holds all twelve.
  void SetUp() override {
    std::vector<QELtransf> motions;
    for (int i = 1; i < 6; ++i) motions.push_back(translate_transf({10.0 * i, 0, 0}));
    ASSERT_OK(api_set_pattern(ENTITY_LIST(faces_of_kind(body, cone_type)), motions));
    for (FACE const* hole : faces_of_kind(body, cone_type)) rims.add(edges_of(hole));
  }

  // What rounding one rim takes away.
  static double rim_loss(double r) { return 2 * QEL_PI * r * r * ((1 - QEL_PI / 4) * 2 + (5.0 / 6 - QEL_PI / 4) * r); }

  // Each hole of radius 2 through a height of 10 takes away 40 * pi.
  static constexpr double volume = 60 * 20 * 10 - 6 * 40 * QEL_PI;
  owned_body const body = shape_from("block 0 0 0 60 20 10; cylinder 5 10 -1 5 10 11 2; subtract");
  ENTITY_LIST rims;
};

TEST_F(patterned_plate, the_seed_is_blended_once_and_repeated) {
  ASSERT_OK(api_set_const_rounds(rims, 1));
  ASSERT_OK(api_fix_blends(rims));
  // For radius 1 a rim loses 2 * pi * (0.429 + 0.048), about 3.0, and there are twelve rims.
  expect_solid(body, volume - 12 * rim_loss(1));
  EXPECT_TRUE(body->contains_pattern());
  std::vector<FACE*> const rounds = faces_of_kind(body, torus_type);
  EXPECT_EQ(rounds.size(), 12u);
  // Index 0 is the seed, which has one round at each end of its hole. The other ten belong to the
  // copies.
  EXPECT_EQ(std::ranges::count(rounds, 0, &FACE::pattern_index), 2);
}

TEST_F(patterned_plate, marks_that_wait_repeat_as_well) {
  ASSERT_OK(api_set_const_rounds(rims, 1));
  ENTITY_LIST top, marked;
  // The upper rims lie at z = 10 and the lower ones at 0. A null adds nothing to the list.
  for (EDGE* rim : rims.array<EDGE>()) top.add(rim->start_pos().z() > 5 ? rim : nullptr);
  ASSERT_OK(api_fix_blends(top));
  expect_solid(body, volume - 6 * rim_loss(1));
  EXPECT_TRUE(body->contains_pattern());

  // The copies are new, but for the seed.
  for (EDGE* edge : edges_of(body.get())) marked.add(find_ffblend_attrib(edge) ? edge : nullptr);
  // The marks are gathered from the body again because the old list may point to edges of replaced
  // copies. The six lower rims must still carry theirs.
  EXPECT_EQ(marked.count(), 6);
  ASSERT_OK(api_fix_blends(marked));
  expect_solid(body, volume - 12 * rim_loss(1));
}

TEST_F(patterned_plate, blends_that_do_not_repeat_are_made_one_by_one) {
  ASSERT_OK(api_set_const_rounds(rims, 1));
  // The new mark replaces the one of radius 1 on a single rim, so the copies no longer agree and
  // the pattern has to be given up.
  ASSERT_OK(api_set_const_rounds({rims[5]}, 0.5));
  ASSERT_OK(api_fix_blends(rims));
  expect_solid(body, volume - 11 * rim_loss(1) - rim_loss(0.5));
  EXPECT_FALSE(body->contains_pattern());
}

TEST_F(patterns, a_copy_keeps_its_own_stops) {
  owned_body const body = shape_from("block 0 0 0 40 20 10; block 5 5 10 15 15 14; unite");
  std::vector<FACE*> stud = faces_of(body.get());
  // The plate ends at z = 10 and the stud at 14, so the four walls and the top of the stud remain.
  std::erase_if(stud, [](FACE const* face) { return get_face_box(face).high().z() < 11; });
  ASSERT_EQ(stud.size(), 5u);
  ASSERT_OK(api_set_pattern(ENTITY_LIST(stud), std::array{translate_transf({20, 0, 0})}));
  EDGE *const seed = sharp_edge_at(body.get(), {10, 5, 14}), *const copy = sharp_edge_at(body.get(), {30, 5, 14});
  ASSERT_OK(api_set_const_rounds({seed}, 1));
  // The copy is cut short by 2 at each end, so of its 10 only 6 are rounded, while the seed is
  // rounded over the full 10.
  ASSERT_OK(api_set_const_rounds({copy}, 1, 2, 2, 0, 0, /*start_sb_diff_set=*/true, /*end_sb_diff_set=*/true, 90, 90));
  ASSERT_OK(api_fix_blends({seed, copy}));
  double const section = 1 - QEL_PI / 4;
  expect_solid(body, 8000 + 2 * 400 - (10 + 6) * section);
}

// The chamfer is wider than the rounding of the corner, so that the body itself has to be cut there.
TEST_F(patterns, a_seed_may_have_a_tight_corner) {
  owned_body const body = shape_from("block 0 0 0 60 30 10; block 5 5 10 20 20 15; unite");
  ASSERT_OK(api_blend_edges({sharp_edge_at(body.get(), {5, 5, 12.5})}, 0.5));
  std::vector<FACE*> boss = faces_of(body.get());
  std::erase_if(boss, [](FACE const* face) { return get_face_box(face).high().z() < 11; });
  ASSERT_OK(api_set_pattern(ENTITY_LIST(boss), std::array{translate_transf({30, 0, 0})}));
  ENTITY_LIST tops;
  // Both bosses exist by now, so this collects the top edges of the seed and of its copy.
  for (EDGE* edge : edges_of(body.get())) tops.add(edge_mid_pos(edge).z() == 15 ? edge : nullptr);
  ASSERT_OK(api_set_const_chamfers(tops, 0.75, 0.75));
  ASSERT_OK(api_fix_blends(tops));
  // By horizontal slices: squares, of which the upper ones have no rounding left.
  double const left_out = 1 - QEL_PI / 4;
  // The side of the square shrinks from 15 to 13.5 over a height of 0.75, which gives (15^3 -
  // 13.5^3) / 6. The corner radius falls from 0.5 to 0 over the first 0.5 of that height, so its
  // missing area adds up to left_out * 0.5^3 / 3.
  double const top = (15 * 15 * 15 - 13.5 * 13.5 * 13.5) / 6 - left_out * 0.125 / 3;
  expect_solid(body, 18000 + 2 * (4.25 * (225 - left_out * 0.25) + top));
  EXPECT_TRUE(body->contains_pattern());
}

TEST_F(patterns, copies_of_a_blended_seed_must_not_collide) {
  // The holes have radius 2 and their axes are 5 apart, which leaves 1 between them. Rounds of
  // radius 1 on both sides would need 2.
  owned_body const body = shape_from("block 0 0 0 30 20 10; cylinder 10 10 -1 10 10 11 2; subtract");
  ASSERT_OK(api_set_pattern(ENTITY_LIST(faces_of_kind(body, cone_type)), std::array{translate_transf({5, 0, 0})}));
  ENTITY_LIST rims;
  for (FACE const* hole : faces_of_kind(body, cone_type)) rims.add(edges_of(hole));
  ASSERT_OK(api_set_const_rounds(rims, 1));
  std::string const before = save_to_string(body.get());
  EXPECT_EQ(api_fix_blends(rims).error_number(), MODEL_BAD_PATTERN);
  // The refusal must leave the marks and the pattern in place as well as the shape.
  EXPECT_EQ(save_to_string(body.get()), before);
}

}  // namespace

}  // namespace qel
