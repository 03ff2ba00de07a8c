#include "tests/stress/chains.hpp"

#include <algorithm>

#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/stress/room.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace stress {

edge_array sharp_edges_of(ENTITY const* entity) {
  edge_array edges = edges_of(entity);
  std::erase_if(edges, [](EDGE const* edge) { return !is_sharp(edge); });
  return edges;
}

bool reach_an_apex(edge_array const& edges) {
  return std::ranges::any_of(edges, [](EDGE const* edge) {
    return std::ranges::any_of(coedges_of(edge), [](COEDGE const* coedge) {
      return is_CONE(coedge->face()->geometry()) &&
             (coedge_start_at_apex(coedge) || coedge_start_at_apex(coedge->next()));
    });
  });
}

edge_array with_tangent_chains(edge_array const& picked) {
  ENTITY_LIST edges(picked);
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

VERTEX* other_end(EDGE const* edge, VERTEX const* vertex) {
  return edge->start() == vertex ? edge->end() : edge->start();
}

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
      if (!continues(end, edge)) first = edge, start = end;
    }
  }
  edge_array ordered{first};
  std::erase(rest, first);
  for (VERTEX* joint = other_end(first, start); !rest.empty(); joint = other_end(ordered.back(), joint)) {
    auto const next = std::ranges::find_if(rest, [&](EDGE const* other) {
      return (other->start() == joint || other->end() == joint) && tangent_at(joint, ordered.back(), other);
    });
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
