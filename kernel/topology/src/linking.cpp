#include "kernel/topology/linking.hpp"

#include <algorithm>

namespace qel {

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
    if (vertex && !vertex->edge()) vertex->set_edge(edge);
  }
}

void ensure_range(EDGE* edge, QELinterval const& range) {
  if (edge->geometry() && edge->param_range() != range) edge->set_param_range(range);
}

void move_edge_ends(std::span<EDGE* const> edges, VERTEX const* from, VERTEX* to) {
  for (EDGE* edge : edges) {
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
  if (vertex && vertices_.add(vertex) == std::ssize(edges_)) edges_.push_back(edges_around(vertex));
}

void vertex_records::note(EDGE* edge) {
  if (!edge) return;
  note(edge->start(), edge);
  note(edge->end(), edge);
}

void vertex_records::note(VERTEX* vertex, EDGE* edge) {
  if (!vertex) return;
  note(vertex);
  edges_[vertices_.lookup(vertex)].push_back(edge);
}

void vertex_records::settle() {
  for (int i = 0; i < vertices_.count(); ++i) {
    auto* vertex = static_cast<VERTEX*>(vertices_[i]);
    vertex->set_edge(nullptr);
    std::vector<EDGE*> reached;
    for (EDGE* edge : edges_[i]) {
      bool const ends_here = edge->coedge() && (edge->start() == vertex || edge->end() == vertex);
      if (!ends_here || std::ranges::count(reached, edge) > 0) continue;
      vertex->add_edge(edge);
      reached = edges_around(vertex);
    }
    if (!vertex->edge()) vertex->lose();
  }
}

}  // namespace qel
