// Small steps of relinking that the Euler operations, splitting, merging and the tolerant replacements share.
#pragma once

#include <span>
#include <vector>

#include "kernel/model/entity_list.hpp"
#include "kernel/model/partner_ring.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

// Either may be null.
void link_coedges(COEDGE* before, COEDGE* after);
// The edge's own coedge and then its partners.
std::vector<COEDGE*> partner_ring_of(EDGE const* edge);
// Gives the whole ring to the loop, which starts there unless its start is in the ring already.
void claim_ring(LOOP* loop, COEDGE* start);

// Sets the ends of a new edge. A vertex that records an edge already keeps its records.
void attach_edge(EDGE* edge, VERTEX* start, VERTEX* end);
// Leaves the range derived from the vertices if that gives the same.
void ensure_range(EDGE* edge, QELinterval const& range);
// Makes the edges at one vertex end at another, with their ranges as they were.
void move_edge_ends(std::span<EDGE* const> edges, VERTEX const* from, VERTEX* to);

// The loop of an apex, or of a body that is only a point: one coedge on an edge without a curve.
LOOP* make_point_loop(VERTEX* vertex);

// Notes the edges at some vertices while the links still lead to them, so that after the links have changed each vertex
// can record one edge of each of its fans again.
class vertex_records {
 public:
  // Notes the edge at both of its vertices.
  void note(EDGE* edge);
  void note(VERTEX* vertex);
  void note(VERTEX* vertex, EDGE* edge);
  // Edges without a coedge no longer count, and are only to be lost afterwards. Vertices left with none are lost.
  void settle();

 private:
  std::vector<EDGE*>& edges_at(VERTEX* vertex);

  ENTITY_LIST vertices_;
  std::vector<std::vector<EDGE*>> edges_;
};

// Takes an edge of two coedges out of their loops, joining or parting these, and loses the coedges. If the faces differ
// `coedge`'s is lost, and its loops pass to the other. The edge is left alive, without coedges or vertices.
void dissolve_edge(COEDGE* coedge);

}  // namespace qel
