// The ring of coedges round an edge.
#pragma once

#include <span>

#include "kernel/model/topology.hpp"

namespace qel {

// Makes the coedges, in this order, the edge's ring of partners.
inline void set_partner_ring(EDGE* edge, std::span<COEDGE* const> ring) {
  edge->set_coedge(ring.empty() ? nullptr : ring.front());
  for (std::size_t i = 0; i < ring.size(); ++i) {
    if (ring[i]->edge() != edge) ring[i]->set_edge(edge);
    ring[i]->set_partner(ring.size() > 1 ? ring[(i + 1) % ring.size()] : nullptr);
  }
}

}  // namespace qel
