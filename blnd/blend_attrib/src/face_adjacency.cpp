/*
 * Finds what two faces have in common and measures how sharply they meet. The first query gives
 * the face itself when both are the same, otherwise a shared edge or null. The second compares the
 * normals on the two sides of an edge and gives the tangent of half the angle between them.
 */
#include "blnd/blend_attrib/face_adjacency.hpp"

#include <algorithm>

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The first in the last loop of `that_face` to have one.
EDGE* shared_edge(FACE const* this_face, FACE const* that_face) {
  ENTITY_LIST const own_edges(edges_of(this_face));
  EDGE* shared = nullptr;
  for (LOOP const* loop : loops_of(that_face)) {
    std::vector<COEDGE*> const ring = coedges_of(loop);
    auto const first =
        std::ranges::find_if(ring, [&](COEDGE const* coedge) { return own_edges.contains(coedge->edge()); });
    if (first != ring.end()) shared = (*first)->edge();
  }
  return shared;
}

}  // namespace

ENTITY* adjacent(FACE* this_face, FACE* that_face) {
  TRACE_STEP("\ntest adjacency of this_face ", this_face, " with that_face ", that_face);
  ENTITY* const shared = this_face == that_face ? static_cast<ENTITY*>(this_face) : shared_edge(this_face, that_face);
  TRACE_STEP("  result is ", shared ? shared->type_name() : "", " ", shared, "\n");
  return shared;
}

std::optional<double> tangent_height(COEDGE const* coedge) {
  if (!coedge->partner()) return std::nullopt;
  QELunit_vector const own = coedge_start_norm(coedge);
  // The partner runs the other way along the edge, so its end lies where this coedge starts and
  // both normals belong to the same point.
  QELunit_vector const other = coedge_end_norm(coedge->partner());
  QELvector const bisector = own + other;
  // Opposite normals add up to nothing, and the tangent would be infinite.
  if (bisector.is_zero(QELresnor)) return std::nullopt;
  // Normals at right angles have a sum and a difference of equal length, which gives 1, the
  // tangent of 45 degrees. Equal normals give 0.
  return (own - other).len() / bisector.len();
}

}  // namespace qel
