/*
 * Removes faces from a cap sheet while keeping the vertex records and the remaining rings of
 * coedges consistent. Deletion spreads from the given coedges along next pointers and across
 * manifold edges, re-points the vertex records that relied on the doomed edges, and then removes
 * the faces reached. The records are handled while those edges still hang on their vertices,
 * because the search for a substitute walks the edges round a vertex. A separate routine collapses
 * an edge of no length and joins up its neighbours.
 */
#include "blnd/blend_stage1_protoend_capping/imprint_utilities.hpp"

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

using namespace cap_walks;

namespace {

// Looks round the vertex for another edge with a record for the same face and vertex, passing over
// edges whose coedges are all going. The result points into the records of that edge's attribute;
// null means that there is no substitute.
edge_face_int* surviving_record(VERTEX const* vertex, FACE const* face, ENTITY_LIST const& going) {
  ENTITY_LIST edges;
  cap_all_edges(vertex, edges);
  for (EDGE const* edge : edges.array<EDGE>()) {
    ATTRIB_EFINT const* const attrib = find_efint(edge, face);
    if (!attrib || !cap_all_coedges_in_list(edge, going)) continue;
    for (edge_face_int& record : records_of(attrib->intersect())) {
      if (record.vertex == vertex) return &record;
    }
  }
  return nullptr;
}

// A coedge and its partner may hang off a ring that has closed without them. They get an edge of their own, so that
// deleting them leaves that ring alone.
void detach_if_hanging(COEDGE* coedge) {
  EDGE const* const edge = coedge->edge();
  COEDGE* const first = edge->coedge();
  COEDGE* const partner = coedge->partner();
  if (!first || !is_manifold(first) || !partner) return;
  auto const in_ring = [first](COEDGE const* other) { return other == first || other == first->partner(); };
  // The pair is split off if the partner points into the ring without belonging to it. Example:
  // first and A are partners of each other, and the partner B of this coedge has A as its partner.
  if (in_ring(partner) || !in_ring(partner->partner())) return;

  partner->set_partner(coedge);
  // The oriented curve already includes the sense of the old edge, so the new one is FORWARD. It
  // runs between the same ends in the same direction, which keeps the senses of both coedges
  // valid.
  CURVE* const geometry = edge->geometry() ? make_curve(*edge->oriented_curve()) : nullptr;
  EDGE* const own = cap_unrecorded_edge(edge->start(), edge->end(), geometry, FORWARD);
  own->start()->add_edge(own);
  if (own->end() != own->start()) own->end()->add_edge(own);
  own->set_coedge(coedge);
  coedge->set_edge(own);
  partner->set_edge(own);
}

// The two ends may still be different vertices at one position.
bool is_point_edge(EDGE const* edge) {
  return edge && !edge->geometry() && edge->start()->geometry() && edge->end()->geometry() &&
         edge->start()->position() == edge->end()->position();
}

}  // namespace

// The output list doubles as the visited set, so coedges already in it are not followed again. The
// walk does not cross a non-manifold edge, and a null next simply ends a branch.
void cap_coedge_propagate(COEDGE* coedge, ENTITY_LIST& coedges) {
  std::vector<COEDGE*> pending{coedge};
  while (!pending.empty()) {
    COEDGE* const reached = pending.back();
    pending.pop_back();
    if (!reached || coedges.contains(reached)) continue;
    coedges.add(reached);
    if (is_manifold(reached)) pending.push_back(reached->partner());
    pending.push_back(reached->next());
  }
}

// Gives true as soon as one coedge of the edge is missing from the list, which callers take to
// mean that the edge survives. With coedges a and b, the list {a} gives true and {a, b} gives
// false; an edge without coedges gives false.
bool cap_all_coedges_in_list(EDGE const* edge, ENTITY_LIST const& coedges) {
  return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* coedge) { return !coedges.contains(coedge); });
}

void cap_fix_up_vfints(ENTITY_LIST const& coedges) {
  ENTITY_LIST vertices;
  for (COEDGE const* coedge : coedges.array<COEDGE>()) {
    vertices.add(coedge->start());
    vertices.add(coedge->end());
  }
  for (VERTEX const* vertex : vertices.array<VERTEX>()) {
    for (ATTRIB_EFINT* attrib : attribs_of<ATTRIB_EFINT>(vertex)) {
      edge_face_int const* const record = attrib->intersect();
      if (!record || !record->edge) continue;
      if (!record->edge->is_lost() && cap_all_coedges_in_list(record->edge, coedges)) continue;
      if (edge_face_int* const survivor = surviving_record(vertex, attrib->face(), coedges)) {
        attrib->set_intersect(survivor);
      } else {
        attrib->lose();
      }
    }
  }
}

bool cap_delete_coedges(ENTITY_LIST const& coedges, bool fix_vfints, ENTITY_LIST const* keep) {
  ENTITY_LIST going;
  for (COEDGE* coedge : coedges.array<COEDGE>()) cap_coedge_propagate(coedge, going);
  if (fix_vfints) cap_fix_up_vfints(going);
  if (keep) {
    for (ENTITY const* kept : *keep) {
      if (going.contains(kept)) return false;
    }
  }

  ENTITY_LIST faces;
  for (COEDGE const* coedge : going.array<COEDGE>()) faces.add(coedge->face());
  for (FACE* face : faces.array<FACE>()) {
    extract_face(face);
    ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(face);
    // The blend has to drop its reference before the face is deleted.
    if (marker && marker->imp_blend()) marker->imp_blend()->remove_blend_face(face);
    if (faces_leave_closed_rings_alone()) {
      for (COEDGE* coedge : coedges_of(face)) detach_if_hanging(coedge);
    }
    delete_face(face);
  }
  return true;
}

//     before --> going --> after     becomes     before --> after, and likewise on the other side
void cap_coedge_point(COEDGE*& coedge, COEDGE*& other) {
  COEDGE* const going = coedge;
  COEDGE* const partner = going->partner();
  if (!is_point_edge(going->edge()) || !point_edges_are_taken_out_of_caps() || !partner) return;
  COEDGE* const before = going->previous();
  COEDGE* const after = going->next();
  if (before == going || before == partner || after == partner) return;
  // Each end of the point edge must have just one other edge, or relinking two pairs of coedges
  // would not close the gap.
  if (before->partner() != partner->next() || partner->previous()->partner() != after) return;

  VERTEX* const kept_vertex = going->start();
  VERTEX* const lost_vertex = going->end();
  EDGE* const next_edge = after->edge();
  kept_vertex->set_edge(next_edge);
  if (lost_vertex != kept_vertex) {
    if (next_edge->start() == lost_vertex) {
      next_edge->set_start(kept_vertex);
    } else {
      next_edge->set_end(kept_vertex);
    }
    merge_attrib(kept_vertex, lost_vertex);
    lost_vertex->lose();
  }
  for (COEDGE const* side : {going, partner}) {
    // A loop must not start at a coedge that is about to be lost.
    if (side->loop()->start() == side) side->loop()->set_start(side->previous());
    cap_link(side->previous(), side->next());
  }
  going->edge()->lose();
  partner->lose();
  going->lose();
  if (other == going) other = before;
  coedge = before;
}

}  // namespace qel
