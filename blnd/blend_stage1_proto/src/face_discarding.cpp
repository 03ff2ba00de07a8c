/*
 * Decides which faces of a proto body are kept as blend faces and deletes the others. Each face
 * goes through a series of tests: whether it touches both supports, whether its cross curves suit
 * the end conditions, whether its two ends agree, and whether its springs are near. A rejected
 * face is deleted along with the loops behind its springs. A problem does not stop the pass, and
 * the first one met becomes the result. Judging is not free of side effects, since accepting a
 * face that goes right round can suspend the other blends of the sequence.
 */
#include "blnd/blend_stage1_proto/face_discarding.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_attrib_entent/switched_blends.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/proto_pass.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// Both discard and bad_ends delete the face, but bad_ends is also reported to the caller as a
// failure.
enum class verdict { keep, discard, bad_ends };

bool has_marked_contact(ATT_BL_SEG const* segment) { return segment->start()->marked() || segment->end()->marked(); }

// The support that the coedge runs along, or that it touches at a corner between two caps or cross edges.
support_entity const* support_touched(COEDGE const* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  if (!segment) return nullptr;
  if (is_spring_edge(segment)) return segment->support();
  ATT_BL_SEG const* before = find_seg_attrib(coedge->previous());
  ATT_BL_SEG const* corner = find_seg_attrib(coedge->start());
  // After a spring there is nothing to add, because the spring coedge reports its support when its
  // own turn comes.
  if (!before || is_spring_edge(before) || !corner) return nullptr;
  blend_int const* contact = corner->start();
  bool const touches = contact->marked() || (boundary_contacts_touch_their_face() && contact->boundary()) ||
                       in_or_on(contact->global_before()) || in_or_on(contact->global_after());
  return touches ? segment->support() : nullptr;
}

bool on_both_supports(FACE const* face) {
  support_entity const* first = nullptr;
  for (COEDGE const* coedge : coedges_of(face)) {
    support_entity const* support = support_touched(coedge);
    if (first && support && support != first) return true;
    // Coedges that touch nothing answer null and are passed over. The sequence null, A, A, B
    // succeeds at B, while A, null, A fails.
    if (!first) first = support;
  }
  return false;
}

bool one_face_serves_ring(blend_seq const& seq) {
  // A sequence with a last edge has an end, so it is no ring. Each blend must also still be
  // without sheet faces and equal in value to the one before it.
  if (seq.last) return false;
  ATTRIB_BLEND const* previous = nullptr;
  for (blend_edge const* edge : seq.edges()) {
    ATTRIB_BLEND const* blend = find<ATTRIB_BLEND>(edge->edge);
    if (!blend || blend->n_sheet_faces() > 0 || (previous && *blend != *previous)) return false;
    previous = blend;
  }
  return true;
}

// The blends are used without a null test, so one_face_serves_ring must have succeeded first,
// which proves that every edge has one. Vertex blends are suspended only at the two ends of the
// kept edge.
void suspend_rest_of_ring(blend_edge const* own) {
  for (blend_edge* edge : own->seq->edges()) {
    if (edge == own) continue;
    find<ATTRIB_BLEND>(edge->edge)->suspend();
    ATT_BL_ENT_ENT* replacement = nullptr;
    if (tvx_entity_entity_switched(edge, replacement) && replacement) replacement->suspend();
  }
  for (VERTEX const* vertex : {own->edge->start(), own->edge->end()}) {
    if (ATTRIB_VBLEND* blend = find_vblend_attrib(vertex)) blend->suspend();
  }
}

bool between_same_faces(blend_seq const& seq) {
  auto const face = [](blend_edge const* edge, blend_side side) {
    // A missing coedge counts as a null face, which matches only if the first edge lacks one on
    // that side too.
    COEDGE const* coedge = side_coedge(edge->edge, side);
    return coedge ? coedge->face() : nullptr;
  };
  return std::ranges::all_of(seq.edges(), [&](blend_edge const* edge) {
    return face(edge, left_side) == face(seq.first, left_side) && face(edge, right_side) == face(seq.first, right_side);
  });
}

