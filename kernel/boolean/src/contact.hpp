// Small questions of nearness that the sources of this folder share.
#pragma once

#include <algorithm>

#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// Where to sample a stretch of curve. Symmetric models put their tangencies in the middle.
inline constexpr double sample_fraction = 0.4371893;

// How many edges that are mere points may follow each other round a loop.
inline constexpr int max_degenerate_run = 8;

inline double reach_of(EDGE const* edge) { return std::max(QELresabs, edge->get_tolerance()); }
inline double reach_of(VERTEX const* vertex) { return std::max(QELresabs, vertex->get_tolerance()); }
inline double reach_of(ENTITY const* entity) {
  if (auto const* vertex = entity_cast<VERTEX>(entity)) return reach_of(vertex);
  if (auto const* edge = entity_cast<EDGE>(entity)) return reach_of(edge);
  return QELresabs;
}

// Where the edge, which has a curve, meets the surface. A point at the vertex of a closed edge comes at both ends.
edge_face_ptr edge_surface_hits(EDGE* edge, surface const& target);

}  // namespace qel
