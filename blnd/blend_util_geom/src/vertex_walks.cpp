/*
 * Finds the coedges and faces round a vertex using only the partner, next and previous links. A
 * fan turns one way by taking the partner of the previous coedge; crossing a gap turns the other
 * way, by the next of the partner, until the opposite boundary. Visited coedges are kept in a
 * list, which bounds the walks.
 */
#include "blnd/blend_util_geom/vertex_walks.hpp"

#include <algorithm>

#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// A walk ends at any repeat, and not only at its own start, so that it ends on damaged topology too.
bool holds(std::vector<COEDGE*> const& coedges, COEDGE const* coedge) {
  return std::ranges::find(coedges, coedge) != coedges.end();
}

// Undoes the steps of fan_from one by one. In a closed ring it comes back to the coedge it was
// given.
COEDGE* far_side_of_gap(COEDGE* coedge) {
  std::vector<COEDGE*> passed;
  while (coedge->partner() && coedge->partner()->next() && !holds(passed, coedge)) {
    passed.push_back(coedge);
    coedge = coedge->partner()->next();
  }
  return coedge;
}

}  // namespace

COEDGE* coedge_leaving(EDGE const* edge, VERTEX const* vertex) {
  COEDGE* coedge = edge ? edge->coedge() : nullptr;
  // The partner is returned without a test that it starts at the vertex.
  return !coedge || coedge->start() == vertex ? coedge : coedge->partner();
}

coedge_fan fan_from(COEDGE* first, bool cross_gap) {
  constexpr std::size_t usual_count = 8;
  coedge_fan fan;
  fan.coedges.reserve(usual_count);
  for (COEDGE* coedge = first; coedge && !holds(fan.coedges, coedge);) {
    fan.coedges.push_back(coedge);
    COEDGE* next = coedge->previous() ? coedge->previous()->partner() : nullptr;
    if (!next) fan.open = true;
    // With a sheet's coedges a, b, c in walking order and a start at b, the walk lists b and c,
    // jumps from c back to a, and stops as b repeats.
    coedge = next || !cross_gap ? next : far_side_of_gap(coedge);
  }
  return fan;
}

coedge_fan fan_round(EDGE const* edge, VERTEX const* vertex, bool cross_gap) {
  COEDGE* const leaving = coedge_leaving(edge, vertex);
  // A null edge, or one without coedges, gives an empty fan that is not open.
  if (leaving || !edge || !edge->coedge()) return fan_from(leaving, cross_gap);
  COEDGE* const next = edge->coedge()->next();
  return fan_from(next ? far_side_of_gap(next) : nullptr, cross_gap);
}

coedge_fan fan_beyond(COEDGE* from, VERTEX const* vertex) {
  coedge_fan fan;
  for (COEDGE* coedge = from; coedge;) {
    COEDGE const* neighbour = coedge->end() == vertex ? coedge->next() : coedge->previous();
    coedge = neighbour ? neighbour->partner() : nullptr;
    // Overwritten at each step, so it tells only how the last one ended.
    fan.open = !coedge;
    if (!coedge || holds(fan.coedges, coedge)) break;
    fan.coedges.push_back(coedge);
    if (coedge->edge() == from->edge()) break;
  }
  return fan;
}

FACE* face_at_end(COEDGE const* coedge) {
  if (!coedge->partner()) return nullptr;
  COEDGE const* const one = coedge->next()->partner();
  COEDGE const* const other = coedge->partner()->previous()->partner();
  // Both partners lie in one face, consecutively, only if exactly three edges meet here. The edge
  // test excludes a coedge followed by its own partner, which would otherwise pass and yield its
  // own face.
  return one && other && one->next() == other && coedge->next()->edge() != coedge->edge() ? one->face() : nullptr;
}

// For an edge running from 2 to 5, a reversed coedge starts at 5 and ends at 2.
double edge_param_at_start(COEDGE const* coedge) {
  return coedge->sense() == FORWARD ? coedge->edge()->start_param() : coedge->edge()->end_param();
}

double edge_param_at_end(COEDGE const* coedge) {
  return coedge->sense() == FORWARD ? coedge->edge()->end_param() : coedge->edge()->start_param();
}

// Negation is its own inverse, so one function serves both directions: that reversed coedge runs
// from -5 up to -2.
double by_sense_of(COEDGE const* coedge, double t) { return coedge->sense() == FORWARD ? t : -t; }

}  // namespace qel
