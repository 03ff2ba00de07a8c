/*
 * Fills in one blend between two neighbours whose rounds already have sheets, after testing that
 * the neighbours fit together. The input is gathered into a single closed_reorder record, which
 * the later phases read and extend: the tests settle its radius, then faces are made, joined to
 * the neighbours' sheet and given supports. Each phase relies on what the one before left in the
 * record, so their order is fixed and the first failure ends the run.
 */
#include "blnd/blend_stage1_protoend_reorder/closed_reorder.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/closed_reorder_faces.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

closed_reorder::side side_of_sequence(blend_edge const* edge, ATTRIB_FFBLEND* att, blend_side side) {
  // The sides of the attribute follow the edge, those of the record follow the sequence. With
  // sense false, left stays left; with sense true, left_side gives own_left = false and the
  // attribute's right side is taken.
  bool const own_left = (side == left_side) != edge->sense;
  return {att->side_face(own_left ? left_side : right_side),
          (own_left ? att->left_reorder() : att->right_reorder()) != reorder_not_needed,
          {}};
}

LOOP const* loop_beyond(COEDGE const* coedge) {
  return coedge && coedge->partner() ? coedge->partner()->loop() : nullptr;
}

// Both neighbours must end on the small round, or else rest on one face.
bool neighbours_agree(closed_reorder const& blend, blend_side which_side) {
  // Picks the two contacts that face each other across the gap. For the left these are the at_end
  // contact of the start segment and the at_start contact of the end segment; for the right it is
  // the other way round.
  blend_end const end_before = which_side == left_side ? at_end : at_start;
  blend_int const* const before = blend.start_seg->contact(end_before);
  blend_int const* const after = blend.end_seg->contact(opposite(end_before));
  closed_reorder::side const& side = which_side == left_side ? blend.left : blend.right;
  char const* const name = which_side == left_side ? "left" : "right";
  if (side.reordered) {
    // Two failed lookups would both give null and compare equal, so the loop itself is tested
    // first. One common loop is not enough either, as it has to bound the small round of this
    // side.
    LOOP const* const loop = loop_beyond(before->sequence_coed(edge_side_of_cross(end_before)));
    if (loop && loop == loop_beyond(after->sequence_coed(edge_side_of_cross(opposite(end_before)))) &&
        loop->face() == side.face)
      return true;
    QEL_TRACE(nblend_module_header, 30, "Problem with intercepts on %s side - returning\n", name);
  } else {
    if (before->support()->entity == after->support()->entity) return true;
    QEL_TRACE(nblend_module_header, 30, "Different faces on %s side - returning\n", name);
  }
  return false;
}

bool settle_radius(closed_reorder& blend) {
  double const left = blend.left.reordered ? reorder_radius(blend.left.face) : 0.0;
  double const right = blend.right.reordered ? reorder_radius(blend.right.face) : 0.0;
  // A side that is not reordered has no say in the radius. If both are, the signed values must
  // match, so 2 and -2 do not agree.
  blend.radius = blend.left.reordered ? left : right;
  if (!blend.right.reordered || std::fabs(blend.radius - right) <= QELresabs / 3.0) return true;
  QEL_TRACE(nblend_module_header, 20, "Blend radii do not agree - returning\n");
  return false;
}

}  // namespace

bool compute_closed_reordered_blend_faces(blend_edge const* edge, ATTRIB_FFBLEND* att, ATT_BL_SEG* start_seg,
                                          ATT_BL_SEG* end_seg) {
  QEL_TRACE_ITEMS(nblend_module_header, 20, "\nReordering blend ", att, " of ", att->owner(),
                  " between its neighbours\n");
  closed_reorder blend{edge,
                       att,
                       start_seg,
                       end_seg,
                       start_seg->coedge()->face(),
                       end_seg->coedge()->face(),
                       side_of_sequence(edge, att, left_side),
                       side_of_sequence(edge, att, right_side),
                       {}};
  // The radius has to be settled before the faces are made, because their sections are computed
  // from it.
  return neighbours_agree(blend, left_side) && neighbours_agree(blend, right_side) && settle_radius(blend) &&
         make_closed_reorder_faces(blend) && join_closed_reorder_faces(blend) && make_closed_reorder_supports(blend);
}

}  // namespace qel
