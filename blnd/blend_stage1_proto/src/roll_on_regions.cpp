/*
 * Walks the edges of a blend sequence from one coedge towards both ends and classifies what each
 * way meets as open, blocked, untried or handed on. The two results together answer whether the
 * blend can roll on there, and which entity blend left by a neighbour could be taken up. A
 * neighbour's state is read from its blend attribute, so the answer depends on which blends of the
 * sequence have been attempted by the time of the call.
 */
#include "blnd/blend_stage1_proto/roll_on_regions.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/end_supports.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// Goes along a sequence towards one of its ends, on the faces of one side.
class region_walk {
 public:
  region_walk(bool backward, blend_seq const* seq) : backward_(backward), seq_(seq) {}

  // Each pass looks at one neighbouring edge, and the walk goes further only when that edge lies
  // beyond a side edge, has no attempted blend and the far side is smooth. A coedge outside the
  // sequence skips the loop and counts as open, as does running out of steps.
  bl_ffblend_end_rollon_info from(COEDGE* coedge) const {
    blend_edge const* const first = seq_->find_edge(coedge->edge());
    blend_edge const* edge = first;
    for (int step = 0; edge && step < max_loop_steps; ++step) {
      // Equal senses mean that the coedge runs with the sequence, so going forward leads to
      // at_end. Walking backward or an opposed sense swaps the ends, and both together cancel out.
      blend_edge const* neighbour = edge->neighbour((coedge->sense() == edge->sense) != backward_ ? at_end : at_start);
      if (!neighbour || neighbour == edge) break;

      // The sequence goes on round this face, or round the next one beyond a side edge.
      COEDGE *onward = ahead(coedge), *side_end = nullptr;
      if (!in_sequence(onward)) {
        // Just one side edge may lie between the two blended edges; a free border or a further
        // edge at the vertex blocks the way.
        if (!onward->partner() || !in_sequence(ahead(onward->partner()))) return {end_rollon_blocked};
        side_end = end_of_side_chain(onward);
        onward = ahead(onward->partner());
        if (in_sequence(side_end)) return {end_rollon_blocked};
      }

      ATTRIB_FFBLEND* blend = find_ffblend_attrib(onward->edge());
      if (blend && blend->attempt_count() != 0) return at_attempted_blend(blend, onward);
      if (!side_end) return {end_rollon_untried};

      COEDGE const* far_side = ahead(side_end);
      if (!far_side->partner()) return {end_rollon_blocked};
      if (!bl_edge_mid_smooth(far_side->edge())) break;
      // One coedge past the smooth far side may already border the face that the walk is about to
      // enter, and then the way is blocked.
      COEDGE const* return_side = ahead(far_side->partner())->partner();
      if (return_side && return_side->face() == onward->face()) return {end_rollon_blocked};

      coedge = onward;
      edge = seq_->find_edge(coedge->edge());
      // A closed sequence comes round to its first edge, which counts as open.
      if (edge == first) break;
    }
    return {end_rollon_open};
  }

 private:
  COEDGE* ahead(COEDGE const* coedge) const { return backward_ ? coedge->previous() : coedge->next(); }
  bool in_sequence(COEDGE const* coedge) const { return seq_->find_edge(coedge->edge()) != nullptr; }

  COEDGE* end_of_side_chain(COEDGE* first) const {
    COEDGE* last = first;
    // Stopping short of the first coedge ends the search in a loop made up of nothing but smooth,
    // aligned edges.
    for (COEDGE* next = ahead(last); next != first; next = ahead(last)) {
      if (!next->partner() || !bl_edge_mid_smooth(next->edge())) break;
      // The coedge that comes earlier in the loop goes first, hence the swap when walking
      // backward.
      if (!(backward_ ? same_dir(next, last) : same_dir(last, next))) break;
      last = next;
    }
    return last;
  }

  bl_ffblend_end_rollon_info at_attempted_blend(ATTRIB_FFBLEND* blend, COEDGE* coedge) const {
    ATT_BL_SEG const* cross = bl_find_cross_at_end(blend, backward_ ? coedge->partner() : coedge, true, NULL_REF);
    ATTRIB_BLEND* successor = cross ? cross->new_att() : nullptr;
    // A narrow support alone is enough to count as handed on, so the attribute returned here can
    // be null.
    if (successor || blend->error_mess() == BL_NARROW_SUPPORT) {
      return {end_rollon_handed_on, entity_cast<ATT_BL_ENT_ENT>(successor)};
    }

    support_entity_stack const* stack = blend->support_stack();
    if (blend->n_sheet_faces() > 0 || !stack || !stack->narrow_support()) return {end_rollon_blocked};
    // The side edges are judged on the face that is not the narrow one.
    if (coedge->face() == stack->narrow()->entity) coedge = coedge->partner();
    return {stops_sharply(coedge, false) || stops_sharply(coedge, true) ? end_rollon_open : end_rollon_blocked};
  }

  bool stops_sharply(COEDGE const* coedge, bool forward) const {
    COEDGE const* side = forward ? coedge->next() : coedge->previous();
    if (in_sequence(side)) return false;
    COEDGE const* beyond = forward ? side->next() : side->previous();
    return !bl_edge_mid_smooth(side->edge()) || (in_sequence(beyond) && !bl_edge_mid_smooth(beyond->edge()));
  }

  bool backward_;
  blend_seq const* seq_;
};

bool has_point_spring(ATTRIB_FFBLEND const* att) {
  support_entity const* left = att->support_stack()->supports();
  return !left->point_curve->cur() || !left->next()->point_curve->cur();
}

}  // namespace

ATT_BL_ENT_ENT* bl_ffblend_end_rollon_info::suggestion(blend_int_marker const& marker) const {
  bl_earmark const* earmark = att ? att->earmark() : nullptr;
  return earmark && (earmark->first.marker == marker || earmark->second.marker == marker) ? att : nullptr;
}

bool bl_ffblend_rollon_info::can_rollon() const {
  // One blocked end vetoes the other. Otherwise a single handed-on end suffices, even beside an
  // untried one, while open must hold at both: open with untried gives false.
  if (start.kind == end_rollon_blocked || end.kind == end_rollon_blocked) return false;
  return start.kind == end_rollon_handed_on || end.kind == end_rollon_handed_on ||
         (start.kind == end_rollon_open && end.kind == end_rollon_open);
}

ATT_BL_ENT_ENT* bl_ffblend_rollon_info::suggestion(blend_int_marker const& marker) const {
  ATT_BL_ENT_ENT* from_start = start.suggestion(marker);
  return from_start ? from_start : end.suggestion(marker);
}

bl_ffblend_rollon_info bl_complete_rollon_blend_region(ATTRIB_FFBLEND* att, blend_edge* edge,
                                                       support_entity const* narrow) {
  if (!blends_may_roll_on_from_a_point() && has_point_spring(att)) return {};
  // Without a narrow support the walk takes the right side.
  COEDGE* coedge = side_coedge(edge->edge, narrow && narrow->entity == att->left_face() ? left_side : right_side);
  return {bl_rollon_blend_region_at_end(coedge, /*at_start=*/true, edge->seq),
          bl_rollon_blend_region_at_end(coedge, /*at_start=*/false, edge->seq)};
}

bl_ffblend_end_rollon_info bl_rollon_blend_region_at_end(COEDGE* coedge, bool at_start, blend_seq const* seq) {
  return region_walk(at_start, seq).from(coedge);
}

}  // namespace qel
