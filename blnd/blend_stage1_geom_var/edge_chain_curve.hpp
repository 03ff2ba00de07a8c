// One curve along a smooth chain of edges, on which a variable radius can be laid out.
#pragma once

namespace qel {

class CURVE;
class EDGE;
class ENTITY_LIST;

struct edge_chain_curve {
  CURVE* geometry = nullptr;  // New and without uses; null when the edges do not form one chain.
  EDGE* first = nullptr;      // In the direction of the curve.
  EDGE* last = nullptr;
};

edge_chain_curve smooth_edges_to_curve(ENTITY_LIST const& edges);

}  // namespace qel
