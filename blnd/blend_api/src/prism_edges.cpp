/*
 * Finds, among edges to be rounded, the parallel straight ones that join the two ends of a prism.
 * It gathers the corners while comparing radii, takes a direction from the first corner with an
 * odd edge, collects the edges along it, then checks the corners again. Any failed check gives an
 * empty list.
 */
#include "blnd/blend_api/src/prism_edges.hpp"

#include <algorithm>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The edge of a corner of three whose convexity is that of neither other one, or null.
EDGE* odd_edge_of(std::vector<EDGE*> const& corner) {
  for (EDGE* edge : corner) {
    auto const is_alike = [&](EDGE* other) {
      return other == edge || blend_edge_convexity(other) == blend_edge_convexity(edge);
    };
    // The edge counts itself: two convex and one concave give 2, 2 and 1, while three convex give
    // 3 each, hence null.
    if (std::ranges::count_if(corner, is_alike) == 1) return edge;
  }
  return nullptr;
}

bool is_straight_edge(EDGE const* edge) { return edge->geometry() && is_straight(&edge->geometry()->equation()); }

}  // namespace

ENTITY_LIST rounded_edges_along_prism(ENTITY_LIST const& blended) {
  std::optional<double> radius;
  ENTITY_LIST corners;
  for (ENTITY* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(edge);
    // The first radius is compared with itself, so it passes; later ones must equal it exactly.
    if (!round || round->radius() != radius.value_or(round->radius())) return {};
    radius = round->radius();
    for (VERTEX* vertex : vertices_of(edge)) corners.add(vertex);
  }
  std::optional<QELunit_vector> along;
  for (VERTEX* corner : corners.array<VERTEX>()) {
    std::vector<EDGE*> const around = edges_around(corner);
    if (around.size() != 3 || !std::ranges::all_of(around, [&](EDGE* edge) { return blended.contains(edge); }))
      return {};
    if (EDGE const* const odd = along ? nullptr : odd_edge_of(around)) along = edge_mid_dir(odd);
  }
  if (!along) return {};
  ENTITY_LIST found;
  for (ENTITY* entity : blended) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (!edge || !is_straight_edge(edge) || !biparallel(edge_mid_dir(edge), *along, QELresnor)) continue;
    // Each end takes up one radius: with radius 3, length 6 passes and 5 does not.
    if (edge->length() < 2 * *radius - QELresabs) return {};
    found.add(edge);
  }
  for (VERTEX* corner : corners.array<VERTEX>()) {
    std::vector<EDGE*> const around = edges_around(corner);
    EDGE* const odd = odd_edge_of(around);
    // Corners whose odd edge points another way than the first one's are caught here.
    if (std::ranges::count_if(around, [&](EDGE* edge) { return found.contains(edge); }) != 1 ||
        (odd && !found.contains(odd)))
      return {};
  }
  return found;
}

}  // namespace qel
