#include "blnd/blend_stage1/src/touching_edges.hpp"

#include <algorithm>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"

namespace qel {

namespace {

// Two halves of one edge, and then the two ends of the edges that touch it, in the order in which the coedges leave the
// vertex. The land is the face both of the second and of the last.
struct touching_place {
  COEDGE* first_half;
  COEDGE* second_half;
  COEDGE* touching;
  COEDGE* last_touching;
};

bool are_halves_of_one_edge(COEDGE const* first, COEDGE const* second) {
  auto const *const one = find<ATTRIB_FFBLEND>(first->edge()), *const other = find<ATTRIB_FFBLEND>(second->edge());
  return one && other && first->edge() != second->edge() &&
         antiparallel(coedge_start_dir(first), coedge_start_dir(second)) &&
         join_up(one, other, first->sense() == second->sense());
}

bool is_smooth_and_unblended(COEDGE const* coedge) {
  return !find<ATTRIB_BLEND>(coedge->edge()) && bl_edge_mid_smooth(coedge->edge());
}

bool are_unblended_and_in_line(COEDGE const* first, COEDGE const* second) {
  return !find<ATTRIB_BLEND>(first->edge()) && !find<ATTRIB_BLEND>(second->edge()) &&
         antiparallel(coedge_start_dir(first), coedge_start_dir(second));
}

// A ring may have no other vertex.
bool are_ends_of_one_edge(COEDGE const* first, COEDGE const* second) {
  return are_halves_of_one_edge(first, second) ||
         (first->edge() == second->edge() && find<ATTRIB_FFBLEND>(first->edge()));
}

std::optional<touching_place> touching_place_at(VERTEX* vertex) {
  if (vertex->count_edges() != 1 || find<ATTRIB_BLEND>(vertex) || !vertex->edge()) return std::nullopt;
  COEDGE* const start = coedge_leaving(vertex->edge(), vertex);
  if (!start) return std::nullopt;
  std::vector<COEDGE*> fan = fan_from(start).coedges;
  if (fan.size() != 4 || !std::ranges::all_of(fan, is_manifold)) return std::nullopt;
  for (int turn = 0; turn < 4; ++turn, std::ranges::rotate(fan, fan.begin() + 1)) {
    touching_place const place{fan[0], fan[1], fan[2], fan[3]};
    if (place.second_half->loop() != place.last_touching->loop()) continue;
    bool const blended_edge_is_touched = are_halves_of_one_edge(place.first_half, place.second_half) &&
                                         is_smooth_and_unblended(place.touching) &&
                                         is_smooth_and_unblended(place.last_touching);
    bool const blended_edge_touches = are_unblended_and_in_line(place.first_half, place.second_half) &&
                                      are_ends_of_one_edge(place.touching, place.last_touching);
    if (blended_edge_is_touched || blended_edge_touches) return place;
  }
  return std::nullopt;
}

// The loop of the land runs from half to half by way of the touching edges. It falls in two.
void part(touching_place const& place, VERTEX* vertex) {
  COEDGE* const into_second = place.second_half->previous();
  COEDGE* const into_last = place.last_touching->previous();
  link_coedges(into_last, place.second_half);
  link_coedges(into_second, place.last_touching);
  LOOP* const old_loop = place.second_half->loop();
  claim_ring(old_loop, place.second_half);
  add_loop(old_loop->face(), new LOOP(place.last_touching));

  auto* const apart = new VERTEX(new APOINT(vertex->position()));
  EDGE* const edges[] = {place.touching->edge(), place.last_touching->edge()};
  move_edge_ends(edges, vertex, apart);
  apart->set_edge(edges[0]);
  vertex->set_edge(place.first_half->edge());
}

}  // namespace

void part_touching_edges(ENTITY_LIST const& blends) {
  ENTITY_LIST vertices;
  for (ENTITY const* blend : blends) {
    if (auto const* edge = entity_cast<EDGE>(blend->owner())) {
      vertices.add(edge->start());
      vertices.add(edge->end());
    }
  }
  for (VERTEX* vertex : vertices.array<VERTEX>()) {
    std::optional<touching_place> const place = touching_place_at(vertex);
    if (!place) continue;
    part(*place, vertex);
    // Blended halves are merged with all others.
    if (!find<ATTRIB_BLEND>(place->first_half->edge())) bl_merge_vertex(vertex, NULL_REF, false);
  }
}

}  // namespace qel
