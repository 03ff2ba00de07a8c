/*
 * Finds two blends that run into each other on a face they share although their edges have no
 * common end. Boxes around the edges, enlarged by the reach of each blend, give candidate pairs
 * through a tree, and closer tests follow. The caller's own test comes last and decides whether a
 * crossing counts, such as one between separate parts or parallel straight edges.
 */
#include "blnd/blend_api/src/crossing_pairs.hpp"

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Whether two blends, which reach that far beside their edges, come to the same place on a face between them.
bool would_cross(EDGE const* first, EDGE const* second, double reach) {
  std::vector<FACE*> const faces = faces_of(first);
  auto const is_between = [&](FACE* face) { return std::ranges::count(faces, face) > 0; };
  // With the tolerance taken off, blends that just touch do not count: reaches of 2 and 3 cross
  // only if the edges come nearer than 5.
  return std::ranges::any_of(faces_of(second), is_between) && !plainly_further_apart(first, second, reach - QELresabs);
}

// Whether two blends have a common end. Those of outlines that only touch there cross.
bool meet(EDGE const* first, EDGE const* second) {
  return std::ranges::any_of(vertices_of(first),
                             [&](VERTEX const* end) { return end == second->start() || end == second->end(); }) &&
         !lie_on_touching_outlines(first, second);
}

}  // namespace

bool any_crossing_pair(ENTITY_LIST const& entities, std::function<bool(EDGE*, EDGE*)> const& is_such) {
  std::vector<EDGE*> edges;
  std::vector<double> reaches;
  std::vector<QELbox> regions;
  for (ENTITY* entity : entities) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    double const reach = edge ? reach_of_blend(edge) : 0.0;
    // Vertices and blends without a finite reach are left out of all three lists, which share one
    // index.
    if (!edge || !std::isfinite(reach)) continue;
    edges.push_back(edge);
    reaches.push_back(reach);
    regions.push_back(enlarge_box(get_edge_box(edge), reach));
  }
  box_tree const tree(regions);
  for (int i = 0; i < std::ssize(edges); ++i) {
    for (int const j : tree.overlapping(regions[i])) {
      // An overlap is found from both sides, so j > i tests each pair once and no edge against
      // itself.
      if (j > i && !meet(edges[i], edges[j]) && would_cross(edges[i], edges[j], reaches[i] + reaches[j]) &&
          is_such(edges[i], edges[j]))
        return true;
    }
  }
  return false;
}

bool has_crossing_parts(ENTITY_LIST const& entities) {
  ENTITY_LIST part;
  return any_crossing_pair(entities, [&](EDGE* first, EDGE* second) {
    // The part is kept between calls, as pairs come grouped by their first edge, and is gathered
    // again only when that lies outside it.
    if (!part.contains(first)) {
      part = ENTITY_LIST();
      find_joined_part(first, part, entities);
    }
    return !part.contains(second);
  });
}

bool cross_side_by_side(ENTITY_LIST const& entities) {
  return any_crossing_pair(entities, [](EDGE* first, EDGE* second) {
    return is_linear_edge(first) && is_linear_edge(second) &&
           biparallel(edge_mid_dir(first), edge_mid_dir(second), QELresnor);
  });
}

}  // namespace qel
