/*
 * Finds what bounds the end of a blend sequence at a mitre: the cross segments there and, for each
 * side, the segment at which that side is capped. The constructor collects the crosses first,
 * because the supports and the side caps are worked out from them. update() may then move a side
 * to a segment farther along its spring, and cap_att, find_open_coedge and make_incpt answer from
 * whatever the side holds at the time.
 */
#include "blnd/blend_stage1_protoend_mitring/mitre_open_ends.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/end_supports.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/capped_mitre_attributes.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

bool left_open(blend_int const* contact) { return contact->out() && contact->marked(); }

// The cross segment of the next face, where the sheet goes on outside the body; or null.
ATT_BL_SEG* next_open_cross(ATT_BL_SEG const* cross) {
  // If both ends are open, the walk leaves by the end and not by the start.
  bool const forward = left_open(cross->end());
  if (!forward && !left_open(cross->start())) return nullptr;

  for (COEDGE const* coedge : coedges_after(cross->coedge(), forward)) {
    ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
    if (runs_across(segment)) {
      ATT_BL_SEG* const beyond = find_seg_attrib(coedge->partner());
      return beyond && beyond->coedge()->face() != coedge->face() &&
                     left_open(beyond->contact(forward ? at_end : at_start))
                 ? beyond
                 : nullptr;
    }
    // A segment on the way that is not out at this end shows that the sheet does not go on outside
    // the body.
    if (!segment || !segment->contact(forward ? at_end : at_start)->out()) break;
  }
  return nullptr;
}

}  // namespace

mitre_open_end::mitre_open_end(bl_bi_supports const& blends, int index) : index_(index), blends_(blends) {
  if (node() && node()->kind == bl_node_mitre) update_cross();
  for (blend_side side : {left_side, right_side})
    sides_[side].segment = find_cap_att(side == left_side, sides_[side].at_start);
}

blend_seq* mitre_open_end::seq() const { return blends_.defined() ? blends_.seq(index_) : nullptr; }

blend_node* mitre_open_end::node() const {
  // A forward sequence meets the vertex at its end if incoming and at its start if outgoing; a
  // backward one does the reverse. Incoming and backward compares false with true, which gives the
  // start.
  return seq() ? seq()->node(blends_.seq_fwd(index_) == (index_ == bl_bi_supports::incoming) ? at_end : at_start)
               : nullptr;
}

support_entity* mitre_open_end::sup(bool left, int i) const {
  ATTRIB_EXPBLEND const* const marker = cross(i) ? find_expblend_attrib(cross(i)->face()) : nullptr;
  blend_edge const* const edge = marker ? seq()->graph->find_edge(marker->imp_blend()) : nullptr;
  if (!edge) return nullptr;
  support_entity* on_left = nullptr;
  support_entity* on_right = nullptr;
  // The flag is set when the sequence is followed against the blended edge's sense, so that left
  // and right are as seen along this walk.
  bl_find_blend_supports(cross(i)->face(), on_left, on_right, blends_.seq_fwd(index_) != edge->sense);
  return left ? on_left : on_right;
}

ATT_BL_SEG* mitre_open_end::cap_att(bool left, opt_ref<bool> at_start) const {
  at_start.set(sides_[side_from_flag(left)].at_start);
  return sides_[side_from_flag(left)].segment;
}

COEDGE* mitre_open_end::find_open_coedge(bool left, opt_ref<bool> at_start) const {
  ATT_BL_SEG const* const segment = cap_att(left, at_start);
  return segment ? segment->coedge() : nullptr;
}

bool mitre_open_end::make_incpt(bool left, intercept& primary, opt_ref<intercept> secondary) const {
  side_cap const& side = sides_[side_from_flag(left)];
  if (!side.segment) return false;
  blend_int* const contact = side.segment->contact(end_from_flag(side.at_start));
  contact->make_intercept(primary, end_from_flag(side.at_start), {.capping = true, .use_shadow = true});
  // The secondary intercept is filled only if the contact has a shadow capping coedge; otherwise
  // it stays as the caller passed it.
  if (secondary && contact->shadow_capping_coed()) {
    contact->make_intercept(*secondary, end_from_flag(side.at_start), {.capping = true});
  }
  return true;
}

