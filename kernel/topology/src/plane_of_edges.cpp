/*
 * Finds the plane that two edges share by sampling points on both and testing them against one
 * candidate plane, so a bulge between the samples goes unseen.
 */
#include "kernel/topology/plane_of_edges.hpp"

#include <algorithm>
#include <vector>

#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

std::optional<plane> plane_of_edges(EDGE const* first, EDGE const* second) {
  std::vector<QELposition> points;
  for (EDGE const* edge : {first, second}) {
    for (double const share : {0.0, 0.3, 0.7, 1.0})
      points.push_back(edge_param_pos(edge, edge->param_range().interpolate(share)));
  }
  QELposition const& base = points.front();
  QELvector normal;
  for (QELposition const& one : points) {
    // The longest cross product comes from the pair that spans the widest triangle with the base,
    // which keeps the rounding error of the normal small.
    for (QELposition const& other : points) {
      QELvector const found = (one - base) * (other - base);
      if (found.len_sq() > normal.len_sq()) normal = found;
    }
  }
  // Points in one line fix no plane.
  if (normal.is_zero()) return std::nullopt;
  plane const flat(base, normalise(normal));
  bool const holds_all = std::ranges::all_of(
      points, [&](QELposition const& point) { return std::fabs(flat.signed_distance(point)) < QELresabs; });
  return holds_all ? std::optional(flat) : std::nullopt;
}

}  // namespace qel
