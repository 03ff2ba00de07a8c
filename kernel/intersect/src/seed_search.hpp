// Finds a point of every branch of an intersection, by following the distance to one surface over the other.
//
// A branch either crosses an edge of some cell, or is a loop round a point of a cell where that distance is stationary.
#pragma once

#include <optional>
#include <vector>

#include "kernel/intersect/src/offset_pair.hpp"

namespace qel {

struct suspect_cell {
  pair_place middle;
  double size;
};

struct intersection_seeds {
  std::vector<pair_place> on_both;
  std::vector<suspect_cell> nearly_parallel;
  std::optional<pair_place> coincident_at;
};

// The surfaces are not offset, and the box is finite.
intersection_seeds find_seeds(offset_pair const& pair, QELbox const& box);

}  // namespace qel
