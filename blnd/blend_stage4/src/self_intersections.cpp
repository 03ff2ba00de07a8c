#include "blnd/blend_stage4/self_intersections.hpp"

#include <algorithm>
#include <unordered_map>

#include "kernel/boolean/edge_intersections.hpp"
#include "kernel/boolean/self_intersection_repair.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/search.hpp"

namespace qel {

namespace {

// Of the faces on either side of an edge, the first that is a blend face, or the first that is not.
FACE* face_beside(EDGE const* edge, ENTITY_LIST const& blend_faces, bool blend) {
  for (COEDGE const* coedge : coedges_of(edge)) {
    if (blend_faces.contains(coedge->face()) == blend) return coedge->face();
  }
  return nullptr;
}

// Of these loops, which are those that have some. Empty unless they border more than one blend face.
ENTITY_LIST edges_left_by_blends(FACE const* face, ENTITY_LIST const& loops, ENTITY_LIST const& blend_faces) {
  ENTITY_LIST edges, bordered;
  for (LOOP const* loop : loops_among(face, loops)) {
    for (EDGE* edge : edges_of(loop)) {
      if (bordered.add(face_beside(edge, blend_faces, true)) >= 0) edges.add(edge);
    }
  }
  return bordered.count() > 1 ? edges : ENTITY_LIST();
}

}  // namespace

void check_for_self_int_faces(ENTITY_LIST const& blend_faces, ENTITY_LIST& intersecting) {
  if (blend_faces.count() < 2) return;
  ENTITY_LIST neighbours;
  std::unordered_map<FACE const*, ENTITY_LIST> loops;  // Of each neighbour, beside blends.
  for (ENTITY const* blend : blend_faces) {
    for (EDGE const* edge : edges_of(blend)) {
      neighbours.add(face_beside(edge, blend_faces, false));
      for (COEDGE const* coedge : coedges_of(edge)) {
        if (coedge->face() && !blend_faces.contains(coedge->face())) loops[coedge->face()].add(coedge->loop());
      }
    }
  }
  for (FACE const* neighbour : neighbours.array<FACE>()) {
    ENTITY_LIST const edges = edges_left_by_blends(neighbour, loops[neighbour], blend_faces);
    ENTITY_LIST markers;
    if (!edges.empty()) improper_el_el_ints(edges, edges, markers);
    for (ERROR_ENTITY* marker : markers.array<ERROR_ENTITY>()) {
      for (int const party : {0, 1}) intersecting.add(faces_of(entity_cast<EDGE>(marker->get_owner(party))));
      marker->lose();
    }
  }
}

bool blend_rbi(int& count, ENTITY_LIST const& intersecting, BODY* body) {
  if (!repair_body_self_ints_callback) return false;
  std::vector<FACE*> const faces = intersecting.array<FACE>();
  count = static_cast<int>(faces.size());
  ENTITY_LIST changed;
  return bulletin_block([&] { repair_body_self_ints_callback(body, faces, changed); }).ok();
}

}  // namespace qel
