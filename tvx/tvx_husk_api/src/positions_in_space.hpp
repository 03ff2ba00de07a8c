// Radii that a caller has given at positions in model space.
#pragma once

#include <span>
#include <vector>

#include "blnd/blend_attrib/radius_functions.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class ENTITY;

struct radii_at_positions {
  std::vector<QELposition> positions;
  std::vector<double> radii;
  radius_end_slopes slopes;
};

// The positions and radii in the coordinates of the entity's body.
radii_at_positions from_space(ENTITY const* entity, std::span<QELposition const> positions,
                              std::span<double const> radii, radius_end_slopes const& slopes);

}  // namespace qel
