// What every attribute class does when it is saved, copied and rolled back, and when its owner changes.
#include <functional>
#include <sstream>

#include "blnd/blend_attrib/biblend_info.hpp"
#include "blnd/blend_attrib/blend_on_face.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/legacy_attributes.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/save_restore.hpp"
#include "tests/blnd/blend_attrib/marked_block.hpp"

namespace qel {

namespace {

// Each field differs from its counterpart in the other end or from zero, so a record that mixed up
// start and end, or dropped a value, would show. The ffblend row writes them in pairs, start
// before end: 1 2, then 0.25 0, then set free, then 0.5 0.
ffblend_end const oblique_start{1.0, 0.25, true, 0.5, bl_end_open};
ffblend_end const free_end{2.0, 0.0, false, 0.0, bl_end_mitred};
plane const some_plane({1, 2, 3}, {0, 0, 1});

// Bit flags, so a row can ask for both with splits | merges, and stays is the absence of both.
enum owner_change { stays = 0, splits = 1, merges = 2 };

// The expected text for one save version. Rows list versions on both sides of a format change,
// such as 200 and 199, to pin down where it happens.
struct versioned_fields {
  int version;
  char const* fields;
};

// One row of the table. The same row drives each of the parameterised tests below, so a new class
// needs an entry here and no new test code.
struct attribute_case {
  char const* identifiers;
  std::function<ATTRIB*(marked_block const&)> make;
  // Whether a new piece of the owner gets one too, and whether it moves to the survivor of a merge.
  int follows;
  // What follows the kernel's part of the record, at the newest version, and there after scaling by 2 if that differs.
  char const* fields = "";
  // Null means that scaling leaves the fields alone, as with the 1.5 of vblend, not that the case
  // is skipped.
  char const* doubled = nullptr;
  // Leaves out the newest version, which the save test appends from the fields above.
  std::vector<versioned_fields> older = {};
};

using block = marked_block const&;

// An empty fields string still demands a record: the class must write the kernel's part and
// nothing after it. The ffblend row shows the history of one format: at 500 all pairs are there,
// 499 lacks 0.5 0 and 4 3, 199 has numbers for words, 107 lacks the rolling instruction, 106 keeps
// just the setbacks 1 2, and 104 starts with an extra 0.
std::vector<attribute_case> const cases = {
    {"blend", [](block b) { return new ATTRIB_BLEND(b.edge); }, stays, "", nullptr, {{105, ""}, {104, "0"}}},
    {"ffblend-blend",
     [](block b) {
       // In this row's doubled text 1, 2 and 0.25 become 2, 4 and 0.5, while the start's 0.5
       // stays, so that last value is not treated as a length.
       auto* const blend = new ATTRIB_FFBLEND(b.edge, oblique_start, free_end, nullptr, nullptr, bl_how_roll_on);
       blend->set_cvxty(bl_ed_convex);
       return blend;
     },
     splits | merges,
     "convex $-1 $-1 1 2 0.25 0 set free 0.5 0 roll_on null_surface 4 3",
     "convex $-1 $-1 2 4 0.5 0 set free 0.5 0 roll_on null_surface 4 3",
     {{500, "convex $-1 $-1 1 2 0.25 0 set free 0.5 0 roll_on null_surface 4 3"},
      {499, "convex $-1 $-1 1 2 0.25 0 set free roll_on null_surface"},
      {200, "convex $-1 $-1 1 2 0.25 0 set free roll_on null_surface"},
      {199, "1 $-1 $-1 1 2 0.25 0 1 0 2 null_surface"},
      {108, "1 $-1 $-1 1 2 0.25 0 1 0 2 null_surface"},
      {107, "1 $-1 $-1 1 2 0.25 0 1 0 null_surface"},
      {106, "1 $-1 $-1 1 2 null_surface"},
      {104, "0 1 $-1 $-1 1 2 null_surface"}}},
    {"const_round-ffblend-blend",
     [](block b) { return new ATTRIB_CONST_ROUND(b.edge, 3.0, {.setback = 1.0}); },
     splits | merges,
     "undefined $-1 $-1 1 0 0 0 set set 0 0 default null_surface 0 0 3",
     "undefined $-1 $-1 2 0 0 0 set set 0 0 default null_surface 0 0 6",
     {{106, "0 $-1 $-1 1 0 null_surface 3"}}},
    {"const_chamfer-ffblend-blend",
     [](block b) { return new ATTRIB_CONST_CHAMFER(b.edge, 3.0, 4.0, {}, {.setback = 1.0}); },
     splits | merges,
     "undefined $-1 $-1 0 1 0 0 set set 0 0 default null_surface 0 0 3 4",
     "undefined $-1 $-1 0 2 0 0 set set 0 0 default null_surface 0 0 6 8",
     {{106, "0 $-1 $-1 0 1 null_surface 3 4"}}},
    {"vblend-blend",
     [](block b) { return new ATTRIB_VBLEND(b.vertex, 1.5, curvature_continuous, bl_v_cap, bl_v_auto_linear); },
     splits | merges,
     "1.5 curvature_continuous bl_v_auto_linear",
     nullptr,
     {{400, "1.5 curvature_continuous bl_v_auto_linear"},
      {399, "1.5 curvature_continuous"},
      {200, "1.5 curvature_continuous"},
      {199, "1.5 3"}}},
    {"fblend-blend", [](block b) { return new ATTRIB_FBLEND(b.top, b.front, false, bl_ed_convex, some_plane); },
     splits | merges},
    {"bl_support-blend", [](block b) { return new ATTRIB_BLEND_SUPPORT(b.top, nullptr, right_support_index); },
     splits | merges, "$-1 $-1 $-1 1"},
    {"round-blend",
     [](block b) { return new ATTRIB_ROUND(b.edge, 3.0, 1.0, 2.0); },
     stays,
     "3 1 2 1",
     nullptr,
     {{105, "3 1 2 1"}, {104, "0 3"}}},
    {"chamfer-blend", [](block b) { return new ATTRIB_CHAMFER(b.edge, 3.0, 4.0); }, stays, "3 4"},
    {"blinfo", [](block b) { return new ATTRIB_BLINFO(b.edge); }, stays},
    {"expblend-blinfo", [](block b) { return new ATTRIB_EXPBLEND(b.top, b.vertex, b.front, bl_ed_concave); }, splits},
    {"spring-blinfo", [](block b) { return new ATTRIB_SPRING(slope_continuous, b.edge, b.top, &some_plane); },
     splits | merges},
    {"tan_xedge-blinfo", [](block b) { return new ATTRIB_TAN_XEDGE(b.edge, b.edge->coedge(), b.top, &some_plane); },
     splits},
    {"adjedge-blinfo", [](block b) { return new ATTRIB_ADJEDGE(b.vertex, b.edge, 0.5, b.edge->coedge()); },
     splits | merges},
    {"adjface-blinfo", [](block b) { return new ATTRIB_ADJFACE(b.vertex, b.top, QELpar_pos(1, 2)); }, splits | merges},
    {"xedge-blinfo", [](block b) { return new ATTRIB_XEDGE(b.edge, b.edge->coedge()); }, splits},
    {"xvert-blinfo", [](block b) { return new ATTRIB_XVERT(b.vertex, b.edge->end()); }, stays},
    {"xverted-blinfo", [](block b) { return new ATTRIB_XVERTED(b.vertex, b.edge, 0.5); }, stays},
    {"ecoin-blinfo", [](block b) { return new ATTRIB_ECOIN(b.edge, b.edge); }, splits},
    {"xpos-blinfo",
     [](block b) {
       return new ATTRIB_XPOS(b.edge, {1, 2, 3}, {0, 0, 1});
     },
     stays},
    {"prop_biblend_info-blinfo", [](block b) { return new ATTRIB_PROP_BIBLEND_INFO(b.edge); }, stays},
};

// Splits one record into words, from its identifier up to the closing '#'. A record that isn't
// found gives a single word instead of an empty list.
std::vector<std::string> words_of_record(std::string const& text, std::string const& identifiers) {
  // The spaces on both sides make the match exact. Without the first, looking for blend-sys-attrib
  // would also hit the tail of round-blend-sys-attrib.
  std::size_t const start = text.find(" " + identifiers + " ");
  if (start == std::string::npos) return {"missing"};
  std::istringstream record(text.substr(start, text.find('#', start) - start));
  return {std::istream_iterator<std::string>(record), {}};
}

// The fields of the one record of that class, without the kernel's.
std::string own_fields(std::string const& text, attribute_case const& row) {
  // The kernel's share is measured on a plain attribute rather than written down as a number.
  // Callers save and measure under the same version scope, so the count fits the version of the
  // text. The scoped holder removes the attribute again, which the leak check needs.
  scoped_entity<ATTRIB> const bare(new ATTRIB_SYS());
  std::size_t const kernel_words = words_of_record(save_to_string(bare.get()), "sys-attrib").size();
  std::vector<std::string> const words = words_of_record(text, std::string(row.identifiers) + "-sys-attrib");
  // Catches the one word returned for a missing record, which would otherwise pass as an empty
  // list of own fields and satisfy the rows that expect none.
  if (words.size() < kernel_words) return "no such record";
  std::string fields;
  for (std::size_t index = kernel_words; index < words.size(); ++index)
    fields += (fields.empty() ? "" : " ") + words[index];
  return fields;
}

// Gives a second entity of the owner's kind to split onto or merge with. It differs from the owner
// in each row: rows use the top face, the edge at {5, 0, 10} or that edge's start, and get the
// bottom face, the edge at {5, 10, 0} or the end.
ENTITY* another_like(ENTITY const* owner, marked_block const& block) {
  if (is_FACE(owner)) return block.bottom;
  return is_EDGE(owner) ? static_cast<ENTITY*>(sharp_edge_at(block.body.get(), {5, 10, 0})) : block.edge->end();
}

// Walks the owner's attribute list for one of the same class, and returns null if there is none.
// The first match counts, so callers must not leave an older one of that class there.
ATTRIB* like(ATTRIB const* attribute, ENTITY const* owner) {
  ATTRIB* found = owner->attrib();
  while (found && found->identity() != attribute->identity()) found = found->next();
  return found;
}

class AttributeClass : public leak_checked, public testing::WithParamInterface<attribute_case> {};

// Checks the written text against the table and then that reading is the inverse of writing: a
// body restored from the text must save to the same text under the same version.
TEST_P(AttributeClass, SavesItsFieldsAtEachVersionAndRestoresThem) {
  marked_block const block;
  GetParam().make(block);
  std::vector<versioned_fields> versions = GetParam().older;
  // The newest format goes through the same loop as the older ones, so a row with no older
  // versions is still checked once.
  versions.push_back({newest_save_version, GetParam().fields});
  for (auto const& [version, fields] : versions) {
    SCOPED_TRACE(version);
    // Must stay in force for the restoring and the second save as well, or the two texts would be
    // in different formats.
    save_version_scope const scope(version);
    std::string const text = save_to_string(block.body.get());
    EXPECT_EQ(own_fields(text, GetParam()), fields);
    owned_body const restored(restore_body_from_string(text));
    EXPECT_EQ(save_to_string(restored.get()), text);
  }
}

// Comparing saved text covers the attribute's own fields and its references to other entities in
// one go.
TEST_P(AttributeClass, IsCopiedWithItsBody) {
  marked_block const block;
  // A copy always stores its defining plane.
  if (auto* const blend = entity_cast<ATTRIB_FFBLEND>(GetParam().make(block))) blend->def_plane();
  owned_body const copy(copy_body_from_body(block.body.get()));
  EXPECT_EQ(save_to_string(copy.get()), save_to_string(block.body.get()));
}

// The edge belongs to two faces, so a walk that reached it once per face would turn a radius of 3
// into 12 instead of 6.
TEST_P(AttributeClass, ScalesEachLengthOnce) {
  marked_block const block;
  GetParam().make(block);
  transform_entity(block.body.get(), scale_transf(2.0));
  EXPECT_EQ(own_fields(save_to_string(block.body.get()), GetParam()),
            GetParam().doubled ? GetParam().doubled : GetParam().fields);
}

TEST_P(AttributeClass, FollowsSplitsAndMerges) {
  marked_block const block;
  ATTRIB* const attribute = GetParam().make(block);
  ENTITY* const owner = attribute->owner();
  ENTITY* const other = another_like(owner, block);

  split_attrib(owner, other);
  ATTRIB* const twin = like(attribute, other);
  EXPECT_EQ(twin != nullptr, (GetParam().follows & splits) != 0);
  // The other entity must be bare again before the merges, which are meant to show what happens to
  // the original attribute alone.
  if (twin) twin->lose();

  // The first argument is the survivor. Here that is the owner itself, so no class may move its
  // attribute. The reverse merge below is where the merges flag decides, and without it the
  // attribute stays on the old owner.
  merge_attrib(owner, other);
  EXPECT_EQ(attribute->owner(), owner);
  merge_attrib(other, owner);
  EXPECT_EQ(attribute->owner(), GetParam().follows & merges ? other : owner);
}

// Runs scaling, merging, splitting and, the second time, loss under one board. After rolling back,
// the same pointer must print as before and the body must save as before, so a lost attribute has
// to come back at its old address and a twin from the split has to vanish.
TEST_P(AttributeClass, RollsBack) {
  marked_block const block;
  ATTRIB* const attribute = GetParam().make(block);
  ENTITY* const owner = attribute->owner();
  ENTITY* const other = another_like(owner, block);
  std::string const fields = printed(attribute);
  std::string const body = save_to_string(block.body.get());
  for (bool const lose : {false, true}) {
    bulletin_board board;
    transform_entity(block.body.get(), scale_transf(2.0));
    merge_attrib(other, owner);
    // The merge may have moved the attribute, so the split starts from wherever it is now and goes
    // to the other one of the pair.
    split_attrib(attribute->owner(), attribute->owner() == owner ? other : owner);
    if (lose) attribute->lose();
    board.roll_back();
    EXPECT_EQ(printed(attribute), fields);
    EXPECT_EQ(save_to_string(block.body.get()), body);
  }
}

// Test names may not contain dashes, so the part before the first one is used: ffblend-blend
// becomes ffblend. A name without a dash is taken whole. These first parts must stay unique in the
// table.
INSTANTIATE_TEST_SUITE_P(All, AttributeClass, testing::ValuesIn(cases), [](auto const& info) {
  std::string const identifiers = info.param.identifiers;
  return identifiers.substr(0, identifiers.find('-'));
});

using OlderFormats = leak_checked;

// A save warns about values its format drops: 107 has no room for the 0.5 of oblique_start, and
// 106 loses the 0.25 too. The order of the warnings is part of what is compared.
TEST_F(OlderFormats, WarnOfWhatTheyCannotHold) {
  marked_block const block;
  new ATTRIB_CONST_ROUND(block.edge, 1.0, oblique_start);
  std::vector<std::pair<int, std::vector<int>>> const expected = {
      {500, {}}, {107, {BL_STOPS_NOT_SAVED}}, {106, {BL_OBLIQUECRVS_NOT_SAVED, BL_STOPS_NOT_SAVED}}};
  for (auto const& [version, warnings] : expected) {
    save_version_scope const scope(version);
    // Clears the list, so that warnings from the save at 107 are not counted again at 106.
    init_warnings();
    save_to_string(block.body.get());
    EXPECT_EQ(get_warnings(), warnings) << version;
  }
}

// The request on the edge is used again at the end, so converting must leave it intact.
TEST_F(OlderFormats, RequestsConvertToThePresentClasses) {
  marked_block const block;
  auto const* const on_edge = new ATTRIB_ROUND(block.edge, 3.0, 1.0, 2.0);
  auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(convert_round(on_edge));
  ASSERT_TRUE(round);
  EXPECT_EQ(round->owner(), block.edge);
  EXPECT_EQ(std::tuple(round->radius(), round->setback_at_start(), round->setback_at_end()), std::tuple(3.0, 1.0, 2.0));

  // On a vertex the same request class stands for a vertex blend, and its third argument arrives
  // as the bulge.
  convert_round(new ATTRIB_ROUND(block.vertex, 3.0, 1.5));
  EXPECT_EQ(find_vblend_attrib(block.vertex)->bulge(), 1.5);

  auto const* const chamfer = convert_chamfer(new ATTRIB_CHAMFER(block.edge, 3.0, 4.0));
  EXPECT_EQ(std::tuple(chamfer->left_range(), chamfer->right_range()), std::tuple(3.0, 4.0));

  // The conversion depends on the save version in force. Under 104, whose record for this request
  // is 0 3 with no setbacks, the setback of 2.0 is dropped.
  save_version_scope const earliest(104);
  EXPECT_EQ(static_cast<ATTRIB_FFBLEND*>(convert_round(on_edge))->setback_at_end(), 0.0);
}

}  // namespace

}  // namespace qel
