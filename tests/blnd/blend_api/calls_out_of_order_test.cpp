// Staged calls between which the program's user changes something: an error and a valid body, or simply the blend.
#include <gtest/gtest.h>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

using change = void (*)(BODY* body);

// Takes the nearest edge, so the point need not lie on one, but the body must have at least one
// edge. After the move by 100 along x, the point (5, 10, 0) still yields an edge: one of those
// that meet at (100, 10, 0).
EDGE* edge_through(BODY const* body, QELposition const& point) {
  return std::ranges::min(edges_of(body), {},
                          [&](EDGE const* edge) { return closest_point_on_edge(edge, point).distance; });
}

// The two edges meet at the corner (10, 0, 10), so their blends are not independent of each other.
ENTITY_LIST blended_edges(BODY const* body) {
  return {edge_through(body, {5, 0, 10}), edge_through(body, {10, 5, 10})};
}

void set_new_radius(BODY* body) { EXPECT_TRUE(api_set_const_rounds(blended_edges(body), 1).ok()); }
void delete_marks(BODY* body) { EXPECT_TRUE(api_delete_blends(blended_edges(body)).ok()); }
// This edge carries no mark, but it shares the corner (0, 0, 10) with one that does.
void round_elsewhere(BODY* body) { EXPECT_TRUE(api_blend_edges({edge_through(body, {0, 0, 5})}, 1).ok()); }
void round_the_same(BODY* body) { EXPECT_TRUE(api_blend_edges({edge_through(body, {5, 0, 10})}, 1).ok()); }
void move_away(BODY* body) { transform_entity(body, translate_transf({100, 0, 0})); }
void round_another_body(BODY*) {
  owned_body const other = shape_from("block 0 0 0 10 10 10");
  EXPECT_TRUE(api_blend_edges({edge_through(other.get(), {5, 0, 10})}, 1).ok());
}

struct interlude {
  char const* name;
  change made;
  // Whether the staged call that follows should succeed as if nothing had happened. Otherwise it
  // must fail with BL_WRONG_INPUT.
  bool harmless = false;
};

constexpr interlude interludes[] = {{"a new radius", set_new_radius},
                                    {"no marks", delete_marks},
                                    {"a round elsewhere", round_elsewhere},
                                    {"a round of the same edge", round_the_same},
                                    {"a move", move_away},
                                    {"a round on another body", round_another_body, true}};

class calls_out_of_order : public testing::TestWithParam<interlude> {
 protected:
  // EXPECT and not ASSERT, because ASSERT returns from the function, which a constructor does not
  // allow.
  calls_out_of_order() { EXPECT_TRUE(api_set_const_rounds(blended_edges(body_.get()), 2).ok()); }

  // Run after the late call, whether it failed or not. The body must be valid and still usable:
  // the leftover marks are removed first, then an edge on the opposite side of the block, away
  // from the marked ones, is blended.
  void expect_end(outcome const& result) {
    EXPECT_EQ(result.error_number(), GetParam().harmless ? 0 : BL_WRONG_INPUT);
    check_report const report = check_body_validity(body_.get());
    EXPECT_TRUE(report.ok()) << report;
    EXPECT_TRUE(api_delete_blends({body_.get()}).ok());
    EXPECT_TRUE(api_blend_edges({edge_through(body_.get(), {5, 10, 0})}, 1).ok());
  }

  // Declared before the body, so that the library is started before the body is made and outlives
  // it.
  scenarios::started_library library_;
  owned_body body_ = shape_from("block 0 0 0 10 10 10");
};

TEST_P(calls_out_of_order, after_the_sheet) {
  BODY *sheet = nullptr, *wire = nullptr;
  ASSERT_TRUE(api_make_blend_sheet(blended_edges(body_.get()), sheet).ok());
  owned_body const owned(sheet);
  GetParam().made(body_.get());
  outcome const result = api_make_blend_wire(sheet, body_.get(), wire);
  // The wire belongs to the test only if the call succeeded; after a failure the pointer is not
  // relied on.
  owned_body const owned_wire(result.ok() ? wire : nullptr);
  expect_end(result);
}

