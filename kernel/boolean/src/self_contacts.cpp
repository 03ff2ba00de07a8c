/*
 * Finds the nodes of the sketch where one body has several vertices or edges at the same point,
 * and changes its topology there. Both entry points start from the same list of a node's entities.
 * One welds them into a single vertex, splitting edges that pass through; the other looks for two
 * edges that run together to a common tip and folds the strip between them into one edge. Either
 * change leaves the sketch naming entities that may be gone, so contacts are gathered before
 * welding begins, and closing stops after one cusp.
 */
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
#include "kernel/topology/euler.hpp"
#include "kernel/topology/slivers.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// An edge that the vertex already leads to is not added again, so calling this for several edges
// of one fan is harmless.
void record_fan(VERTEX* vertex, EDGE* edge) {
  if (std::ranges::count(edges_around(vertex), edge) == 0) vertex->add_edge(edge);
}

void fuse(VERTEX* kept, VERTEX* going) {
  // Listed before any end moves, because afterwards these edges no longer belong to the vertex
  // that goes.
  std::vector<EDGE*> const edges = edges_around(going);
  for (EDGE* edge : edges) {
    // Put back once the ends have changed, so that the edge keeps its stretch of the curve. A
    // closed edge has both ends moved.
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
  // An edge that ends at one of the vertices found is already represented by it, and must not be
  // split there as well.
  std::erase_if(found.edges, [&](EDGE const* edge) {
    return std::ranges::any_of(found.vertices, [&](VERTEX const* vertex) { return ends_at(edge, vertex); });
  });
  return found;
}

// The coedge that comes to the vertex that both edges leave, if they stay within reach of each other up to the point.
COEDGE* cusp_between(EDGE const* first, EDGE const* second, QELposition const& point, double reach) {
  constexpr int samples = 4;
  constexpr double least_length = 10.0;  // in reaches. All edges are beside each other at their very ends.
  for (COEDGE* coedge : coedges_of(first)) {
    // The tip may be at either end of the coedge, so it is tried both as the one that arrives and
    // as the one that leaves.
    for (COEDGE* const arriving : {coedge, coedge->previous()}) {
      COEDGE const* const leaving = arriving->next();
      if (arriving->edge() == leaving->edge() || !leaving->face()) continue;
      if (arriving->edge() != second && leaving->edge() != second) continue;
      // With a reach of QELresabs the tip must be at least 10 QELresabs away; with the grazing
      // reach, 100.
      if (distance(arriving->end()->position(), point) < least_length * reach) continue;
      double const from = closest_point_on_edge(arriving->edge(), point).param;
      double const to = closest_point_on_edge(arriving->edge(), arriving->end()->position()).param;
      bool beside = true;
      for (int i = 0; i <= samples; ++i) {
        // Five places, both ends included: from 2 to 6 they are 2, 3, 4, 5 and 6.
        QELposition const place = edge_param_pos(arriving->edge(), from + (to - from) * i / samples);
        beside = beside && closest_point_on_edge(leaving->edge(), place).distance <= reach;
      }
      if (beside) return arriving;
    }
  }
  return nullptr;
}

void close_cusp(COEDGE* arriving, QELposition const& point) {
  COEDGE* leaving = arriving->next();
  double const gap = std::max(closest_point_on_edge(arriving->edge(), point).distance,
                              closest_point_on_edge(leaving->edge(), point).distance);
  auto* const place = new APOINT(point);
  // The tolerance has to cover the farther of the two edges, since both are split at this vertex.
  VERTEX* const vertex = gap > QELresabs ? new TVERTEX(place, gap + QELresabs) : new VERTEX(place);
  VERTEX const* const tip = arriving->end();
  sg_split_edge_at_vertex(arriving->edge(), vertex);
  sg_split_edge_at_vertex(leaving->edge(), vertex);
  FACE* const face = arriving->face();
  // After the split the old pointer may be either piece, so the one that runs from the new vertex
  // to the tip is looked up.
  for (COEDGE* coedge : coedges_of(face)) {
    if (coedge->start() == vertex && coedge->end() == tip) arriving = coedge;
  }
  leaving = arriving->next();

  COEDGE *const before = arriving->previous(), *const after = leaving->next();
  before->set_next(after);
  after->set_previous(before);
  // The loop may have started at one of the two coedges that are taken out.
  before->loop()->set_start(before);
  leaving->set_next(arriving);
  arriving->set_previous(leaving);
  // The two pieces now form a ring of their own, which bounds a face without width that is then
  // turned into a single edge.
  auto* const film = new FACE(new LOOP(arriving));
  film->set_geometry(face->geometry());
  film->set_sense(face->sense());
  add_face(face->shell(), film);
  for (EDGE* edge : {before->edge(), after->edge(), arriving->edge()}) record_fan(vertex, edge);
  replace_face_with_tedge(film);
}

}  // namespace

bool close_cusps(BODY const* body, graph_sketch const& sketch, body_side side) {
  constexpr double grazing_reach = 10.0;  // in units of QELresabs
  for (graph_arc const& arc : sketch.arcs()) {
    for (int const node : arc.nodes) {
      contact found = contact_at(body, sketch, node);
      // A vertex at the node means that there is nothing left to split here.
      if (!found.vertices.empty()) continue;
      // The arc may seem to run along the other edge although its end has just drawn clear.
      auto* const along = entity_cast<EDGE>(arc.on[side]);
      bool const has_drawn_clear = along && std::ranges::count(found.edges, along) == 0;
      if (has_drawn_clear) found.edges.push_back(along);
      if (found.edges.size() != 2) continue;
      double const reach = has_drawn_clear ? grazing_reach * QELresabs : QELresabs;
      if (COEDGE* const cusp = cusp_between(found.edges[0], found.edges[1], found.point, reach)) {
        close_cusp(cusp, found.point);
        return true;
      }
    }
  }
  return false;
}

bool weld_contacts(BODY const* body, graph_sketch const& sketch) {
  // Arcs share nodes, and each node is to be welded once.
  std::set<int> nodes;
  for (graph_arc const& arc : sketch.arcs()) nodes.insert(arc.nodes.begin(), arc.nodes.end());
  std::vector<contact> contacts;
  for (int const node : nodes) contacts.push_back(contact_at(body, sketch, node));
  std::erase_if(contacts, [](contact const& each) { return each.vertices.size() + each.edges.size() < 2; });

  // An edge may pass through several nodes. After its first split it has two pieces, and the next
  // node splits whichever lies closer, which makes three.
  std::unordered_map<EDGE const*, std::vector<EDGE*>> pieces;
  for (contact const& each : contacts) {
    VERTEX* const kept = each.vertices.empty() ? new VERTEX(new APOINT(each.point)) : each.vertices.front();
    for (VERTEX* vertex : each.vertices) {
      // A vertex may be listed at more than one node and have been fused already.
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
