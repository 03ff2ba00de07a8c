/*
 * Turns the topology of a body into sets of edges for a blend to take. A random draw picks a set,
 * which can then be widened along smooth joints, tested for cone apexes and crowded vertices, or
 * put in order as a chain. Nearly all of it rests on the sharp edges alone, and nothing is kept
 * between calls except the state of the dice that the caller passes in.
 */
#include "tests/stress/chains.hpp"

#include <algorithm>

#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/stress/dice.hpp"
#include "tests/stress/room.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace stress {
namespace {

// Each edge is kept or dropped by its own draw, so the result may be empty.
edge_array some_of(edge_array edges, double share, dice& roll) {
  std::erase_if(edges, [&](EDGE const*) { return !roll.chance(share); });
  return edges;
}

edge_array edges_of_both_faces(EDGE const* edge) {
  ENTITY_LIST edges;
  for (COEDGE const* coedge : coedges_of(edge)) edges.add(sharp_edges_of(coedge->loop()->face()));
  return edges.array<EDGE>();
}

}  // namespace

edge_array sharp_edges_of(ENTITY const* entity) {
  edge_array edges = edges_of(entity);
  std::erase_if(edges, [](EDGE const* edge) { return !is_sharp(edge); });
  return edges;
}

bool reach_an_apex(edge_array const& edges) {
  return std::ranges::any_of(edges, [](EDGE const* edge) {
    return std::ranges::any_of(coedges_of(edge), [](COEDGE const* coedge) {
      // The start of the next coedge is the end of this one, so both ends are tested.
      return is_CONE(coedge->face()->geometry()) &&
             (coedge_start_at_apex(coedge) || coedge_start_at_apex(coedge->next()));
    });
  });
}

edge_array with_tangent_chains(edge_array const& picked) {
  ENTITY_LIST edges(picked);
  // The list grows while it is walked, so edges added here are visited in turn and a chain is
  // followed to its ends. A closed chain ends the walk because an edge already listed is not added
  // again.
  for (ENTITY* entity : edges) {
    auto const* edge = static_cast<EDGE*>(entity);
    for (VERTEX const* vertex : vertices_of(edge)) {
      for (EDGE* other : sharp_edges_of(vertex)) {
        if (tangent_at(vertex, edge, other)) edges.add(other);
      }
    }
  }
  return edges.array<EDGE>();
}

bool crowd_a_sharp_edge(edge_array const& edges) {
  for (EDGE const* edge : edges) {
    for (VERTEX const* vertex : vertices_of(edge)) {
      edge_array const around = edges_of(vertex);
      auto const blended = std::ranges::count_if(around, [&](EDGE* e) { return std::ranges::count(edges, e) > 0; });
      // With four edges at a vertex, three blended are too many, but two or all four pass. Smooth
      // edges count in the total too.
      if (blended > 2 && blended < std::ssize(around)) return true;
    }
  }
  return false;
}

edge_pick pick_edges(BODY const* body, dice& roll) {
  // One draw is held against rising bounds, so each share is the difference of two: a loop comes
  // up in 0.55 - 0.35 = 20% of picks.
  double const luck = roll.between(0, 1);
  EDGE* const edge = roll.one_of(sharp_edges_of(body));
  if (luck < 0.35) return {{edge}, "edge"};
  if (luck < 0.55) return {sharp_edges_of(roll.one_of(loops_of(body))), "loop"};
  if (luck < 0.72) return {some_of(sharp_edges_of(edge->start()), 0.8, roll), "vertex"};
  if (luck < 0.8) return {edges_of_both_faces(edge), "faces"};
  if (luck < 0.88) return {some_of(sharp_edges_of(body), roll.between(0.2, 0.8), roll), "some"};
  return {sharp_edges_of(body), "all"};
}

VERTEX* other_end(EDGE const* edge, VERTEX const* vertex) {
  return edge->start() == vertex ? edge->end() : edge->start();
}

// Needs at least one edge.
std::pair<edge_array, VERTEX*> in_order(edge_array rest) {
  auto const continues = [&](VERTEX const* vertex, EDGE const* edge) {
    return std::ranges::any_of(rest, [&](EDGE const* other) {
      return other != edge && (other->start() == vertex || other->end() == vertex) && tangent_at(vertex, edge, other);
    });
  };
  EDGE* first = rest.front();
  VERTEX* start = first->start();
  for (EDGE* edge : rest) {
    for (VERTEX* end : {edge->start(), edge->end()}) {
      // An end that no other edge continues is an end of the chain. A closed chain has none, and
      // keeps the first edge and its start.
      if (!continues(end, edge)) first = edge, start = end;
    }
  }
  edge_array ordered{first};
  std::erase(rest, first);
  for (VERTEX* joint = other_end(first, start); !rest.empty(); joint = other_end(ordered.back(), joint)) {
    auto const next = std::ranges::find_if(rest, [&](EDGE const* other) {
      return (other->start() == joint || other->end() == joint) && tangent_at(joint, ordered.back(), other);
    });
    // Edges are left over but none runs on smoothly from the joint, so they are not a single
    // chain.
    if (next == rest.end()) return {};
    ordered.push_back(*next);
    rest.erase(next);
  }
  return {ordered, start};
}

double length_of(edge_array const& edges) {
  double length = 0;
  for (EDGE const* edge : edges) length += edge->length();
  return length;
}

}  // namespace stress

}  // namespace qel
