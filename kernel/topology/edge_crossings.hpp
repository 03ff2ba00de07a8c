// Finding edges that pass through each other. Edges may meet at their ends, and may touch.
#pragma once

#include <optional>
#include <span>

#include "kernel/base/vector.hpp"

namespace qel {

class EDGE;
class ENTITY_LIST;

// A quick look at a few points of each: true when they clearly meet nowhere but at their common vertices, and false
// when it would take an intersection to say. Both must have curves.
bool plainly_apart(EDGE const* first, EDGE const* second);
// Whether a look at a few points of each shows that they stay further from each other than this.
bool plainly_further_apart(EDGE const* first, EDGE const* second, double gap);

struct edge_crossing {
  EDGE const* edge;
  QELposition where;
};

// Intersects every pair whose boxes overlap. Edges without curves are passed over.
std::optional<edge_crossing> find_edge_crossing(std::span<EDGE* const> edges);

// Far quicker: it intersects only the pairs that have a suspect in them and are not plainly apart.
std::optional<edge_crossing> find_edge_crossing(std::span<EDGE* const> edges, ENTITY_LIST const& suspects);

}  // namespace qel
