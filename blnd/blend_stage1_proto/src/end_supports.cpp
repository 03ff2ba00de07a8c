/*
 * Finds the two supports that a blend face lies between, and from them the face and cross segment
 * where a blend stops at either end of its edge. The supports come from the blend that made the
 * face. The end search picks a seed face by its left support, then steps over closing segments for
 * as long as the next face belongs to the same blended edge or to a blend standing in for it. Left
 * and right must keep one order throughout, because a closing segment is told from its opposite by
 * the direction in which it crosses.
 */
#include "blnd/blend_stage1_proto/end_supports.hpp"

#include <algorithm>
#include <ranges>

#include "blnd/blend_attrib/biblend_info.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/proto_sections.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"

namespace qel {

namespace {

struct support_pair {
  support_entity* left = nullptr;
  support_entity* right = nullptr;

  explicit operator bool() const { return left && right; }
};

ATTRIB_BLEND* maker_of(FACE const* face) {
  ATTRIB_EXPBLEND const* record = find_expblend_attrib(face);
  return record ? record->imp_blend() : nullptr;
}

// In the order in which the face's first loop meets them.
support_pair supports_met(FACE const* face) {
  // The order here depends on where the loop happens to start, so it does not tell left from
  // right. If only one support is met, the pair tests false.
  support_pair met;
  for (COEDGE const* coedge : coedges_of(face->loop())) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (!segment) continue;
    for (blend_int const* contact : {segment->start(), segment->end()}) {
      if (!contact) continue;
      if (!met.left) met.left = contact->support();
      if (contact->support() != met.left) return {met.left, contact->support()};
    }
  }
  return met;
}

support_pair supports_of(FACE const* face) {
  ATTRIB_BLEND const* maker = maker_of(face);
  if (auto const* entity_blend = entity_cast<ATT_BL_ENT_ENT>(maker)) {
    return {entity_blend->support_chain(), entity_blend->support_chain()->next()};
  }
  auto const* blend = entity_cast<ATTRIB_FFBLEND>(maker);
  support_pair const met = blend ? supports_met(face) : support_pair();
  for (support_entity_stack const* node = met ? blend->support_stack() : nullptr; node; node = node->next()) {
    support_pair const made{node->supports(), node->supports() ? node->supports()->next() : nullptr};
    // The match is tried both ways round, but the answer keeps the order of the stack. A loop that
    // meets B and then A, against a node holding A and then B, gives A as left.
    if ((made.left == met.left && made.right == met.right) || (made.left == met.right && made.right == met.left)) {
      return made;
    }
  }
  return {};
}

bl_parent_seq_info const* standing_in_for(ENTITY const* att, EDGE const* edge) {
  auto const* entity_blend = entity_cast<ATT_BL_ENT_ENT>(att);
  bl_parent_seq_info const* parent = entity_blend ? entity_blend->parent_seq() : nullptr;
  return parent && parent->seq_edge && parent->seq_edge->edge == edge && !parent->joins_next ? parent : nullptr;
}

std::vector<FACE*> blend_faces_of(ATTRIB_BLEND const* att) {
  std::vector<FACE*> faces = att->sheet_faces();
  // A face without a maker has no supports to be found, and a single one of those would make
  // bl_find_seed_face give up.
  std::erase_if(faces, [](FACE const* face) { return !maker_of(face); });
  return faces;
}

std::vector<FACE*> faces_of_replacement(EDGE const* edge, ENTITY_LIST const& atts) {
  for (ENTITY const* att : atts) {
    bl_parent_seq_info const* parent = standing_in_for(att, edge);
    // The cast holds because standing_in_for answers only for an ATT_BL_ENT_ENT. The first blend
    // that qualifies decides, even if it has no faces.
    if (parent && !parent->from_retry) return blend_faces_of(static_cast<ATTRIB_BLEND const*>(att));
  }
  return {};
}

// At the start a cross segment runs from left to right, and at the end back.
ATT_BL_SEG* closing_segment(FACE const* face, support_pair const& supports, blend_end end, bool caps_count) {
  for (COEDGE const* coedge : coedges_of(face)) {
    ATT_BL_SEG* segment = find_seg_attrib(coedge);
    // One test serves both ends. For at_start it wants the segment's start on the left support and
    // its end on the right, and for at_end it wants the reverse.
    if (segment && segment->cross() && (caps_count || !segment->cap()) &&
        segment->contact(end)->support() == supports.left &&
        segment->contact(opposite(end))->support() == supports.right) {
      return segment;
    }
  }
  return nullptr;
}

// Null when there is no segment, no partner, or a partner face made by some other blend, and each
// of these ends the walk in bl_find_blend_face_at_end.
FACE* face_across(ATT_BL_SEG const* segment, EDGE const* blended) {
  COEDGE const* partner = segment ? segment->coedge()->partner() : nullptr;
  ATTRIB_BLEND const* maker = partner ? maker_of(partner->face()) : nullptr;
  bool const same_blend = (is_ATTRIB_FFBLEND(maker) && maker->owner() == blended) || standing_in_for(maker, blended);
  return same_blend ? partner->face() : nullptr;
}

}  // namespace

