// The links between faces: from supports back to the blend face, and from one sheet face to the next.
#include "blnd/blend_attrib/blend_on_face.hpp"
#include "blnd/blend_attrib/chamfer_setters.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/save_restore.hpp"
#include "tests/blnd/blend_attrib/marked_block.hpp"

namespace qel {

namespace {

using FaceLinks = leak_checked;
using entities = std::vector<ENTITY*>;

// Lists the owners of a blend's support records, head first, starting from the record on the given
// face. That face must hold the head to get the whole chain, because the walk only goes forwards.
entities chain_on(ENTITY const* support, ATTRIB_BLEND const* blend) {
  entities owners;
  auto const* record = find_support_attrib(support, blend);
  EXPECT_TRUE(check_chain(record));
  for (; record; record = record->next_supp()) owners.push_back(record->owner());
  return owners;
}

// Counts over the whole body, so records that no chain reaches any more are counted too.
std::size_t count_records(BODY const* body) {
  std::size_t count = 0;
  for (FACE const* face : faces_of(body)) count += attribs_of<ATTRIB_BLEND_SUPPORT>(face).size();
  return count;
}

// The top of the block poses as a round between its front and its back.
ATTRIB_FFBLEND* round_on_top(marked_block const& block) {
  // The blend names its two supports, but the records on those faces have to be made separately to
  // give the way back.
  auto* const round = new ATTRIB_CONST_ROUND(block.top, 1.0, {}, {}, block.front, block.back);
  new ATTRIB_BLEND_SUPPORT(block.front, round, left_support_index);
  new ATTRIB_BLEND_SUPPORT(block.back, round, right_support_index);
  return round;
}

TEST_F(FaceLinks, ABlendFollowsItsSupportThroughSplitsMergesAndLosses) {
  marked_block const block;
  ATTRIB_FFBLEND* const round = round_on_top(block);
  // A new piece goes in directly behind the record that was split. West is added first and then
  // pushed back by bottom, giving front, bottom, west.
  split_attrib(block.front, block.west);
  split_attrib(block.front, block.bottom);
  EXPECT_EQ(chain_on(block.front, round), (entities{block.front, block.bottom, block.west}));

  // Losing the head makes the next record the head, and the blend's left face must move along with
  // it.
  find_support_attrib(block.front, round)->lose();
  EXPECT_EQ(round->left_face(), block.bottom);
  // East survives and takes over bottom's place in the chain.
  merge_attrib(block.east, block.bottom);
  EXPECT_EQ(chain_on(round->left_face(), round), (entities{block.east, block.west}));

  delete_exp_blend(block.top);
  EXPECT_EQ(count_records(block.body.get()), 0u);
}

// The chain is front, east, west when its head merges into its tail. The blend must then name
// west, although east was next in line, and losing it must still reach the record on east.
TEST_F(FaceLinks, NoRecordOutlivesItsBlendWhenTheHeadMergesIntoALaterPiece) {
  marked_block const block;
  ATTRIB_FFBLEND* const round = round_on_top(block);
  split_attrib(block.front, block.west);
  split_attrib(block.front, block.east);
  merge_attrib(block.west, block.front);
  find_support_attrib(block.front, round)->lose();
  EXPECT_EQ(round->left_face(), block.west);
  round->lose();
  EXPECT_EQ(count_records(block.body.get()), 0u);
}

// The bottom is opposite the top and does not touch it, while west does. Normalising drops the
// first and moves the support to the second, leaving one record.
TEST_F(FaceLinks, NormalisingKeepsThePiecesThatTouchTheBlendFace) {
  marked_block const block;
  auto* const blend = new ATTRIB_FBLEND(block.top, block.bottom, false, bl_ed_convex);
  new ATTRIB_BLEND_SUPPORT(block.bottom, blend, right_support_index);
  split_attrib(block.bottom, block.west);
  // Marks the supports as not yet normalised, and the call below sets the flag again.
  blend->set_no_out_of_body_ptrs(false);
  blend->normalise_supports();
  EXPECT_EQ(blend->support_face(), block.west);
  EXPECT_FALSE(blend->support_on_left());
  EXPECT_TRUE(blend->no_out_of_body_ptrs());
  EXPECT_EQ(count_records(block.body.get()), 1u);
}

TEST_F(FaceLinks, ASplitBlendFaceGetsChainsOfItsOwnAndAMergeJoinsThem) {
  marked_block const block;
  ATTRIB_FFBLEND* const round = round_on_top(block);
  split_attrib(block.top, block.bottom);
  ATTRIB_FFBLEND* const twin = find_ffblend_attrib(block.bottom);
  EXPECT_EQ(twin->supports(), round->supports());
  // Two supports for each of two blends. The faces are shared, but the records are not.
  EXPECT_EQ(count_records(block.body.get()), 4u);

  // Lengthens only the twin's chain, so the merge has a piece, west, that the first blend does not
  // know yet. Afterwards two records remain on the left and one on the right.
  find_support_attrib(block.front, twin)->split_owner(block.west);
  merge_attrib(block.top, block.bottom);
  twin->lose();
  EXPECT_EQ(chain_on(block.front, round), (entities{block.front, block.west}));
  EXPECT_EQ(count_records(block.body.get()), 3u);
}

// Without a cross section the setter refuses and returns false. Deleting on each face of a copy
// must remove all its records, which works only if the copied blend and records are linked to each
// other.
TEST_F(FaceLinks, AnExplicitChamferIsCopiedAndRestoredWithItsSupports) {
  marked_block const block;
  plane const section({5, 5, 10}, {1, 0, 0});
  EXPECT_FALSE(set_exp_const_chamfer(block.top, block.front, block.back, 1.0, 2.0, true, NULL_REF));
  ASSERT_TRUE(set_exp_const_chamfer(block.top, block.front, block.back, 1.0, 2.0, true, section));
  split_attrib(block.front, block.west);
  std::string const text = save_to_string(block.body.get());
  for (BODY* made : {copy_body_from_body(block.body.get()), restore_body_from_string(text)}) {
    owned_body const twin(made);
    EXPECT_EQ(save_to_string(made), text);
    for (FACE* face : faces_of(made)) delete_exp_blend(face);
    EXPECT_EQ(count_records(made), 0u);
  }
}

// This blend class writes no fields of its own, so after restoring it no longer knows its support.
// A record still pointing to it would be a link that the blend could not clear.
TEST_F(FaceLinks, ARestoredRecordDoesNotPointAtABlendThatHasForgottenIt) {
  marked_block const block;
  new ATTRIB_BLEND_SUPPORT(block.front, new ATTRIB_FBLEND(block.top, block.front));
  owned_body const restored(restore_body_from_string(save_to_string(block.body.get())));
  for (FACE* face : faces_of(restored.get())) {
    if (auto const* const record = find<ATTRIB_BLEND_SUPPORT>(face)) {
      EXPECT_FALSE(record->blend_att());
    }
  }
}

// Rolling back must leave the very same stack in place, both after a change of field and after a
// loss. The popped entry comes away without a link to the rest.
TEST_F(FaceLinks, TheSupportStackOutlivesARollBack) {
  marked_block const block;
  auto* const blend = new ATTRIB_FFBLEND(block.edge);
  blend->push_supports(nullptr);
  support_entity_stack const* const first = blend->support_stack();
  for (bool const lose : {false, true}) {
    bulletin_board board;
    blend->set_setback_at_end(1.0);
    if (lose) blend->lose();
    board.roll_back();
    EXPECT_EQ(blend->support_stack(), first);
  }
  blend->push_supports(nullptr);
  EXPECT_FALSE(blend->pop_support_stack()->next());
  EXPECT_EQ(blend->support_stack(), first);
}

TEST_F(FaceLinks, SheetFacesKeepTheirNeighboursThroughASplitAndALoss) {
  using faces = std::vector<FACE*>;
  marked_block const block;
  auto* const first = new ATTRIB_EXPBLEND(block.front);
  auto* const middle = new ATTRIB_EXPBLEND(block.top);
  auto* const last = new ATTRIB_EXPBLEND(block.back);
  // The links run both ways and each is set by hand: front to top to back.
  first->set_next_face(block.top);
  middle->set_prev_face(block.front);
  middle->set_next_face(block.back);
  last->set_prev_face(block.top);

  split_attrib(block.top, block.west);
  // The piece split from the top becomes a second neighbour instead of replacing the first.
  EXPECT_EQ(first->next_faces(), (faces{block.west, block.top}));
  middle->lose();
  EXPECT_EQ(first->next_faces(), faces{block.west});
  EXPECT_EQ(last->prev_faces(), faces{block.west});
  // With no piece of the middle left, the gap closes and front and back become direct neighbours.
  find_expblend_attrib(block.west)->lose();
  EXPECT_EQ(first->next_faces(), faces{block.back});
  EXPECT_EQ(last->prev_faces(), faces{block.front});
}

}  // namespace

}  // namespace qel
