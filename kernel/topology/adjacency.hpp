// Small questions about how edges, coedges and faces are linked. None of them looks at geometry.
#pragma once

#include "kernel/model/topology.hpp"

namespace qel {

inline bool ends_at(EDGE const* edge, VERTEX const* vertex) { return edge->start() == vertex || edge->end() == vertex; }

// Whether the edge has exactly two coedges; false for null.
inline bool is_manifold(COEDGE const* coedge) {
  return coedge && coedge->partner() && coedge->partner()->partner() == coedge;
}

// Whether the coedge's partner lies in the same loop; false for null.
inline bool is_seam(COEDGE const* coedge) {
  return coedge && coedge->partner() && coedge->partner()->loop() == coedge->loop();
}

inline bool has_one_loop(FACE const* face) { return face->loop() && !face->loop()->next(); }

}  // namespace qel