struct face_end {
  ATT_BL_SEG const* cross = nullptr;
  bool pointy = false;

  bool found() const { return cross || pointy; }
  // Only a cross curve can be marked for loss, so an end that is merely pointed never counts as
  // lost.
  bool lost() const { return cross && cross->lose_flag; }
};

verdict judge_ends(LOOP const* loop) {
  face_end start;
  face_end end;
  for (COEDGE const* coedge : coedges_of(loop)) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    // Round the loop, the start cross runs from left to right and the end cross from right to
    // left. A segment that follows a pointed corner and starts on the left therefore has the end
    // of the face behind it, which is why the two choices are opposite.
    if (runs_across(segment)) (starts_on_left(segment) ? start : end).cross = segment;
    if (is_pointy_corner(find_seg_attrib(coedge->previous()), segment))
      (starts_on_left(segment) ? end : start).pointy = true;
  }
  if (!start.found() || !end.found()) {
    QEL_TRACE(nblend_module_header, 40, "\nFailed to find both ends of face - error?");
    return verdict::bad_ends;
  }
  // Both crosses must agree on being lost. The exception is a periodic face closed by a single
  // edge, whose two coedges may differ, and that face is kept.
  if (start.cross && end.cross && start.lost() != end.lost()) {
    bool const one_edge = start.cross->coedge()->edge() == end.cross->coedge()->edge();
    QEL_TRACE(nblend_module_header, 30, "\n%s",
              one_edge ? "Periodic case with 1 cross curve" : "Mismatch in coedge types - error?");
    return one_edge ? verdict::keep : verdict::bad_ends;
  }
  bool const lost = start.lost() || end.lost();
  QEL_TRACE(nblend_module_header, 30, "\nFace contains %s", lost ? "\"lose\" coedges - delete" : "\"keep\" coedges");
  return lost ? verdict::discard : verdict::keep;
}

bool remote_on_one_side(LOOP const* loop) {
  support_entity const* first = nullptr;
  std::array<bool, 2> any_remote = {};
  std::array<bool, 2> any_near = {};
  for (COEDGE const* coedge : coedges_of(loop)) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (!is_spring_edge(segment)) continue;
    // Slot 0 belongs to the support of the first spring met and slot 1 to the other. If the
    // springs on A are all remote and B has one near and one remote, the answer is true because of
    // A. A side without springs does not count.
    if (!first) first = segment->support();
    (segment->remote ? any_remote : any_near)[segment->support() != first] = true;
  }
  return (any_remote[0] && !any_near[0]) || (any_remote[1] && !any_near[1]);
}

verdict discard_because(char const* reason) {
  QEL_TRACE(nblend_module_header, 30, "\n%s - delete", reason);
  return verdict::discard;
}

// The tests run from the general to the particular, and the first one to fail names the reason.
// `edge` may be null, in which case a ring is accepted only if both end conditions are open or
// unknown.
struct face_judge {
  blend_edge const* edge;
  bl_end_condition start_cond;
  bl_end_condition end_cond;
  bool start_definite;

  verdict operator()(FACE const* face) const {
    LOOP const* loop = face->loop();
    ATT_BL_SEG const* first = loop ? find_seg_attrib(loop->start()) : nullptr;
    if (!first) {
      QEL_TRACE(nblend_module_header, 30, "\nNot a blend face");
      return verdict::keep;
    }
    bool const ring = loop->next() != nullptr;
    // Two coedges beginning with a cross one enclose no real face. It is kept only when a contact
    // of that first segment is marked.
    if (!ring && first->cross() && coedges_of(loop).size() == 2) {
      return has_marked_contact(first) ? verdict::keep : discard_because("Faces degenerate");
    }
    if (!start_definite && !on_both_supports(face)) return discard_because("Face does not lie on both supports");
    if (!(ring ? accept_ring() : has_required_cross_curves(loop))) {
      return discard_because("Failed to find the required cross curves");
    }
    // A ring has no start or end cross curves to compare, so the remaining tests are for faces of
    // one loop.
    if (ring) return verdict::keep;
    if (verdict const ends = judge_ends(loop); ends != verdict::keep) return ends;
    return remote_on_one_side(loop) ? discard_because("Spring curves all remote on one side") : verdict::keep;
  }

