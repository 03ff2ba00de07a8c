#include "blnd/blend_stage1/src/touching_edges.hpp"

#include <algorithm>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"

namespace qel {

namespace {

// Two halves of one edge, and then the two ends of the edges that touch it, in the order in which the coedges leave the
// vertex. The land lies beside the second and the last. Where it is touched on both sides, as by a hole that is as wide
// as it, it has come to be two faces.
struct touching_place {
  COEDGE* first_half;
  COEDGE* second_half;
  COEDGE* touching;
  COEDGE* last_touching;
};

bool are_halves_of_one_edge(COEDGE const* first, COEDGE const* second, ENTITY_LIST const& blends) {
  auto const *const one = find<ATTRIB_FFBLEND>(first->edge()), *const other = find<ATTRIB_FFBLEND>(second->edge());
  if (!one || !other || first->edge() == second->edge() ||
      !antiparallel(coedge_start_dir(first), coedge_start_dir(second)) ||
      !join_up(one, other, first->sense() == second->sense()))
    return false;
  if (blends.contains(one) && blends.contains(other)) return true;
  feet_end_where_touched::note_passed();
  return !feet_end_where_touched::any();
}

bool is_smooth_and_unblended(COEDGE const* coedge) {
  return !find<ATTRIB_BLEND>(coedge->edge()) && bl_edge_mid_smooth(coedge->edge());
}

bool are_unblended_and_in_line(COEDGE const* first, COEDGE const* second) {
  return !find<ATTRIB_BLEND>(first->edge()) && !find<ATTRIB_BLEND>(second->edge()) &&
         antiparallel(coedge_start_dir(first), coedge_start_dir(second));
}

// A ring may have no other vertex.
bool are_ends_of_one_edge(COEDGE const* first, COEDGE const* second, ENTITY_LIST const& blends) {
  return are_halves_of_one_edge(first, second, blends) ||
         (first->edge() == second->edge() && find<ATTRIB_FFBLEND>(first->edge()));
}

// The two faces of a land meet at another such place, where it comes apart from the edges that touch it.
bool are_on_one_land(COEDGE const* second_half, COEDGE const* last_touching) {
  FACE const *const one = second_half->face(), *const other = last_touching->face();
  if (one == other) return second_half->loop() == last_touching->loop();
  if (!one->geometry() || !other->geometry() || one->sense() != other->sense() ||
      one->geometry()->equation() != other->geometry()->equation())
    return false;
  std::vector<VERTEX*> shared = vertices_of(one);
  std::vector<VERTEX*> const around = vertices_of(other);
  std::erase_if(shared, [&](VERTEX const* vertex) { return std::ranges::count(around, vertex) == 0; });
  auto const is_blended = [](VERTEX const* vertex) {
    return std::ranges::any_of(edges_around(vertex), [](EDGE const* edge) { return find<ATTRIB_FFBLEND>(edge); });
  };
  return shared.size() == 2 && std::ranges::all_of(shared, is_blended);
}

bool is_foot(COEDGE const* coedge) { return blend_edge_convexity(coedge->edge()) == concave_edge_class; }

std::optional<touching_place> touching_place_at(VERTEX* vertex, ENTITY_LIST const& blends) {
  if (vertex->count_edges() != 1 || find<ATTRIB_BLEND>(vertex) || !vertex->edge()) return std::nullopt;
  COEDGE* const start = coedge_leaving(vertex->edge(), vertex);
  if (!start) return std::nullopt;
  std::vector<COEDGE*> fan = fan_from(start).coedges;
  if (fan.size() != 4 || !std::ranges::all_of(fan, is_manifold)) return std::nullopt;
  for (int turn = 0; turn < 4; ++turn, std::ranges::rotate(fan, fan.begin() + 1)) {
    touching_place const place{fan[0], fan[1], fan[2], fan[3]};
    if (!are_on_one_land(place.second_half, place.last_touching)) continue;
    bool const blended_edge_is_touched = are_halves_of_one_edge(place.first_half, place.second_half, blends) &&
                                         is_smooth_and_unblended(place.touching) &&
                                         is_smooth_and_unblended(place.last_touching);
    bool const blended_edge_touches = are_unblended_and_in_line(place.first_half, place.second_half) &&
                                      are_ends_of_one_edge(place.touching, place.last_touching, blends);
    // The fillet of either foot goes on past the other, as there is no land between them for it to end in.
    bool const blended_feet_touch = std::ranges::all_of(fan, is_foot) &&
                                    are_halves_of_one_edge(place.first_half, place.second_half, blends) &&
                                    are_ends_of_one_edge(place.touching, place.last_touching, blends);
    if (blended_edge_is_touched || blended_edge_touches || blended_feet_touch) return place;
  }
  return std::nullopt;
}

void unite_faces(FACE* kept, FACE* going) {
  merge_attrib(kept, going);
  for (LOOP* loop : loops_of(going)) {
    extract_loop(loop);
    add_loop(kept, loop);
  }
  remove_face(going);
}

// The loop of the land runs from half to half by way of the touching edges. It falls in two. Those of two faces become
// one.
void part(touching_place const& place, VERTEX* vertex) {
  LOOP *const old_loop = place.second_half->loop(), *const other_loop = place.last_touching->loop();
  if (other_loop != old_loop) unite_faces(old_loop->face(), other_loop->face());
  COEDGE* const into_second = place.second_half->previous();
  COEDGE* const into_last = place.last_touching->previous();
  link_coedges(into_last, place.second_half);
  link_coedges(into_second, place.last_touching);
  claim_ring(old_loop, place.second_half);
  if (other_loop != old_loop) {
    remove_loop(other_loop);
  } else {
    add_loop(old_loop->face(), new LOOP(place.last_touching));
  }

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
    std::optional<touching_place> const place = touching_place_at(vertex, blends);
    if (!place) continue;
    part(*place, vertex);
    // Blended halves are merged with all others.
    if (!find<ATTRIB_BLEND>(place->first_half->edge())) bl_merge_vertex(vertex, NULL_REF, false);
  }
}

}  // namespace qel
