/*
 * Finds which pairs of faces can carry the cap boundary on from the end of a new edge, and whether
 * the boundary has closed there. Walks round the crossings, over coedges and their partners,
 * collect the faces into two lists, together with those known from the cap records met on the way.
 * The completeness check and the making of new states both read these lists, so they have to be
 * filled first. Each pair that passes the tests becomes a child of the current state.
 */
#include "blnd/blend_stage1_protoend_capping/src/next_faces.hpp"

#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/internal_shortcuts.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/queries.hpp"

namespace qel {

using namespace cap_walks;

namespace {

// From one free edge of an open fan, the coedge on the other.
COEDGE* far_side_of_fan(COEDGE* coedge, bool forwards, bool convex) {
  // Direction and convexity are both flipped by the caller, as this goes back round the fan. If a
  // single face lies between the two free edges, the first step already finds the far one.
  for (step_limit limit;; limit.step()) {
    coedge = along_loop(coedge, forwards);
    COEDGE* const across = cap_partner(coedge, !convex);
    if (!across) return coedge;
    coedge = across;
  }
}

// Crosses the coedge's edge, on a walk that turns about a vertex by going `forwards` in each loop.
COEDGE* cross_in_fan(COEDGE* coedge, face_face_int const& crossing, bool forwards, bool convex) {
  // At a vertex a free edge does not end the walk: it resumes at the other side of the gap, on a
  // coedge that lies to the vertex as a partner would have. Inside an edge there is no fan to go
  // round, and the result is null.
  COEDGE* const across = cap_partner(coedge, convex);
  return across || crossing.inside_edge() ? across : far_side_of_fan(coedge, !forwards, convex);
}

void add_faces_round(face_face_int const& crossing, blend_end end, bool convex, ENTITY_LIST& faces) {
  bool const at_vertex = !crossing.inside_edge();
  auto const visit = [&](COEDGE const* coedge, blend_end which_end) {
    faces.add(cap_get_face(coedge));
    add_extra_faces(find_cap_att(coedge), at_vertex, which_end, convex, faces);
  };
  COEDGE* start = end == at_start ? crossing.entering : crossing.leaving;
  if (at_vertex) start = along_loop(start, end == at_start);

  // At a vertex, `start` has just been moved to the other coedge of its face there, so this
  // crosses into the next face. Its own face comes last, just before the walk is back at `first`.
  COEDGE* const first = cross_in_fan(start, crossing, end == at_start, convex);
  step_limit limit;
  for (COEDGE* coedge = first; coedge; limit.step()) {
    visit(coedge, opposite(end));
    // The coedge by which the walk came in has the vertex at one end, and the one by which it goes
    // out has it at the other. Each is visited with its own end, for that selects the crossing in
    // its record.
    if (at_vertex) visit(coedge = along_loop(coedge, end == at_start), end);
    coedge = cross_in_fan(coedge, crossing, end == at_start, convex);
    if (coedge == first) break;
  }
  if (!at_vertex) return;
  for (ATT_CAP_INFO const* record : attribs_of<ATT_CAP_INFO>(crossing.entering->end())) {
    faces.add(record->face());
    add_extra_faces(record, true, opposite(end), convex, faces);
  }
}

bool may_follow(int_state const* state, FACE const* first, FACE const* second) {
  if (!first->geometry() || !second->geometry() || first->geometry() == second->geometry()) return false;
  // A face may not change sides. After the pair A, B, the pairs A, C and C, B pass this test, but
  // B, C and C, A do not.
  if (first == state->face2() || second == state->face1()) return false;

  cap_info const& info = *state->info();
  cap_open_faces const* const neighbours = info.open_faces->first_neighbour();
  auto const between_blends = [&](FACE const* own, FACE const* other) {
    return neighbours && info.open_faces->is_blend_face(own) && neighbours->is_blend_face(other);
  };
  bool const first_on_blank = get_owning_body(first) == info.blank;
  bool const second_on_blank = get_owning_body(second) == info.blank;
  if (!first_on_blank && !second_on_blank && !between_blends(first, second) && !between_blends(second, first))
    return false;
  // Two active faces never make a pair. Two faces of the blank do so only if the second is active
  // and the first is not, so at most one of their two orders is admitted.
  if (!info.active_faces.lookup(second)) return !(first_on_blank && second_on_blank);
  return !info.active_faces.lookup(first);
}

// Whether the boundary of the cap may go on between the same two faces. It may unless the curve leaves the first of
// them; and where the curve itself ends on that face's boundary, it only seems to.
bool may_repeat(face_face_int const* first_end, cap_direction direction, curve const& path) {
  if (!cap_cont_is(first_end, cap_ahead, direction, cont_out)) return true;
  QELinterval const range = path.param_range();
  // On a range from 0 to 1, a crossing at 1 may pass and one at 0.5 may not. A periodic curve is
  // left out, since the ends of its range are no real ends.
  return !path.periodic() && cap_get_cont(first_end, cap_behind, direction) == cont_on &&
         (std::fabs(first_end->param - range.start_pt()) < QELresnor ||
          std::fabs(first_end->param - range.end_pt()) < QELresnor);
}

}  // namespace

void cap_suggest_faces(std::span<face_face_int* const> crossings, blend_end end, bool convex, ENTITY_LIST& faces) {
  for (face_face_int const* crossing : crossings) {
    if (crossing && crossing->entering) add_faces_round(*crossing, end, convex, faces);
  }
}

void cap_suggest_next_faces(std::span<face_face_int* const> crossings, int split, blend_end end, bool convex,
                            ENTITY_LIST& first_faces, ENTITY_LIST& second_faces) {
  // With three crossings and a split of 1, the first serves the first faces and the other two the
  // second. The split must lie between 0 and the number of crossings.
  cap_suggest_faces(crossings.first(split), end, convex, first_faces);
  cap_suggest_faces(crossings.subspan(split), end, convex, second_faces);
}

void add_extra_faces(ATT_CAP_INFO const* record, bool at_vertex, blend_end end, bool convex, ENTITY_LIST& faces) {
  if (!record) return;
  if (!at_vertex) {
    if (COEDGE const* const coincident = record->coi_coedge()) faces.add(cap_get_face(cap_partner(coincident, convex)));
    return;
  }
  // A vertex has no two ends, so the crossing in its record is read from the start slot whichever
  // end is asked for.
  face_face_int const* const crossing = record->ffi(end == at_start || is_VERTEX(record->owner()) ? at_start : at_end);
  if (!crossing || !crossing->entering) return;
  if (crossing->inside_edge()) {
    faces.add(cap_get_face(cap_partner(crossing->entering, convex)));
    return;
  }
  COEDGE const* const start = end == at_end ? crossing->entering : crossing->leaving;
  step_limit limit;
  // Unlike the walk round a crossing, this one stops at a free edge and does not resume beyond the
  // gap.
  for (COEDGE const* coedge = start; coedge && !coedge->is_lost(); limit.step()) {
    faces.add(cap_get_face(coedge));
    coedge = cap_partner(along_loop(coedge, end == at_end), convex);
    if (coedge == start) break;
  }
}

bool ffi_joins_external(face_face_int const* crossing, blend_end end, bool convex) {
  if (!crossing) return false;
  COEDGE* const start = end == at_start ? crossing->leaving : crossing->entering;
  step_limit limit;
  // The starting coedge is tested before any step. At a vertex, the walk then tests one coedge in
  // each face it enters, the one by which it came in.
  for (COEDGE* coedge = start; coedge; limit.step()) {
    if (find_cap_att(coedge)) return true;
    if (!crossing->inside_edge()) coedge = along_loop(coedge, end == at_end);
    coedge = cross_in_fan(coedge, *crossing, end == at_end, convex);
    if (coedge == start) break;
  }
  return false;
}

bool cap_check_complete(face_face_int const* first_end, face_face_int const* second_end, face_face_int const* sheet_end,
                        bool univex, cap_info const* info, ENTITY_LIST const& first_faces,
                        ENTITY_LIST const& second_faces) {
  if (univex) {
    // The first side needs more than a join: if the crossing has an entering coedge, that must lie
    // on a blend face. The join is tested first because it is false for a null crossing, which the
    // next line could not take.
    if (ffi_joins_external(first_end, info->end, info->convex) &&
        (!first_end->entering || info->open_faces->is_blend_face(first_end->entering->face())))
      return true;
    if (ffi_joins_external(second_end, info->end, info->convex)) return true;
  }
  if (!sheet_end) return false;
  // The caps on the two sides of a coedge must come from different lists. An external coedge needs
  // its own cap among the first faces, a univex one takes either order, and the rest need their
  // own among the second.
  return std::ranges::any_of(coedges_round(*sheet_end), [&](COEDGE const* coedge) {
    FACE const* const own = cap_face_of(coedge);
    FACE const* const across = cap_face_of(coedge->partner());
    bool const own_first = first_faces.contains(own) && second_faces.contains(across);
    bool const own_second = second_faces.contains(own) && first_faces.contains(across);
    return coed_univex(coedge) ? own_first || own_second : coed_external(coedge) ? own_first : own_second;
  });
}

std::vector<cap_state_ptr> cap_make_new_states(int_state* state, ENTITY_LIST const& first_faces,
                                               ENTITY_LIST const& second_faces, face_face_int const* first_end,
                                               cap_direction direction, curve const& path, QELposition const& end_point,
                                               double end_tolerance) {
  // Only a state on the blank can be barred from going on between the same two faces.
  bool const repeats = state->type() != int_state_on_blank || may_repeat(first_end, direction, path);
  std::vector<cap_state_ptr> children;
  // Two first and three second faces give at most six children. If no pair is admitted the result
  // is empty, and this state leads no further.
  for (FACE* first : first_faces.array<FACE>()) {
    for (FACE* second : second_faces.array<FACE>()) {
      if (!may_follow(state, first, second)) continue;
      if (!repeats && first == state->face1() && second == state->face2()) continue;
      auto const child = make_handle<int_state>(end_point, first, second, state->int_info(), end_tolerance, state);
      cap_find_coi_edge(state, child.get(), first_end);
      children.emplace_back(child);
    }
  }
  return children;
}

}  // namespace qel
