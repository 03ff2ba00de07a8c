/*
 * Merges a cap into the sheet that it closes and, if asked, deletes what the cap has cut off.
 * cap_imprint drives the work: it sorts the cap's coedges, makes vertices at their crossings,
 * settles the attributes, moves the faces over and has the slits cut, on one bulletin board so
 * that a failure can be undone. The order matters, since attributes are sorted by owning body and
 * that tells cap from sheet only while the two are apart. Likewise update_tool_vertex hands over a
 * vertex's attributes before its edges.
 */
#include "blnd/blend_stage1_protoend_capping/src/cap_imprint.hpp"

#include <algorithm>

#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/imprint_utilities.hpp"
#include "blnd/blend_stage1_protoend_capping/src/next_faces.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"

namespace qel {

namespace {

// The coedges of a cap that lie on blend faces.
struct cap_boundary {
  ENTITY_LIST along;   // on the sheet being closed
  ENTITY_LIST beside;  // on the faces of the neighbouring blend
  bool consistent = true;

  cap_boundary(BODY const* cap, BODY const* sheet, cap_open_faces const* open_faces) {
    cap_open_faces const* neighbours = open_faces ? open_faces->first_neighbour() : nullptr;
    for (COEDGE* coedge : coedges_of(cap)) {
      FACE const* face = cap_face_of(coedge);
      if (!face) continue;
      // The neighbour's faces are tested first, so a coedge on one of them is never counted as
      // `along`. Without `open_faces` the owner of the named face decides.
      if (neighbours && neighbours->is_blend_face(face)) {
        beside.add(coedge);
      } else if (open_faces ? open_faces->is_tool_face(face) : get_owning_body(face) == sheet) {
        along.add(coedge);
        // Both neighbours are tested because the list is still growing: a pair is passed over when
        // its first coedge is added and tested when its second is.
        consistent = consistent && agree(coedge->previous(), coedge) && agree(coedge, coedge->next());
      }
    }
  }

