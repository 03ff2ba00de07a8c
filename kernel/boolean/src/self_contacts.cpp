#include "kernel/boolean/src/self_contacts.hpp"

#include <algorithm>
#include <set>
#include <unordered_map>
#include <vector>

#include "kernel/boolean/src/face_selection.hpp"
#include "kernel/boolean/src/graph_sketch.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

void record_fan(VERTEX* vertex, EDGE* edge) {
  if (std::ranges::count(edges_around(vertex), edge) == 0) vertex->add_edge(edge);
}

void fuse(VERTEX* kept, VERTEX* going) {
  std::vector<EDGE*> const edges = edges_around(going);
  for (EDGE* edge : edges) {
    QELinterval const range = edge->param_range();
    if (edge->start() == going) edge->set_start(kept);
    if (edge->end() == going) edge->set_end(kept);
    if (edge->geometry()) edge->set_param_range(range);
  }
  for (EDGE* edge : edges) record_fan(kept, edge);
  merge_attrib(kept, going);
  going->lose();
}

// What a body has at a node: vertices, and edges that pass through.
struct contact {
  QELposition point;
  std::vector<VERTEX*> vertices;
  std::vector<EDGE*> edges;
};

contact contact_at(BODY const* body, graph_sketch const& sketch, int node) {
  contact found{sketch.node(node).position, {}, {}};
  for (ENTITY const* entity : sketch.entities_at(node)) {
    if (get_owning_body(entity) != body) continue;
    if (auto* const vertex = entity_cast<VERTEX>(const_cast<ENTITY*>(entity))) found.vertices.push_back(vertex);
    if (auto* const edge = entity_cast<EDGE>(const_cast<ENTITY*>(entity))) found.edges.push_back(edge);
  }
  std::erase_if(found.edges, [&](EDGE const* edge) {
    return std::ranges::any_of(found.vertices, [&](VERTEX const* vertex) { return ends_at(edge, vertex); });
  });
  return found;
}

}  // namespace

bool weld_contacts(BODY const* body, graph_sketch const& sketch) {
  std::set<int> nodes;
  for (graph_arc const& arc : sketch.arcs()) nodes.insert(arc.nodes.begin(), arc.nodes.end());
  std::vector<contact> contacts;
  for (int const node : nodes) contacts.push_back(contact_at(body, sketch, node));
  std::erase_if(contacts, [](contact const& each) { return each.vertices.size() + each.edges.size() < 2; });

  std::unordered_map<EDGE const*, std::vector<EDGE*>> pieces;
  for (contact const& each : contacts) {
    VERTEX* const kept = each.vertices.empty() ? new VERTEX(new APOINT(each.point)) : each.vertices.front();
    for (VERTEX* vertex : each.vertices) {
      if (vertex != kept && !vertex->is_lost()) fuse(kept, vertex);
    }
    for (EDGE* edge : each.edges) {
      std::vector<EDGE*>& known = pieces.try_emplace(edge, 1, edge).first->second;
      auto const gap = [&](EDGE const* piece) { return closest_point_on_edge(piece, each.point).distance; };
      known.push_back(sg_split_edge_at_vertex(std::ranges::min(known, {}, gap), kept));
    }
  }
  return !contacts.empty();
}

void record_all_fans(ENTITY_LIST const& listed_edges) {
  for (seam const& along : seams_of(listed_edges)) {
    for (seam::member const& member : along.members) {
      for (VERTEX* vertex : vertices_of(member.edge)) record_fan(vertex, member.edge);
    }
  }
}

}  // namespace qel