void mitre_open_end::update() {
  if (!defined()) return;
  for (blend_side which : {left_side, right_side}) {
    side_cap& side = sides_[which];
    if (ATT_BL_SEG* const shadowed = find_shadowed_segment(side)) {
      // at_start can stay as it is, because the search tests the same end of each segment.
      side.segment = shadowed;
      side.wanted = true;
    }
  }
}

void mitre_open_end::update_cross() {
  COEDGE const* const leaving = blends_.side_coed(index_, index_ == bl_bi_supports::outgoing ? left_side : right_side);
  ATT_BL_SEG const* cross = bl_find_cross_at_end(blends_.att(index_), leaving, false, *seq()->graph->all_imp_atts());
  // A coedge that is already collected ends the walk, which could otherwise go round for ever.
  for (; cross && std::ranges::count(crosses_, cross->coedge()) == 0; cross = next_open_cross(cross)) {
    crosses_.push_back(cross->coedge());
  }
}

// The cross segment itself if its corner is on the body; else the side cap that leads back from there onto it.
ATT_BL_SEG* mitre_open_end::find_cap_att(bool left, bool& at_start) const {
  ATT_BL_SEG* const first = find_seg_attrib(cross(0));
  if (!first || !seq()->graph->find_edge(first->support()->blend)) return nullptr;
  // A cross on the left support has the left side at its start and the right side at its end; on
  // the other support the ends change places. For the right side of a cross on the left support,
  // true == false gives the end.
  at_start = (first->support() == sup(/*left=*/true)) == left;
  if (!first->contact(end_from_flag(at_start))->out()) return first;

  ATT_BL_SEG const* const last = find_seg_attrib(crosses_.back());
  if (!last || !last->contact(end_from_flag(at_start))->out()) return nullptr;
  for (COEDGE const* coedge : coedges_after(crosses_.back(), !at_start)) {
    ATT_BL_SEG* const segment = find_seg_attrib(coedge);
    if (!segment) continue;
    blend_int const* const contact = segment->contact(end_from_flag(at_start));
    // A segment on another support means that the walk has left this side, so no cap can follow.
    if (contact->support() != last->contact(end_from_flag(at_start))->support()) break;
    if (is_side_cap(segment) && contact->change()) return segment;
  }
  return nullptr;
}

// Follows the spring away from the end, from face to face of the sequence.
ATT_BL_SEG* mitre_open_end::find_shadowed_segment(side_cap const& side) const {
  bool const forward = !side.at_start;
  // Holds the coedges from which faces were entered, so that a closed sequence ends the search.
  ENTITY_LIST entered;
  for (COEDGE* from = side.segment->coedge(); from && !entered.contains(from);) {
    entered.add(from);
    support_entity const* const support = find_seg_attrib(from)->contact(forward ? at_end : at_start)->support();
    // Clearing `from` here makes the outer loop stop unless this walk finds a way into a next
    // face.
    for (COEDGE const* coedge : coedges_after(std::exchange(from, nullptr), forward)) {
      ATT_BL_SEG* const segment = find_seg_attrib(coedge);
      if (!segment) continue;
      if (segment->contact(forward ? at_end : at_start)->support() == support) {
        if (segment->contact(forward ? at_end : at_start)->shadow_capping_coed()) return segment;
        continue;
      }
      ATT_BL_SEG const* const beyond = segment->cross() ? find_seg_attrib(coedge->partner()) : nullptr;
      // The first segment on another support ends the walk over this face. The search crosses it
      // only if the far side belongs to the same sequence.
      if (beyond && seq()->graph->find_sequence(beyond->support()->blend) == seq()) from = coedge->partner();
      break;
    }
  }
  return nullptr;
}

}  // namespace qel
