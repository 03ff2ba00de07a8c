/*
 * Edits the topology that capping needs: it splits edges and faces, joins loops, finds the edges
 * round a vertex and completes new capping faces. Splits and joins move attributes along with the
 * entities, and the order of steps matters because links and ends are read before they are
 * overwritten. Cutting a coedge cuts its edge for the whole ring of partners, then restores the
 * rule that every edge at a vertex can be reached from the vertex's own list. The completion
 * functions work from faces down to coedges, using the cap attributes to find the original face
 * and the parameter curves.
 */
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"

#include <algorithm>

#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/src/split_edge_records.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// Adds the edges of the fan in which the coedge lies, at its start or at its end. Stops at the one that is sought.
bool accumulate_edges(COEDGE* coedge, bool starts, ENTITY_LIST& edges, ENTITY_LIST& visited,
                      EDGE const* sought = nullptr) {
  // The walk goes both ways from a coedge: to its partner, and to its neighbour in the loop at the
  // same vertex. The visited list is shared by all the recursion, which is what ends it on a
  // closed fan.
  while (coedge && !visited.contains(coedge)) {
    if (sought && coedge->edge() == sought) return true;
    visited.add(coedge);
    edges.add(coedge->edge());
    // `starts` tells which end of the coedge is at the vertex. A partner of opposite sense has its
    // other end there, so the flag flips; one of equal sense keeps it.
    if (COEDGE* partner = coedge->partner();
        partner && accumulate_edges(partner, starts == (partner->sense() == coedge->sense()), edges, visited, sought)) {
      return true;
    }
    if (accumulate_edges(starts ? coedge->previous() : coedge->next(), !starts, edges, visited, sought)) return true;
    // A closed coedge has both ends at the vertex, so the walk must also go on from its other end.
    if (coedge->start() != coedge->end()) return false;
    coedge = starts ? coedge->next() : coedge->previous();
  }
  return false;
}

bool accumulate_edges(VERTEX const* vertex, ENTITY_LIST& edges, EDGE const* sought = nullptr) {
  ENTITY_LIST visited;
  // A vertex may list several edges, one for each fan that cannot be reached from the others, so
  // each is tried. Listed edges without a coedge are passed over and not collected.
  for (int i = 0; i < vertex->count_edges(); ++i) {
    COEDGE* const first = vertex->edge(i) ? vertex->edge(i)->coedge() : nullptr;
    if (first && accumulate_edges(first, first->start() == vertex, edges, visited, sought)) return true;
  }
  return false;
}

// Where the point lies on the coedge's edge, within the edge's range.
double split_param_of(COEDGE const* coedge, QELposition const& point, opt_ref<double const> param) {
  EDGE const* edge = coedge->edge();
  curve const& path = edge->geometry()->equation();
  // A given parameter runs along the coedge, while one found from the point runs along the curve,
  // so a different sense decides the sign. On a reversed coedge, a given -2 is 2 on its edge,
  // before it is brought into the edge's range by whole periods.
  bool const negate = param ? coedge->sense() : edge->sense();
  double const t = param ? *param : path.param(point);
  return reduce_to_range(edge->param_range(), path.natural_period(), negate ? -t : t);
}

// Cuts the edge at the vertex. It keeps its start, or its end; the rest is the new edge, which has no coedges yet.
EDGE* cut_edge(EDGE* edge, VERTEX* middle, bool keep_start) {
  EDGE* const rest = is_TEDGE(edge) ? new TEDGE(nullptr, nullptr, edge->geometry(), edge->sense(), edge_cvty_unknown,
                                                NULL_REF, edge->get_tolerance())
                                    : new EDGE(nullptr, nullptr, edge->geometry(), edge->sense());
  // The ends of the new edge must be set first, since the next step overwrites one of the old
  // edge's ends.
  rest->set_start(keep_start ? middle : edge->start());
  rest->set_end(keep_start ? edge->end() : middle);
  keep_start ? edge->set_end(middle) : edge->set_start(middle);
  middle->set_edge(edge);
  return rest;
}

void merge_shells(SHELL* kept, SHELL* joined) {
  std::vector<FACE*> faces = faces_of(joined);
  std::ranges::reverse(faces);
  for (FACE* face : faces) add_face(kept, face);
  // The emptied shell must let go of the moved faces before it is removed, as they now belong to
  // the kept shell.
  joined->set_face(nullptr);
  remove_shell(joined);
}

}  // namespace

FACE* cap_get_face(COEDGE const* coedge) {
  if (!coedge) return nullptr;
  ATT_CAP_INFO const* info = find_cap_att(coedge);
  return info ? info->face() : coedge->face();
}