TEST_P(calls_out_of_order, after_the_wire) {
  BODY *sheet = nullptr, *wire = nullptr;
  ASSERT_TRUE(api_make_blend_sheet(blended_edges(body_.get()), sheet).ok());
  ASSERT_TRUE(api_make_blend_wire(sheet, body_.get(), wire).ok());
  GetParam().made(body_.get());
  outcome const result = api_complete_blends(wire, sheet, body_.get());
  // Success uses up the sheet and the wire, while failure leaves both to the caller. Owning them
  // without this condition would delete them twice after a success.
  owned_body const unused_sheet(result.ok() ? nullptr : sheet);
  owned_body const unused_wire(result.ok() ? nullptr : wire);
  expect_end(result);
}

TEST_P(calls_out_of_order, within_stage_one) {
  ENTITY_LIST marks;
  for (ENTITY const* edge : blended_edges(body_.get())) marks.add(find<ATTRIB_BLEND>(edge));
  BODY* sheet = nullptr;
  outcome result;
  {
    // The block ends the run before its sheet is deleted below.
    blend1_data run(marks);
    ASSERT_TRUE(api_init_blend_ss(run, sheet).ok());
    ASSERT_TRUE(api_do_one_blend_ss(run, 0, sheet).ok());
    GetParam().made(body_.get());
    // The first mark's blend was made before the change and the second's is asked for after it, so
    // the run itself has to notice what happened in between.
    result = api_do_one_blend_ss(run, 1, sheet);
    // The body is not the sheet that this run has been filling, so it is refused after harmless
    // changes too.
    EXPECT_FALSE(api_do_one_blend_ss(run, 0, body_.get()).ok());
  }
  EXPECT_TRUE(api_del_entity(sheet).ok());
  expect_end(result);
}

INSTANTIATE_TEST_SUITE_P(, calls_out_of_order, testing::ValuesIn(interludes), [](auto const& info) {
  // Test names may hold only letters, digits and underscores, so "a new radius" becomes
  // "a_new_radius".
  std::string name = info.param.name;
  std::ranges::replace(name, ' ', '_');
  return name;
});

class wrong_bodies : public testing::Test {
  scenarios::started_library library_;
};

TEST_F(wrong_bodies, are_refused) {
  owned_body const body = shape_from("block 0 0 0 10 10 10"), other = shape_from("block 20 0 0 30 10 10");
  // An initializer list copies its elements, so it is given references to the bodies.
  for (owned_body const& each : {std::cref(body), std::cref(other)})
    ASSERT_TRUE(api_set_const_rounds(blended_edges(each.get()), 2).ok());
  BODY *sheet = nullptr, *wire = nullptr, *other_sheet = nullptr;
  ENTITY_LIST both = blended_edges(body.get());
  both.add(blended_edges(other.get()));
  EXPECT_EQ(api_make_blend_sheet(both, sheet).error_number(), BL_NOT_SAME_OWNER);

  ASSERT_TRUE(api_make_blend_sheet(blended_edges(body.get()), sheet).ok());
  ASSERT_TRUE(api_make_blend_sheet(blended_edges(other.get()), other_sheet).ok());
  EXPECT_EQ(api_make_blend_wire(other_sheet, body.get(), wire).error_number(), BL_WRONG_INPUT);
  EXPECT_EQ(api_make_blend_wire(body.get(), body.get(), wire).error_number(), BL_WRONG_INPUT);
  ASSERT_TRUE(api_make_blend_wire(sheet, body.get(), wire).ok());
  EXPECT_EQ(api_complete_blends(wire, other_sheet, body.get()).error_number(), BL_WRONG_INPUT);
  EXPECT_EQ(api_complete_blends(wire, body.get(), body.get()).error_number(), BL_WRONG_INPUT);

  // The output argument already names the body that is to be previewed, which must be refused.
  BODY* preview = body.get();
  ENTITY_LIST failed;
  EXPECT_EQ(api_preview_blends(body.get(), preview, blended_edges(body.get()), failed).error_number(), BL_WRONG_INPUT);
  // The right sheet and wire still complete, so none of the refused calls above may have used up
  // or changed them or the body.
  ASSERT_TRUE(api_complete_blends(wire, sheet, body.get()).ok());
  EXPECT_TRUE(check_body_validity(body.get()).ok());
  EXPECT_TRUE(api_del_entity(other_sheet).ok());
}

}  // namespace

}  // namespace qel