  // Where two of them meet, either both are on the boundary of a face or neither is.
  bool agree(COEDGE const* before, COEDGE const* after) const {
    if (!along.contains(before) || !along.contains(after)) return true;
    return !find_cap_att(before)->end_ffi() == !find_cap_att(after)->start_ffi();
  }
};

// After `split` has been cut at `point`, edge parameter `t`: puts the crossing on the right pieces.
void follow_split(face_face_int& crossing, COEDGE const* split, QELposition const& point, double t) {
  auto const on_split_edge = [&](COEDGE const* coedge) { return coedge && coedge->edge() == split->edge(); };
  if (!on_split_edge(crossing.entering) && !on_split_edge(crossing.leaving)) return;

  if (same_point(crossing.int_point, point)) {
    // The cut leaves `split` the part up to the point and puts the new piece after it. A coedge of
    // the other sense keeps the same half of the edge, which for it lies beyond the point, so
    // there it is the entering side that changes.
    if (crossing.entering->sense() == split->sense()) {
      crossing.leaving = crossing.entering->next();
    } else {
      crossing.entering = crossing.entering->previous();
    }
    crossing.entering_param = edge_param_at_end(crossing.entering);
    crossing.leaving_param = edge_param_at_start(crossing.leaving);
    return;
  }
  auto const move_on = [&](COEDGE*& coedge, double param) {
    // With a cut at t = 4 on a FORWARD coedge, a crossing at 6 moves to the new piece and one at 2
    // stays. A REVERSED coedge keeps the higher parameters, so there the one at 2 moves.
    if (on_split_edge(coedge) && (t < param) == (split->sense() == FORWARD))
      coedge = coedge->sense() == split->sense() ? coedge->next() : coedge->previous();
  };
  move_on(crossing.entering, crossing.entering_param);
  move_on(crossing.leaving, crossing.leaving_param);
}

// Makes a vertex of the sheet at the crossing if there is none, keeping `all` the crossings right.
void split_at_crossing(face_face_int const& crossing, std::vector<face_face_int*> const& all) {
  if (!crossing.inside_edge()) return;
  COEDGE* const coedge = crossing.entering;
  // Copied, because this crossing is itself in `all` and follow_split changes it during the loop.
  QELposition const point = crossing.int_point;
  double const t = crossing.entering_param;
  cap_split_coedge(coedge, point, {.copy_edge_face_ints = true, .trim = true});
  for (face_face_int* other : all) follow_split(*other, coedge, point, t);
}

std::vector<face_face_int*> crossings_to_edit(ENTITY_LIST const& coedges) {
  std::vector<face_face_int*> crossings;
  for (ENTITY const* coedge : coedges) {
    ATT_CAP_INFO const* info = find_cap_att(coedge);
    if (!info) continue;
    // Comes before the crossings are handed out, as the callers change them in place.
    info->backup();
    for (face_face_int* crossing : {info->start_ffi(), info->end_ffi()}) {
      if (crossing) crossings.push_back(crossing);
    }
  }
  return crossings;
}

// Faces in other bodies are passed over. Null if none is in the sheet, and then
// dump_tool_faces_to_blank moves nothing.
SHELL* shell_met_by(ENTITY_LIST const& along, BODY const* sheet) {
  for (COEDGE const* coedge : along.array<COEDGE>()) {
    FACE const* face = cap_get_face(coedge);
    if (get_owning_body(face) == sheet) return face->shell();
  }
  return nullptr;
}

// Deletion lists do not roll back, so the marks made since the board opened must leave them first.
void withdraw_new_deletion_marks() {
  for (ENTITY* entity : entities_changed_in_board()) {
    if (is_ATTRIB_DEL(entity) && entity->bulletin_type() == CREATE_BULLETIN) entity->lose();
  }
}

// Tells the neighbouring blend, at each place where the cap crosses its spring, to go on capping from this coedge.
void leave_shadows(COEDGE* coedge, blend_end end, bool convex) {
  std::vector<face_face_int*> const crossings = crossings_to_edit({coedge});
  ATT_CAP_INFO const* info = find_cap_att(coedge);
  for (bool const start : {true, false}) {
    face_face_int* const crossing = info ? info->ffi(start ? at_start : at_end) : nullptr;
    if (!crossing || !ffi_joins_external(crossing, end, convex)) continue;
    // Once the crossing is a vertex, the entering piece ends there and the leaving one starts
    // there, so the contact taken below at that end is the one at the crossing.
    split_at_crossing(*crossing, crossings);
    ATT_BL_SEG const* segment = find_seg_attrib(start ? crossing->entering : crossing->leaving);
    if (!segment) continue;
    support_entity* const support = segment->contact(start ? at_end : at_start)->support();
    // The side depends on the support's sense and on the end: at the start a reversed support
    // gives leaving_side, at the end one that is not reversed does.
    if (blend_int* contact = find_blend_int_at_pos(crossing->int_point, support, false))
      contact->set_shadow_capping_coed(coedge, support->reversed == start ? leaving_side : entering_side,
                                       start ? coedge->start_param() : coedge->end_param());
  }
}

// A loop is marked while a slit in it leads nowhere, so that it has not been cut in two.
bool cuts_right_across(COEDGE const* coedge, bool concave) {
  // Two partner steps from the slit reach the opposite coedge of the ring of four. It must lie in
  // another loop than this coedge before the slit counts as cutting across.
  COEDGE const* slit = cap_coedge_across(coedge, concave);
  return !find_cap_att(coedge->loop()) && !find_cap_att(slit->loop()) &&
         slit->partner()->partner()->loop() != coedge->loop();
}

template <class Attribute, class Unwanted>
void lose_attribs_if(ENTITY const* owner, Unwanted unwanted) {
  for (Attribute* attrib : attribs_of<Attribute>(owner)) {
    if (unwanted(attrib->face())) attrib->lose();
  }
}

template <class Visit>
void for_each_record_on(EDGE const* edge, Visit visit) {
  for (ATTRIB_EFINT const* attrib : attribs_of<ATTRIB_EFINT>(edge)) {
    for (ATTRIB_EFINT::side_list const& list : attrib->lists()) {
      for (edge_face_int& record : records_of(list.records)) visit(record);
    }
  }
}

// `first` is put in by hand, so that it is handled even if the vertex does not lead to it.
ENTITY_LIST edges_at(VERTEX const* vertex, EDGE* first) {
  ENTITY_LIST edges{first};
  cap_all_edges(vertex, edges);
  return edges;
}

}  // namespace

bool cap_imprint(BODY* cap, BODY* sheet, cap_open_faces const* open_faces, bool concave, blend_end end, bool may_delete,
                 bool& deleted, ENTITY_LIST* face_ints, ENTITY_LIST* tool_coedges) {
  deleted = false;
  cap_boundary boundary(cap, sheet, open_faces);
  // Tested before the board opens and anything is touched, so a refusal here has nothing to undo.
  if (!boundary.consistent || boundary.along.empty()) return false;

  bulletin_board merge;
  std::vector<face_face_int*> const crossings = crossings_to_edit(boundary.along);
  // The whole list goes along, because a split also shifts the other crossings on the same edge.
  for (face_face_int const* crossing : crossings) split_at_crossing(*crossing, crossings);
  // Must come before the faces move: afterwards the cap's own faces belong to the sheet too, and
  // attributes against them would be dropped with the rest.
  cap_premerge_update_attributes(cap, sheet);
  dump_tool_faces_to_blank(cap, shell_met_by(boundary.along, sheet));
  if (!stitch_tool_and_blank(boundary.along, concave, sheet, open_faces ? open_faces->first_neighbour() : nullptr,
                             face_ints)) {
    // Has to run while the board is still open; leaving without keep() then undoes the merge.
    withdraw_new_deletion_marks();
    return false;
  }
  merge.keep();
  delete_body(cap);

  for (COEDGE* coedge : boundary.beside.array<COEDGE>()) {
    if (tool_coedges && tool_coedges->contains(coedge)) leave_shadows(coedge, end, !concave);
  }
  if (!may_delete) return true;

  // Judged before the marks on the loops are wiped below, since cuts_right_across reads them. A
  // single slit that does not cut across prevents the deletion; the result is still true, with
  // `deleted` false.
  bool const cut_off = std::ranges::all_of(boundary.along.array<COEDGE>(),
                                           [&](COEDGE const* coedge) { return cuts_right_across(coedge, concave); });
  for (LOOP* loop : loops_of(sheet)) lose_attribs<ATT_CAP_INFO>(loop);
  deleted = cut_off && cap_delete_coedges(boundary.along, true, tool_coedges);
  return true;
}

void dump_tool_faces_to_blank(BODY* tool, SHELL* shell) {
  if (!shell) return;
  for (FACE* face : faces_of(tool)) {
    extract_face(face);
    add_face(shell, face);
  }
}

void cap_premerge_update_attributes(BODY* cap, BODY* sheet) {
  auto const in_sheet = [&](FACE const* face) { return get_owning_body(face) == sheet; };
  for (VERTEX const* vertex : vertices_of(cap)) lose_attribs_if<ATTRIB_EFINT>(vertex, in_sheet);
  for (EDGE const* edge : edges_of(cap)) {
    lose_attribs_if<ATTRIB_EFINT>(edge, in_sheet);
    // The records that survive must name the body that is about to own their edge.
    for_each_record_on(edge, [&](edge_face_int& record) { record.body = sheet; });
  }
  for (FACE const* face : faces_of(cap))
    lose_attribs_if<ATTRIB_FACEINT>(face, [&](FACE const* other) { return !other || in_sheet(other); });
}

void cap_premerge_update_attributes(VERTEX* going, EDGE* edge, VERTEX* kept) {
  if (going == kept) return;
  for (ATTRIB_EFINT* attrib : attribs_of<ATTRIB_EFINT>(going)) {
    // Where the kept vertex already has an attribute for that face, its own wins and the other is
    // left on the old vertex.
    if (!find_vfint(kept, attrib->face())) attrib->move(kept);
  }
  for (ATT_CAP_INFO* info : attribs_of<ATT_CAP_INFO>(going)) info->move(kept);
  // The edges are found through the old vertex, so this has to happen before their ends are moved.
  for (EDGE const* each : edges_at(going, edge).array<EDGE>()) {
    for_each_record_on(each, [&](edge_face_int& record) {
      if (record.vertex == going) record.vertex = kept;
    });
  }
}

void update_tool_vertex(COEDGE* coedge, VERTEX* kept, blend_end end) {
  VERTEX* const going = end == at_start ? coedge->start() : coedge->end();
  if (going == kept) return;
  cap_premerge_update_attributes(going, coedge->edge(), kept);
  // Listed while the old vertex still leads to them. After the move each is made reachable from
  // the kept vertex, or a walk from there could miss it.
  std::vector<EDGE*> const edges = edges_at(going, coedge->edge()).array<EDGE>();
  move_edge_ends(edges, going, kept);
  for (EDGE* edge : edges) cap_make_reachable(kept, edge);
  going->lose();
}

// cap_partner takes a convex flag, hence the negation.
COEDGE* cap_coedge_across(COEDGE const* coedge, bool concave) { return cap_partner(coedge, !concave); }

// The coedge across runs the opposite way, so its next() starts where this one starts and the walk
// turns about that vertex, while previous() turns about the end. An open border, or a full turn
// that finds nothing, gives null.
COEDGE* find_joined_coedge(COEDGE* coedge, bool concave, bool backwards) {
  ENTITY_LIST passed;
  while (coedge && !passed.contains(coedge)) {
    passed.add(coedge);
    COEDGE* const across = cap_coedge_across(coedge, concave);
    if (!across || find_cap_att(across)) return across;
    coedge = backwards ? across->previous() : across->next();
  }
  return nullptr;
}

}  // namespace qel
