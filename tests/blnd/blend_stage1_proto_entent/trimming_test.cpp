// The sheet is cut back to where a blend was to go on, when no ball fits beyond.
#include <gtest/gtest.h>

#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/version.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"

namespace qel {
namespace {

// The wall turns away at x = 10 with the ball's own radius, and a slope cuts the top off there.
constexpr char const* sloping_post =
    "prism 0 10 0 0 10 0 via 12.1213203435596 0.878679656440357 13 3 13 30 0 30;"
    "hull -2 -2 16.25 14 -2 8.25 14 32 4 -2 32 12 -2 -2 20 14 -2 20 14 32 20 -2 32 20; subtract";

TEST(SheetTrimming, CapsARoundWhereItLeftItsEdge) {
  scenarios::started_library const library;
  auto const marked = [](owned_body const& body) {
    EDGE* const edge = sharp_edge_at(body.get(), {5, 0, 10});
    EXPECT_TRUE(api_set_const_rounds({edge}, 3).ok());
    return edge;
  };
  owned_body const capped = shape_from(sloping_post);
  ASSERT_OK(api_fix_blends({marked(capped)}));

  // The older version has the ball turn on the spot and go on along the next wall.
  orvo_version_span const old(OrvoVersion(14, 0, 0));
  owned_body const body = shape_from(sloping_post);
  blend1_data run({find<ATTRIB_BLEND>(marked(body))});
  BODY* sheet = nullptr;
  ASSERT_OK(api_init_blend_ss(run, sheet));
  ASSERT_OK(api_do_one_blend_ss(run, 0, sheet));
  ASSERT_OK(api_do_one_blend_ss(run, 1, sheet));
  ASSERT_EQ(run.att_list.count(), 3);
  auto* const next = entity_cast<ATT_BL_ENT_ENT>(run.att_list[2]);
  ASSERT_TRUE(next && next->has_marked_end());
  // Between the top and the bottom there is nothing to touch.
  ASSERT_TRUE(next->set_entities(next->supports()[0],
                                 scenarios::chosen_entity(body.get(), {scenarios::entity_choice::face, {5, 10, 0}})));
  ASSERT_OK(api_do_one_blend_ss(run, 2, sheet));
  ASSERT_OK(api_concl_blend_ss(run, sheet));

  BODY* wire = nullptr;
  ASSERT_OK(api_make_blend_wire(sheet, body.get(), wire));
  ASSERT_OK(api_complete_blends(wire, sheet, body.get()));
  expect_solid(body, body_volume(capped.get()));
}

}  // namespace
}  // namespace qel
