// Blends made in steps, and what one call does for several bodies.
#include <gtest/gtest.h>

#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/model/api_checks.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/support/expectations.hpp"
#include "tvx/tvx_husk_api/extended_setters.hpp"
#include "tvx/tvx_husk_api/radius_objects.hpp"

namespace qel {

namespace {

constexpr char const* block = "block 0 0 0 10 10 10";
// The first sections tried at its sharpest vertex leave no room for a patch.
constexpr char const* thin_tip = "hull 174 104 62 -37 150 64 -196 -12 80 -49 -183 -3 19 -185 8";

// The member is made before a test's body runs and destroyed after it, so bodies local to a test
// are gone before the library is.
class staged_calls : public testing::Test {
  scenarios::started_library library_;
};

// Returns what bears a mark: the first edge alone, or all edges followed by all vertices. For the
// block that is 12 + 8 = 20 entities. The vertices have to be in the list, because
// make_sheet_in_steps looks for an attribute on each entity it is given.
ENTITY_LIST mark_edges(owned_body const& body, bool all) {
  ENTITY_LIST marked = all ? ENTITY_LIST(edges_of(body.get())) : ENTITY_LIST{edges_of(body.get()).front()};
  EXPECT_TRUE(api_set_const_rounds(marked, 2).ok());
  if (!all) return marked;
  for (VERTEX* vertex : vertices_of(body.get())) {
    EXPECT_TRUE(api_set_vblend(vertex).ok());
    marked.add(vertex);
  }
  return marked;
}

// Does in separate calls what api_make_blend_sheet does in one. The loop stops at the first call
// that fails, which should be the one just past the last attribute; comparing index with the count
// tells that end from a failure on the way.
void make_sheet_in_steps(ENTITY_LIST const& marked, BODY*& sheet) {
  ENTITY_LIST attributes;
  for (ENTITY const* entity : marked) attributes.add(find<ATTRIB_BLEND>(entity));
  blend1_data run(attributes);
  ASSERT_OK(api_init_blend_ss(run, sheet));
  int index = 0;
  while (api_do_one_blend_ss(run, index, sheet).ok()) ++index;
  EXPECT_EQ(index, run.att_list.count());
  ASSERT_OK(api_concl_blend_ss(run, sheet));
  // Once concluded, the run takes no more steps, not even for an index that worked before.
  EXPECT_EQ(api_do_one_blend_ss(run, 0, sheet).error_number(), BL_NO_INIT);
}

TEST_F(staged_calls, staged_calls_give_the_body_of_one_fix) {
  struct {
    char const* shape;
    bool all;
  } const requests[] = {{block, false}, {block, true}, {thin_tip, true}};
  for (int variant = 0; variant < 6; ++variant) {
    SCOPED_TRACE(variant);
    // Two variants share a request, and the lowest bit picks the way the sheet is made. Variant 3,
    // for example, is request 1, the block with all its marks, made in steps.
    auto const [shape, all] = requests[variant / 2];
    owned_body const fixed = shape_from(shape);
    ASSERT_OK(api_fix_blends(mark_edges(fixed, all)));

    owned_body const body = shape_from(shape);
    BODY* sheet = nullptr;
    BODY* wire = nullptr;
    if (variant & 1)
      ASSERT_NO_FATAL_FAILURE(make_sheet_in_steps(mark_edges(body, all), sheet));
    else
      ASSERT_OK(api_make_blend_sheet(mark_edges(body, all), sheet));
    ASSERT_OK(api_make_blend_wire(sheet, body.get(), wire));
    // A body without any wire stands for an empty intersection graph. The refused calls come
    // before the good one and use the same sheet and body, so they also show that a refusal leaves
    // both fit for use.
    owned_body const no_wire(new BODY());
    EXPECT_EQ(api_complete_blends(no_wire.get(), sheet, body.get()).error_number(), BL_EMPTY_INT_GRAPH);
    // The codes wanted for null bodies are those given while api_checking is off. The setting
    // outlasts the calls, so it is put back before the real one.
    api_checking(false);
    EXPECT_EQ(api_complete_blends(nullptr, sheet, body.get()).error_number(), BL_EMPTY_INT_GRAPH);
    EXPECT_EQ(api_complete_blends(wire, nullptr, body.get()).error_number(), BL_WRONG_INPUT);
    api_checking(true);
    ASSERT_OK(api_complete_blends(wire, sheet, body.get()));
    expect_solid(body, body_volume(fixed.get()));
    EXPECT_EQ(faces_of(body.get()).size(), faces_of(fixed.get()).size());
    EXPECT_EQ(edges_of(body.get()).size(), edges_of(fixed.get()).size());
  }
}

// The last call finds the sheet's faces made already.
// Its radius is worked out anew by each call.
TEST_F(staged_calls, a_round_of_fixed_width) {
  scenarios::extended_library const extended;
  owned_body const body = shape_from(block);
  radius_ptr width;
  ASSERT_OK(api_make_radius_fixed_width(2, width));
  ENTITY_LIST const marked{edges_of(body.get()).front()};
  ASSERT_OK(api_set_tvk_blends(marked, std::move(width)));
  BODY *sheet = nullptr, *wire = nullptr;
  ASSERT_OK(api_make_blend_sheet(marked, sheet));
  ASSERT_OK(api_make_blend_wire(sheet, body.get(), wire));
  ASSERT_OK(api_complete_blends(wire, sheet, body.get()));
  // Between square faces a round of radius r is r * sqrt(2) wide, so a width of 2 means r * r = 2.
  // Each unit of length loses 2 * (1 - pi / 4), about 0.43.
  expect_solid(body, 1000 - 10 * 2 * (1 - QEL_PI / 4));
}

TEST_F(staged_calls, a_round_may_not_break_through_a_wall) {
  for (double const radius : {3.0, 5.0}) {
    // The walls are 1 thick, so the hollow's edge lies at (1, 1) from the rounded edge and the
    // round's axis at (r, r). Material remains while (r - 1) * sqrt(2) < r: 2.83 < 3 holds for
    // radius 3, but 5.66 < 5 fails for radius 5.
    owned_body const tray = shape_from("block 0 0 0 40 40 20; block 1 1 1 39 39 21; subtract");
    ENTITY_LIST const edges{sharp_edge_at(tray.get(), {20, 0, 0})};
    ASSERT_OK(api_set_const_rounds(edges, radius));
    BODY* sheet = nullptr;
    BODY* wire = nullptr;
    ASSERT_OK(api_make_blend_sheet(edges, sheet));
    ASSERT_OK(api_make_blend_wire(sheet, tray.get(), wire));
    EXPECT_EQ(api_complete_blends(wire, sheet, tray.get()).error_number(), radius < 4 ? 0 : BL_BLEND_FACES_INTSECT);
    if (radius < 4) continue;
    // After a refusal the wire and the sheet are still there for the caller to delete; after a
    // success they are left alone.
    delete_body(wire);
    delete_body(sheet);
  }
}

TEST_F(staged_calls, marks_of_two_bodies_are_fixed_together_or_not_at_all) {
  owned_body const first = shape_from(block), second = shape_from("block 20 0 0 30 10 10");
  ENTITY_LIST const edges{sharp_edge_at(first.get(), {5, 0, 10}), sharp_edge_at(second.get(), {25, 0, 10})};
  ASSERT_OK(api_set_const_rounds(edges, 2));
  // Marking the second edge again puts a chamfer of 30 on a block only 10 wide, which cannot be
  // made.
  ASSERT_OK(api_set_const_chamfers({edges[1]}, 30, 30));
  // Saved after marking, so that the marks themselves must survive the failed call too.
  std::string const before = save_to_string(first.get());
  EXPECT_FALSE(api_fix_blends(edges).ok());
  EXPECT_EQ(save_to_string(first.get()), before);

  ASSERT_OK(api_set_const_rounds({edges[1]}, 2));
  ASSERT_OK(api_fix_blends(edges));
  for (owned_body const& body : {std::cref(first), std::cref(second)})
    expect_solid(body, 1000 - 10 * 4 * (1 - QEL_PI / 4));
}

TEST_F(staged_calls, a_feature_goes_with_a_warning) {
  struct {
    // The chamfer takes the top away as far as y = 8. The pin at y = 2 with radius 0.5 stands
    // wholly on that strip and goes with it, while the one at y = 20 is out of reach.
    char const* shape;
    bool warned;
  } const cases[] = {{"block 0 0 0 40 40 20; cylinder 20 2 10 20 2 120 0.5; unite", true},
                     {"block 0 0 0 40 40 20; cylinder 20 20 10 20 20 120 0.5; unite", false}};
  for (auto const& [shape, warned] : cases) {
    SCOPED_TRACE(shape);
    owned_body const body = shape_from(shape);
    ASSERT_OK(api_chamfer_edges({sharp_edge_at(body.get(), {10, 0, 20})}, 8, 8));
    EXPECT_EQ(std::ranges::count(get_warnings(), BL_FEATURE_REMOVED), warned ? 1 : 0);
  }
}

}  // namespace

}  // namespace qel
