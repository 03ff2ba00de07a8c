// Everyday parts: plates with holes, brackets, trays, hubs. Features stand near each other and near the outline, as
// they do in practice, so that a blend of any use soon comes to the limit of its room.
#pragma once

#include <span>

#include "tests/stress/bodies.hpp"

namespace qel {

namespace stress {

std::span<family const> everyday_parts();

}  // namespace stress

}  // namespace qel