// Chooses a neighbour in the ring of partners by direction along the edge. In a ring A, B, C with
// A forward, asking forward from A gives B and asking backward gives C; for a reversed A it is the
// other way round. A ring of two has only one answer.
COEDGE* cap_partner(COEDGE const* coedge, bool forward) {
  COEDGE* const partner = coedge->partner();
  if (!partner) return nullptr;
  COEDGE const* const second = partner->partner();
  // Here the partner and its own partner point at each other and leave this coedge out, so the
  // ring does not close and cannot be walked.
  if (second && second != coedge && second->partner() == partner) sys_error(BL_CAP_COMPLEX);
  if (second == coedge || forward == (coedge->sense() == FORWARD)) return partner;
  for (COEDGE* member : partners_of(coedge)) {
    // The partner links run one way only, so the coedge before this one is found by searching for
    // the member that points to it.
    if (member->partner() == coedge) return member;
  }
  return nullptr;
}

void cap_all_edges(VERTEX const* vertex, ENTITY_LIST& edges) { accumulate_edges(vertex, edges); }

bool cap_edge_reachable(VERTEX const* vertex, EDGE const* edge) {
  ENTITY_LIST edges;
  return edge && accumulate_edges(vertex, edges, edge);
}

void cap_make_reachable(VERTEX* vertex, EDGE* edge) {
  if (!cap_edge_reachable(vertex, edge)) vertex->add_edge(edge);
}

void cap_link(COEDGE* before, COEDGE* after) { link_coedges(before, after); }

COEDGE* cap_new_coedge(EDGE* edge, bool reversed) { return make_coedge(edge, reversed); }

// The given coedge keeps its start and the returned one follows it in the loop, whichever way the
// edge runs.
COEDGE* cap_split_coedge(COEDGE* coedge, QELposition const& point, coedge_cut how) {
  EDGE* const edge = coedge->edge();
  bool const forward = coedge->sense() == FORWARD;
  bool const closed = edge->start() == edge->end();
  // The far end, the range and whether the edge is closed must be read here, because cutting the
  // edge changes its vertices.
  VERTEX* const far_end = coedge->end();
  QELinterval const range = edge->param_range();
  double const t = edge->geometry() ? split_param_of(coedge, point, how.param) : 0.0;

  VERTEX* const middle =
      is_TEDGE(edge) ? new TVERTEX(new APOINT(point), edge->get_tolerance()) : new VERTEX(new APOINT(point));
  // A forward coedge starts where its edge starts and a reversed one where its edge ends, so this
  // choice leaves the old edge at the coedge's start.
  EDGE* const rest = cut_edge(edge, middle, forward);
  // The pieces share the parameter curves and records of the whole, so they must stay in its period.
  if (edge->geometry()) {
    // With a range of 0 to 10 cut at 4, a forward coedge leaves the old edge 0 to 4 and the new
    // one 4 to 10. A reversed coedge swaps the two.
    ensure_range(forward ? edge : rest, QELinterval(range.start_pt(), t));
    ensure_range(forward ? rest : edge, QELinterval(t, range.end_pt()));
  }

  std::vector<COEDGE*> ring = partners_of(coedge);
  // The given coedge goes first so that its piece is the first of the pieces. Both lists keep the
  // same order, on which the pairing of attributes below relies.
  ring.insert(ring.begin(), coedge);
  std::vector<COEDGE*> pieces;
  for (COEDGE* member : ring) {
    COEDGE* const piece = pieces.emplace_back(cap_new_coedge(rest, member->sense()));
    bool const follows = member->sense() == coedge->sense();
    // A member that runs against the coedge meets the new edge first, so its piece goes before it.
    // The outer neighbour must be linked first: once the member points to its piece, the old
    // neighbour can no longer be read from it.
    cap_link(follows ? piece : member->previous(), follows ? member->next() : piece);
    cap_link(follows ? member : piece, follows ? piece : member);
    piece->set_geometry(member->geometry());
    piece->set_owner(member->owner());
    if (TCOEDGE* tolerant = entity_cast<TCOEDGE>(member)) tolerant->set_param_range(NULL_REF);
  }
  set_partner_ring(rest, pieces);

  far_end->replace_edge(edge, rest);
  // Both pieces of a closed edge touch this vertex, yet the replacement above names only the new
  // one. The check walks partners and neighbours, so it has to come after all the linking.
  if (closed) {
    cap_make_reachable(far_end, edge);
    cap_make_reachable(far_end, rest);
  }

  split_attrib(edge, rest);
  for (std::size_t i = 0; i < ring.size(); ++i) split_attrib(ring[i], pieces[i]);
  if (how.copy_edge_face_ints) {
    for (ATTRIB_EFINT* original : attribs_of<ATTRIB_EFINT>(edge)) {
      ATTRIB_EFINT* const copy = copy_attrib_efint(original, rest);
      fix_up_efints(original);
      fix_up_efints(copy);
    }
  }
  if (how.trim) {
    trim_edge_geom(edge);
    trim_edge_geom(rest);
  }
  return pieces.front();
}

