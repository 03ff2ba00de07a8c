/*
 * Keeps, on an open edge of a blend sheet, the intercept found at each end, and tells whether an
 * end that misses its face could be capped by going on round the sheet. Each end's data counts
 * only while its stored vertex is still the owner's vertex there, so reads and writes both pass
 * through that test. When the owner is split, the attribute is copied to the new piece and both
 * copies discard ends that no longer fit. The feasibility test walks from one sheet face to the
 * next along segments that already have caps.
 */
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"

#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

VERTEX* vertex_of(ENTITY const* owner, blend_end end) {
  EDGE const* edge = entity_cast<EDGE>(owner);
  return !edge ? nullptr : end == at_start ? edge->start() : edge->end();
}

// The coedge that carries on from this one on the next face of the sheet.
COEDGE* onward_from(COEDGE const* coedge, bool backwards) {
  // Stepping from a null coedge gives null, so running off the border of the sheet ends the
  // search.
  auto const step = [&](COEDGE const* from) { return !from ? nullptr : backwards ? from->previous() : from->next(); };
  COEDGE* onward = step(coedge);
  for (ENTITY_LIST passed; onward && !passed.contains(onward);) {
    passed.add(onward);
    // Crossing to the partner and stepping again in the same direction passes over the side
    // between two neighbouring faces.
    onward = step(onward->partner());
    // A spring that is only a point does not interrupt the chain.
    ATT_BL_SEG const* segment = find_seg_attrib(onward);
    // The contact looked at is the one at the near end of the next segment: its start when going
    // forwards, its end when going backwards.
    blend_int const* contact = segment ? segment->contact(backwards ? at_end : at_start) : nullptr;
    if (!contact || !contact->support()->point_curve || contact->support()->point_curve->cur()) return onward;
  }
  return nullptr;
}

// Whether the ball has rolled on from an edge beyond the end of that.
bool is_beyond_end(blend_int const* contact) {
  return balls_leave_an_edge_beyond_its_end() && is_a<EDGE>(contact->support()->entity) &&
         contact->global_before() == bl_cont_out && contact->global_after() == bl_cont_out;
}

}  // namespace

QEL_ENTITY_DEFINE(ATTRIB_INTERCEPT);

ATTRIB_INTERCEPT::ATTRIB_INTERCEPT(ENTITY* owner, intercept const& start, intercept const& end, bool endcap_expected,
                                   cap_preferred_end preferred, VERTEX* vertex, endcap_nature start_nature,
                                   endcap_nature end_nature)
    : ATTRIB_BLINFO(owner),
      start_{start, vertex_of(owner, at_start), start_nature, preferred == cap_prefer_start},
      end_{end, vertex_of(owner, at_end), end_nature, preferred == cap_prefer_end},
      vertex_(vertex),
      endcap_expected_(endcap_expected) {}

// Null when the owner is not an edge or when its vertex at this end has been replaced, for example
// by a split. The stale node stays stored but is no longer visible.
cap_start_node const* ATTRIB_INTERCEPT::info(blend_end end) const {
  cap_start_node const& node = end == at_start ? start_ : end_;
  return node.vertex && node.vertex == vertex_of(owner(), end) ? &node : nullptr;
}

cap_start_node* ATTRIB_INTERCEPT::node_to_change(blend_end end) {
  if (!info(end)) return nullptr;
  // The backup must come before the caller writes through the returned pointer.
  backup();
  return end == at_start ? &start_ : &end_;
}

void ATTRIB_INTERCEPT::set_intercept(blend_end end, intercept const& value) {
  if (cap_start_node* node = node_to_change(end)) node->incpt = value;
}

void ATTRIB_INTERCEPT::set_attempted(blend_end end, bool value) {
  if (cap_start_node* node = node_to_change(end)) node->attempted = value;
}

void ATTRIB_INTERCEPT::set_endcap(blend_end end, endcap_nature value) {
  if (cap_start_node* node = node_to_change(end)) node->endcap = value;
}

// A preference is a choice between two ends, so it lapses once either of them is no longer valid.
cap_preferred_end ATTRIB_INTERCEPT::preferred() const {
  if (!start_info() || !end_info()) return cap_prefer_neither;
  return start_.preferred ? cap_prefer_start : end_.preferred ? cap_prefer_end : cap_prefer_neither;
}

// Writes both flags, so that choosing one end clears the other and cap_prefer_neither clears both.
void ATTRIB_INTERCEPT::set_preferred(cap_preferred_end end) {
  if (cap_start_node* node = node_to_change(at_start)) node->preferred = end == cap_prefer_start;
  if (cap_start_node* node = node_to_change(at_end)) node->preferred = end == cap_prefer_end;
}

bool ATTRIB_INTERCEPT::for_mitre() const {
  blend_graph const* graph = current_blend_graph();
  blend_node const* node = graph && vertex_ ? graph->find_vertex(vertex_) : nullptr;
  return node && node->kind == bl_node_mitre;
}

