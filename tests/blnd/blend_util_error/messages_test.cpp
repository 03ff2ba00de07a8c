// Message rows are relied on by callers.
#include <gtest/gtest.h>

#include <set>

#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/topology.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

TEST(Messages, EveryRowHasANameOfItsOwnAndAText) {
  // Shared by both modules, so a name used once in each of them is caught too.
  std::set<std::string> names;
  for (auto const& [module, rows] : {std::pair(&qeltovmix_blending_errmod, 113), {&qeltovmix_tvx_errmod, 47}}) {
    EXPECT_STREQ(module->name(), "qeltovmix/src");
    // A wrong count ends the test here, before any row outside the table is asked for.
    ASSERT_EQ(module->row_count(), rows);
    for (int row = 0; row < rows; ++row) {
      // The insertion reports false for a name already present.
      EXPECT_TRUE(names.insert(find_err_ident(module->message_code(row))).second);
      EXPECT_STRNE(find_err_mess(module->message_code(row)), "");
    }
  }

  // Spot checks of the wording, compared character by character, including the space that ends the
  // first text.
  std::tuple<int, char const*, char const*> const samples[] = {
      {BL_BAD_SPINE, "BL_BAD_SPINE", "cannot iterate to spine pt. "},
      {BL_SETBACK_TOO_LARGE, "BL_SETBACK_TOO_LARGE", "combination of edge setbacks is longer than the edge"},
      {BL_RETRY_FIX_BL_INT4, "BL_RETRY_FIX_BL_INT4",
       "fix_blends_internal retried successfully AttemptFOUR in fn fix_blends"},
      {TVX_CAP_COMPLEX, "TVX_CAP_COMPLEX", "Situation detected too complex for capping"},
      {TVX_LAST_ERR_MSG, "TVX_LAST_ERR_MSG", "Internal error in blending"}};
  for (auto const& [code, name, text] : samples) {
    EXPECT_STREQ(find_err_ident(code), name);
    EXPECT_STREQ(find_err_mess(code), text);
  }
}

TEST(Messages, AFailureNamesOnlyEntitiesThatSurviveIt) {
  owned_body const block = shape_from("block 0 0 0 10 10 10");
  EDGE* const edge = sharp_edge_at(block.get(), {5, 0, 10});
  // The vertex is made inside the block, so the failure undoes it and its slot must read as null.
  // The edge is older than the block and stays in the second slot rather than moving up.
  outcome const result = bulletin_block([&] { bl_sys_error(BL_BAD_LOOP, new VERTEX(), edge, QELposition(1, 2, 3)); });
  blend_error_info const* const info = blend_error_of(result);
  // The checks below read through this pointer, so the test stops if the outcome carries no blend
  // details.
  ASSERT_TRUE(info);
  EXPECT_FALSE(info->entity0());
  EXPECT_EQ(info->entity1(), edge);
  EXPECT_TRUE(info->has_position());
  EXPECT_EQ(info->position(), QELposition(1, 2, 3));
}

}  // namespace

}  // namespace qel