// No coedges are relinked here, so the rings of the two coedges must already have been parted. The
// other loops of the face stay with the old face.
FACE* cap_split_face(COEDGE* kept, COEDGE* moved, bool copy_face_ints) {
  LOOP* const loop = kept->loop();
  FACE* const face = loop->face();
  // The loop's old start may be in the ring that moves away.
  loop->set_start(kept);
  LOOP* const new_loop = new LOOP(moved);
  FACE* const new_face = new FACE(new_loop, nullptr, face->geometry(), face->sense());
  new_face->set_sides(face->sides());
  if (face->shell()) add_face(face->shell(), new_face);
  // The face has lost part of its area, so its stored bound no longer fits.
  face->set_bound(nullptr);

  split_attrib(loop, new_loop);
  split_attrib(face, new_face);
  if (copy_face_ints) {
    for (ATTRIB_FACEINT* original : attribs_of<ATTRIB_FACEINT>(face)) copy_attrib_faceint(original, new_face);
  }
  return new_face;
}

// The two rings must already be linked into one, because the walk from `kept` is what brings the
// other loop's coedges over.
LOOP* cap_join_loops(COEDGE* kept, COEDGE* joined, bool remove_empty_face) {
  LOOP* const loop = kept->loop();
  // This must be read before the coedges are given their new loop, after which the old one could
  // not be found.
  LOOP* const going = joined->loop();
  FACE* const face = loop->face();
  FACE* const other_face = going->face();
  if (face->shell() && other_face->shell() && face->shell() != other_face->shell())
    merge_shells(face->shell(), other_face->shell());

  for (COEDGE* coedge : ring_of(kept)) coedge->set_loop(loop);
  loop->set_start(kept);
  if (going == loop) return loop;
  going->set_start(nullptr);
  remove_loop(going);
  // If both loops were on one face, that face still has the kept loop and so is not removed.
  if (remove_empty_face && !other_face->loop()) {
    merge_attrib(face, other_face);
    remove_face(other_face);
  }
  return loop;
}

void cap_delete_body(BODY* body) {
  if (!body || body->is_lost()) return;
  for (FACE* face : faces_of(body)) delete_face(face);
  delete_body(body);
}

std::unique_ptr<pcurve> cap_trim_pcurve(std::unique_ptr<pcurve> whole, QELinterval const& range) {
  if (whole) whole->trim(range);
  return whole;
}

ATTRIB_FACEINT* copy_attrib_faceint(ATTRIB_FACEINT* original, FACE* onto) {
  auto* const copy = new ATTRIB_FACEINT(onto, original->face(), copy_records(original->intersect()));
  split_attrib(original, copy);
  return copy;
}

void cap_complete_capping_faces(BODY* body, ENTITY_LIST const& faces) {
  for (LOOP* loop : loops_of(body)) {
    for (COEDGE* coedge : coedges_of(loop)) {
      FACE* const original = cap_face_of(coedge);
      if (!faces.contains(original) || !coedge->partner() || coedge->partner()->loop() == loop) continue;
      cap_complete_capping_face(coedge, original);
      // One coedge is enough for each loop, as completing the face deals with the whole ring.
      break;
    }
  }
}

void cap_complete_capping_face(COEDGE* coedge, FACE* original) {
  FACE* const face = coedge->face();
  if (face->geometry() != original->geometry()) {
    face->set_geometry(original->geometry());
    face->set_sense(original->sense());
  }
  for (ATTRIB_FACEINT* known : attribs_of<ATTRIB_FACEINT>(original)) {
    // Intersections already known on the face are not copied again, so a second call adds no
    // duplicates.
    if (!find_faceint(face, known->face())) copy_attrib_faceint(known, face);
  }
  // The attribute must be on the face before the coedges are completed, since each of them
  // compares its own record with it.
  if (!find_cap_att(face)) new ATT_CAP_INFO(face, original);
  for (COEDGE* member : ring_of(coedge)) cap_complete_coedge(member);
}

void cap_complete_coedge(COEDGE* coedge) {
  ATT_CAP_INFO* const info = find_cap_att(coedge);
  ATT_CAP_INFO const* face_info = find_cap_att(coedge->face());
  if (!info || !face_info || info->face() != face_info->face()) return;
  // The sources are tried in order: a recorded parameter curve, an index into those of the edge's
  // curve, where 0 means none, and last a newly made one. A recorded curve is copied before it is
  // trimmed, so the record keeps its full length.
  if (info->pcur()) {
    coedge->set_geometry(new PCURVE(*cap_trim_pcurve(cap_copy_pcurve(info->pcur()), coedge->param_range())));
  } else if (info->pcur_index() != 0) {
    coedge->set_geometry(new PCURVE(coedge->edge()->geometry(), info->pcur_index()));
  } else if (info->make_pcur()) {
    sg_add_pcurve_to_coedge(coedge);
  }
  // The record is dropped once used, so a repeated call leaves the coedge alone.
  info->lose();
}

}  // namespace qel
