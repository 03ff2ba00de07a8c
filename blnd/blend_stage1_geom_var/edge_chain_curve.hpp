// One curve along a smooth chain of edges, on which a variable radius can be laid out.
#pragma once

#include <memory>
#include <optional>
#include <vector>

namespace qel {

class CURVE;
class EDGE;
class ENTITY_LIST;
class VERTEX;
class bs3_curve_def;

enum chain_closure { chain_open = 1, chain_closed_with_corner = 2, chain_closed_smoothly = 3 };

struct chain_edge {
  EDGE* edge;
  bool reversed;  // The chain runs against it.
};

struct edge_chain_curve {
  CURVE* geometry = nullptr;  // New and without uses; null without an edge.
  EDGE* first = nullptr;      // In the direction of the curve.
  EDGE* last = nullptr;
  std::vector<chain_edge> edges;
  bool all_chained = true;  // Every entry of the list is in the chain.
  // From the start of the first edge to the end of the last, with their parameters on the curve. Only if asked for.
  std::vector<VERTEX*> vertices;
  std::vector<double> params;
};

struct edge_chain_request {
  bool tangent = true;  // An edge joins the chain only where it continues it smoothly, or turns right back.
  bool vertices = false;
  bool against_first = false;  // The chain is to run against the first edge of the list.
};

// The edges may be in any order. The chain is the one that the first of them belongs to; the rest are left out.
edge_chain_curve smooth_edges_to_curve(ENTITY_LIST const& edges, edge_chain_request const& request = {});

// The curve of one edge, which then goes on for about the given length along the edges that continue it smoothly. New
// and without uses.
CURVE* edge_curve_with_tails(EDGE* edge, std::optional<chain_edge> const& before,
                             std::optional<chain_edge> const& after, double length);

// Makes a cubic curvature continuous at its seam, if its ends meet there.
void c2_if_closed__2(std::unique_ptr<bs3_curve_def>& closed);

}  // namespace qel