bool ATTRIB_INTERCEPT::can_cap() const {
  if (!open_ends_must_have_a_way_to_be_capped()) return true;
  for (blend_end const end : {at_start, at_end}) {
    if (!info(end) || info(end)->incpt.si_rel != si_out_face) continue;
    // A valid info() proves that the owner is an edge, since vertex_of gives null for anything
    // else; the cast relies on that.
    COEDGE* const coedge = get_exp_coedge(static_cast<EDGE const*>(owner()));
    ENTITY_LIST chain;
    COEDGE* last = nullptr;
    // The walk leaves the sheet face at the given end of the edge. The start of the edge is the
    // start of a forward coedge, so the walk goes backwards there; for a reversed coedge it is the
    // end, and the walk goes forwards.
    if (!coedge || !capping_possible(coedge, (end == at_start) == (coedge->sense() == FORWARD), chain, last))
      return false;
  }
  return true;
}

void ATTRIB_INTERCEPT::split_owner(ENTITY* piece) {
  // The copy is taken before either side drops anything, so both halves start from the full data.
  ATTRIB_INTERCEPT* const twin = copy();
  twin->move(piece);
  drop_moved_ends();
  twin->drop_moved_ends();
}

void ATTRIB_INTERCEPT::drop_moved_ends() {
  for (blend_end const end : {at_start, at_end}) {
    cap_start_node const* node = info(end);
    // An end is cleared when its intercept has an entity but lies further than QELresabs from the
    // vertex. Ends with a replaced vertex are skipped, as info() already hides them.
    if (node && node->incpt.si_ent && distance(node->incpt.pos, node->vertex->position()) > QELresabs)
      *node_to_change(end) = cap_start_node();
  }
}

void ATTRIB_INTERCEPT::copy_common(ATTRIB_INTERCEPT const& source, entity_map const& copies) {
  ATTRIB_BLINFO::copy_common(source, copies);
  start_ = source.start_;
  end_ = source.end_;
  vertex_ = source.vertex_;
  endcap_expected_ = source.endcap_expected_;
  failed_ = source.failed_;
  put_off_ = source.put_off_;
}

void ATTRIB_INTERCEPT::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  for (blend_end const which_end : {at_start, at_end}) {
    debug_title(which_end == at_start ? "Start intercept" : "End intercept", file);
    intercept_at(which_end).debug(file);
    debug_string("Attempted", attempted(which_end) ? "Yes" : "No", file);
  }
  debug_string("Expected type", endcap_expected_ ? "Endcap" : "Sidecap", file);
  cap_preferred_end const end = preferred();
  debug_string("Preferred", end == cap_prefer_start ? "Start" : end == cap_prefer_end ? "End" : "None", file);
  debug_old_pointer("Vertex", vertex_, file);
}

// Follows the capped segments from the coedge and collects them in the chain, which is filled even
// if the answer is false. Finding a place to cap does not stop the walk; it ends at the first
// coedge without a cap, at the border, or on coming round again. On success last is the final
// capped coedge, or null if the first one had no cap; on failure it is left alone.
bool capping_possible(COEDGE* coedge, bool backwards, ENTITY_LIST& chain, COEDGE*& last) {
  bool possible = false;
  COEDGE* reached = nullptr;
  // A side cap has the curve of its spring. Above a gap it goes on beside the next blend or, where that is still to be
  // made, comes back behind itself.
  auto const is_unfinished = [&](COEDGE const* each, ATT_BL_SEG const* segment) {
    return (segment && segment->cap() && segment->contact(backwards ? at_start : at_end)->is_above_gap()) ||
           (reached && reached->edge() == each->edge());
  };
  for (ENTITY_LIST passed; coedge && !passed.contains(coedge); coedge = onward_from(coedge, backwards)) {
    passed.add(coedge);
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (coedge->edge()->geometry() && !is_unfinished(coedge, segment)) possible = true;
    if (!segment || !segment->cap()) break;
    chain.add(reached = coedge);
    blend_int const* contact = segment->contact(backwards ? at_start : at_end);
    // A contact that is not out on both sides shows that the ball still touches its support at the
    // far end, so a cap can finish there.
    if ((contact->before() != bl_cont_out || contact->after() != bl_cont_out) && !is_beyond_end(contact))
      possible = true;
  }
  if (possible) last = reached;
  return possible;
}

// Looks at no more than the first coedge and its partner, and gives the one whose face is a blend
// face.
COEDGE* get_exp_coedge(EDGE const* edge) {
  COEDGE* const first = edge->coedge();
  for (COEDGE* coedge : {first, first ? first->partner() : nullptr}) {
    if (coedge && find_expblend_attrib(coedge->face())) return coedge;
  }
  return nullptr;
}

}  // namespace qel
