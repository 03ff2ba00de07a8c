/*
 * Boxes the surface or curve behind a row-by-row grid of points, widening the box of the points by
 * a share of the largest second difference along rows and columns.
 */
#include "kernel/geometry/grid_box.hpp"

#include <algorithm>

namespace qel {

QELbox box_of_grid(std::span<QELposition const> points, int columns) {
  constexpr double safe_share_of_bend = 0.25;  // Twice the height of a parabola over its chord.
  QELbox box;
  double bend = 0.0;
  int const count = static_cast<int>(points.size());
  auto const bend_at = [&](int i, int step) {
    return (points[i] - points[i - step] - (points[i - step] - points[i - 2 * step])).len();
  };
  for (int i = 0; i < count; ++i) {
    box |= points[i];
    // Needs two predecessors in the same row, so that no difference spans a row break.
    if (i % columns > 1) bend = std::max(bend, bend_at(i, 1));
    if (i >= 2 * columns) bend = std::max(bend, bend_at(i, columns));
  }
  return enlarge_box(box, safe_share_of_bend * bend);
}

}  // namespace qel