bool bl_find_blend_supports(FACE const* face, support_entity*& first, support_entity*& second, bool in_order) {
  // When the face yields no pair, the values the caller passed in are kept and serve as the answer
  // if both are set. They are swapped by the same rule as found ones.
  if (support_pair const found = supports_of(face)) {
    first = found.left;
    second = found.right;
  }
  if (!first || !second) return false;
  if (!in_order) std::swap(first, second);
  return true;
}

FACE* bl_find_seed_face(ATTRIB_FFBLEND* att, COEDGE const* coedge, opt_ref<ENTITY_LIST const> atts) {
  std::vector<FACE*> faces = blend_faces_of(att);
  bool const replaced = faces.empty() && atts;
  if (replaced) faces = faces_of_replacement(att->blended_edge(), *atts);

  // The supports made first are tried first, so this is gathered backwards.
  std::vector<support_entity*> candidates;
  for (FACE const* face : faces) {
    support_pair const supports = supports_of(face);
    // One face without supports spoils the whole search, which lets the grouping below read `left`
    // from every face.
    if (!supports) return nullptr;
    if (replaced) candidates.push_back(supports.left);
  }
  for (support_entity_stack const* node = att->support_stack(); node; node = node->next()) {
    candidates.push_back(node->supports());
  }
  // With a replaced face on R and stack nodes N1 and N2, the list is R, N1, N2 and is tried as N2,
  // N1, R. A null entry matches no face, so its group is empty and it is skipped before
  // left->next() is reached.
  for (support_entity* left : candidates | std::views::reverse) {
    std::vector<FACE*> group = faces;
    std::erase_if(group, [&](FACE const* face) { return supports_of(face).left != left; });
    if (group.empty()) continue;
    sort_faces_along_supports(group, left, left->next());
    return coedge->sense() == FORWARD ? group.front() : group.back();
  }
  return nullptr;
}

FACE* bl_find_blend_face_at_end(ATTRIB_FFBLEND* att, COEDGE const* coedge, opt_ref<ENTITY_LIST const> atts,
                                bool accept_handed_on) {
  // Read before `att` may be exchanged for the active blend, so that the walk goes on comparing
  // with the edge originally asked about.
  EDGE const* blended = att->blended_edge();
  if (!blended) return nullptr;
  if (att->suspended() && att->n_sheet_faces() == 0) att = entity_cast<ATTRIB_FFBLEND>(find_active_biblend_attrib(att));
  FACE* face = att ? bl_find_seed_face(att, coedge, atts) : nullptr;
  if (!face) return nullptr;

  blend_end const which_end = coedge->sense() == FORWARD ? at_start : at_end;
  for (ENTITY_LIST met{face};; met.add(face)) {
    support_pair const supports = supports_of(face);
    if (!supports || !has_one_loop(face)) return nullptr;
    // Caps are left out while stepping, since the blend goes on only through plain cross segments.
    // Meeting a face twice means the blend closes on itself, and the walk stops at the last new
    // face.
    FACE* next = face_across(closing_segment(face, supports, which_end, false), blended);
    if (!next || met.contains(next)) {
      // Here caps do count. Unless the caller accepts it, an end whose segment has a new_att is
      // refused.
      ATT_BL_SEG const* end = accept_handed_on ? nullptr : closing_segment(face, supports, which_end, true);
      return end && end->new_att() ? nullptr : face;
    }
    face = next;
  }
}

ATT_BL_SEG* bl_find_cross_at_end(ATTRIB_FFBLEND* att, COEDGE const* coedge, bool accept_handed_on,
                                 opt_ref<ENTITY_LIST const> atts) {
  FACE const* face = bl_find_blend_face_at_end(att, coedge, atts, accept_handed_on);
  // The walk has already made sure that this face has supports. The answer may still be null if no
  // segment closes the face at that end.
  return face ? closing_segment(face, supports_of(face), coedge->sense() == FORWARD ? at_start : at_end, true)
              : nullptr;
}

}  // namespace qel