  // Where the blend runs on into another, an end cap will not do.
  bool has_required_cross_curves(LOOP const* loop) const {
    return std::ranges::none_of(coedges_of(loop), [&](COEDGE const* coedge) {
      ATT_BL_SEG const* segment = find_seg_attrib(coedge);
      // The end cross finishes on the left, so the side of the segment's end contact tells which
      // end condition applies. A marked contact excuses the cap.
      return is_end_cap(segment) && (on_left(segment->end()) ? end_cond : start_cond) == bl_end_closed &&
             !has_marked_contact(segment);
    });
  }

  // A face that goes right round may stand for all the blends of its sequence, which are then suspended.
  bool accept_ring() const {
    auto const is_free = [](bl_end_condition cond) { return cond == bl_end_open || cond == bl_end_unknown; };
    if (is_free(start_cond) && is_free(end_cond)) return true;
    if (!edge) return false;
    bool const allowed = one_face_may_serve_a_whole_ring() && one_face_serves_ring(*edge->seq);
    QEL_TRACE(nblend_module_header, 40, "\nsingle periodic face %s for this sequence\n",
              allowed ? "allowed" : "not allowed");
    if (allowed) suspend_rest_of_ring(edge);
    // Without permission to serve the whole sequence, the ring is still accepted if all the edges
    // lie between the same two faces. Nothing is suspended in that case.
    return allowed || between_same_faces(*edge->seq);
  }
};

discard_result delete_with_back_loops(FACE* face) {
  // The loops are gathered first, because the partner links are gone once the face is deleted.
  std::vector<LOOP*> back_loops;
  for (COEDGE const* coedge : coedges_of(face)) {
    if (runs_along(find_seg_attrib(coedge)) && coedge->partner()) back_loops.push_back(coedge->partner()->loop());
  }
  LOOP const* own = face->loop();
  extract_face(face);
  delete_face(face);
  for (LOOP* loop : back_loops) {
    // `own` is only compared as an address here, since its loop has gone with the face. Meeting it
    // means that the face bordered itself, and the loops still waiting are left alone.
    if (loop == own) return discard_self_bordering;
    // A loop that borders the face along several coedges is listed several times, and is deleted
    // only at the first.
    if (!loop || loop->is_lost()) continue;
    extract_loop(loop, true);
    delete_loop(loop);
  }
  return discard_ok;
}

}  // namespace

discard_result discard_faces(BODY* proto_body, blend_edge* edge, bl_end_condition start_cond, bl_end_condition end_cond,
                             bool start_definite) {
  QEL_TRACE(nblend_module_header, 20, "\nEntering discard_faces\n");
  face_judge const judge{edge, start_cond, end_cond, start_definite};
  discard_result result = discard_ok;
  for (FACE* face : faces_of(proto_shell(proto_body))) {
    if (face->is_lost()) continue;
    QEL_TRACE_ITEMS(nblend_module_header, 30, "\n- - - - Examining face:- - - - \n", shown(bl_debug_face, face, 2));
    verdict const fate = judge(face);
    QEL_TRACE(nblend_module_header, 30, "\nVerdict is %s face (%s occurred)",
              fate == verdict::keep ? "NOT to kill" : "to KILL",
              fate == verdict::bad_ends ? "fatal error 100" : "no fatal errors");
    if (fate == verdict::keep) continue;
    discard_result const deletion = delete_with_back_loops(face);
    // Later problems do not replace an earlier one, and for the same face bad ends take precedence
    // over the outcome of the deletion.
    if (result == discard_ok) result = fate == verdict::bad_ends ? discard_bad_ends : deletion;
  }
  QEL_TRACE(nblend_module_header, 20, "\nLeaving discard_faces with %d\n", result);
  return result;
}

}  // namespace qel
