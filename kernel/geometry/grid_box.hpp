// Bounding a surface by some of its points.
#pragma once

#include <span>

#include "kernel/base/box.hpp"

namespace qel {

// The points are those of a grid, row by row. Between them the surface strays no farther than its bending says.
QELbox box_of_grid(std::span<QELposition const> points, int columns);

}  // namespace qel
