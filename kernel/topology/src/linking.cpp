/*
 * Rewires coedges, loops, edges and vertices, and afterwards mends the vertices' links to their
 * edges. A vertex should be noted before its surroundings change, since its first note takes down
 * the edges that can then be reached round it; later notes only add to that list. Once the
 * rewiring is done, settle() works through the lists and gives each vertex the links that it still
 * needs.
 */
#include "kernel/topology/linking.hpp"

#include <algorithm>

namespace qel {

namespace {

// Whether one follows the other round some loop, through this vertex.
bool are_neighbours(EDGE const* a, EDGE const* b, VERTEX const* vertex) {
  return std::ranges::any_of(coedges_of(a), [&](COEDGE const* coedge) {
    return (coedge->end() == vertex && coedge->next() && coedge->next()->edge() == b) ||
           (coedge->start() == vertex && coedge->previous() && coedge->previous()->edge() == b);
  });
}

}  // namespace

void link_coedges(COEDGE* before, COEDGE* after) {
  if (before) before->set_next(after);
  if (after) after->set_previous(before);
}

std::vector<COEDGE*> partner_ring_of(EDGE const* edge) {
  if (!edge->coedge()) return {};
  std::vector<COEDGE*> ring = partners_of(edge->coedge());
  ring.insert(ring.begin(), edge->coedge());
  return ring;
}

// Coedges already in the loop are not written to, and the loop keeps its start if that is still in
// the ring.
void claim_ring(LOOP* loop, COEDGE* start) {
  bool holds_start = false;
  for (COEDGE* coedge : ring_of(start)) {
    if (coedge->owner() != loop) coedge->set_loop(loop);
    holds_start |= coedge == loop->start();
  }
  if (!holds_start) loop->set_start(start);
  if (loop->face()) loop->face()->drop_bound_of(loop);
}

void attach_edge(EDGE* edge, VERTEX* start, VERTEX* end) {
  edge->set_start(start);
  edge->set_end(end);
  for (VERTEX* vertex : {start, end}) {
    // A vertex that already leads to an edge keeps that link. In a closed edge the second pass
    // finds it set by the first.
    if (vertex && !vertex->edge()) vertex->set_edge(edge);
  }
}

void ensure_range(EDGE* edge, QELinterval const& range) {
  if (edge->geometry() && edge->param_range() != range) edge->set_param_range(range);
}

void move_edge_ends(std::span<EDGE* const> edges, VERTEX const* from, VERTEX* to) {
  for (EDGE* edge : edges) {
    // Read before the ends move, so that it can be put back if moving them alters it.
    QELinterval const range = edge->param_range();
    if (edge->start() == from) edge->set_start(to);
    if (edge->end() == from) edge->set_end(to);
    ensure_range(edge, range);
  }
}

LOOP* make_point_loop(VERTEX* vertex) {
  auto* coedge = new COEDGE(new EDGE(vertex, vertex));
  link_coedges(coedge, coedge);
  return new LOOP(coedge);
}

void vertex_records::note(VERTEX* vertex) {
  if (vertex) edges_at(vertex);
}

void vertex_records::note(EDGE* edge) {
  if (!edge) return;
  note(edge->start(), edge);
  if (edge->end() != edge->start()) note(edge->end(), edge);
}

void vertex_records::note(VERTEX* vertex, EDGE* edge) {
  if (!vertex) return;
  std::vector<EDGE*>& edges = edges_at(vertex);
  if (std::ranges::find(edges, edge) == edges.end()) edges.push_back(edge);
}

// The two lists run in parallel: an index equal to the size of edges_ means that the vertex has
// just been added, and its edges are looked up then and not again.
std::vector<EDGE*>& vertex_records::edges_at(VERTEX* vertex) {
  int const index = vertices_.add(vertex);
  if (index == std::ssize(edges_)) edges_.push_back(edges_around(vertex));
  return edges_[index];
}

// Walking round a vertex is put off until the cheap test of neighbours fails. At a corner of a
// cube the first edge is added, the other two each follow or precede it in some loop, and no walk
// is needed.
void vertex_records::settle() {
  for (int i = 0; i < vertices_.count(); ++i) {
    auto* vertex = static_cast<VERTEX*>(vertices_[i]);
    vertex->set_edge(nullptr);
    EDGE const* last = nullptr;
    std::vector<EDGE*> reached;  // by way of all the recorded ones, unless the last has nothing on its far side
    for (EDGE* edge : edges_[i]) {
      bool const ends_here = edge->coedge() && (edge->start() == vertex || edge->end() == vertex);
      if (!ends_here || std::ranges::count(reached, edge) > 0) continue;
      if (last) {
        // A closed edge has neighbours at both ends, but may lead to those at one of them only.
        if (last->start() != last->end() && are_neighbours(last, edge, vertex)) continue;
        // With last cleared, an edge that this walk misses is truly cut off and gets a link of its
        // own.
        reached = edges_around(vertex);
        last = nullptr;
        if (std::ranges::count(reached, edge) > 0) continue;
      }
      vertex->add_edge(edge);
      last = edge;
    }
    if (!vertex->edge()) vertex->lose();
  }
}

}  // namespace qel
