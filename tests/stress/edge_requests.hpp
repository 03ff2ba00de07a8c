// Random requests that give each edge a blend of its own, and the scenarios that hold what comes out against what must.
#pragma once

#include <cstdint>
#include <string>

namespace qel {

namespace stress {

struct edge_requests_case {
  std::string family;
  bool fits = false;       // No blend reaches another, or the end of its faces.
  bool one_order = false;  // However the edges are listed, the same must come out.
  bool sheet = false;
  // The same request as the body was made, with its edges in another order, and at a random place and attitude.
  std::string as_made = {}, reordered = {}, placed = {};
};

// Depends on nothing but its arguments.
edge_requests_case make_edge_requests(std::uint64_t seed, int index);

}  // namespace stress

}  // namespace qel
