// A client may have a round that ends at a roll-on vertex carried on by a blend between what it ends on.
#include <gtest/gtest.h>

#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_stage1/stage_one_hooks.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage1_proto_entent/end_hand_over.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/extension_hooks.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"
#include "tests/support/shapes.hpp"

namespace qel {
namespace {

// Installs hooks into the blending run and looks at what they do at the end of a round. The first
// test records here the midpoints of the edges that the new blend is to rest on, and the second
// lets the cleanup hook clear instructions from the body. The hooks are global, so each test sets
// them just before the run and takes them out after it.
std::vector<QELposition> handed_on;

// Lets the library's own processing run first, because the blend looked for is added to the
// pending ones by it. The list is cleared on each call, so it holds what the last call found.
void hand_over(ATTRIB_FFBLEND* att, opt_ref<ENTITY_LIST> atts, segend* section, bool at_start) {
  do_tvx_husk_processing(att, atts, section, at_start);
  handed_on.clear();
  for (ENTITY* pending : *current_blend_graph()->all_imp_atts()) {
    auto const* const blend = entity_cast<ATT_BL_CR>(pending);
    if (!blend) continue;
    EXPECT_EQ(blend->radius(), 2.0);
    for (ENTITY* support : blend->supports()) handed_on.push_back(edge_mid_pos(static_cast<EDGE*>(support)));
  }
}

// The next ball would stand still on the edges of the end face, so nothing comes of it.
TEST(HandOver, PassesTheEdgesAtTheEndOfARoundOn) {
  scenarios::started_library const library;
  owned_body const body = shape_from("block 0 0 0 10 10 10");
  EDGE* const edge = sharp_edge_at(body.get(), {5, 0, 10});
  VERTEX* const end = edge->end();
  ASSERT_TRUE(api_set_const_rounds({edge}, 2).ok());
  ASSERT_TRUE(api_set_vblend(end, 1.0, 0.0, slope_continuous, bl_v_roll_on).ok());
  std::string const before = save_to_string(body.get());
  do_tvx_husk_processing_function = hand_over;
  tvx_husk_cleanup_function = tvx_husk_cleanup_blank_body;
  // The run fails, and the next check shows that the body is left as it was. This expectation does
  // not return from the test, so the hooks below are reset even if it fails.
  EXPECT_FALSE(api_fix_blends({edge, end}).ok());
  do_tvx_husk_processing_function = nullptr;
  tvx_husk_cleanup_function = nullptr;
  EXPECT_EQ(save_to_string(body.get()), before);
  ASSERT_EQ(handed_on.size(), 2U);
  double const x = end->position().x();
  // The edges are those of the top and the front on the end face, and they may come in either
  // order.
  EXPECT_TRUE(std::ranges::is_permutation(handed_on, std::array{QELposition(x, 5, 10), QELposition(x, 0, 5)}));
}

TEST(HandOver, MayClearTheBodyOfInstructions) {
  scenarios::started_library const library;
  owned_body const body = shape_from("block 0 0 0 10 10 10");
  std::vector<FACE*> const sides = faces_of(sharp_edge_at(body.get(), {5, 0, 10}));
  // This edge lies opposite the one being rounded, so the round can't consume it. The loss of its
  // instruction must come from the cleanup.
  EDGE* const instructed = sharp_edge_at(body.get(), {5, 10, 0});
  ASSERT_TRUE(api_set_inst_blend(body.get(), instructed, blend_cap).ok());
  ASSERT_TRUE(api_set_ee_cr_blend(body.get(), sides[0], sides[1], bl_convex, NULL_REF, 2).ok());
  tvx_husk_cleanup_function = tvx_husk_cleanup_blank_body;
  // The result is kept and tested after the hook is reset, since a failing assertion would leave
  // the test with the hook still in place.
  outcome const result = api_fix_blends({body.get()});
  tvx_husk_cleanup_function = nullptr;
  ASSERT_TRUE(result.ok());
  expect_solid(body, 1000 - 10 * (4 - QEL_PI));
  EXPECT_FALSE(find<ATT_BL_INST>(instructed));
}

}  // namespace
}  // namespace qel
