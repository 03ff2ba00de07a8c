#include "blnd/blend_stage1_graph/touching_outlines.hpp"

#include <algorithm>

#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Whether an outline in the list touches another one at a vertex that suits.
template <class Test>
bool any_touched(ENTITY_LIST const& blended, Test suits) {
  return std::ranges::any_of(blended, [&](ENTITY const* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    return edge && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* vertex) {
             std::vector<EDGE*> const outline = edges_of_touching_outline(vertex, edge);
             return !outline.empty() && suits(vertex, outline);
           });
  });
}

}  // namespace

std::vector<EDGE*> edges_of_touching_outline(VERTEX const* vertex, EDGE const* edge) {
  constexpr int fewest_edges = 4;
  std::vector<COEDGE*> const around = fan_round(edge, vertex, /*cross_gap=*/false).coedges;
  int const count = static_cast<int>(around.size());
  if (count < fewest_edges || !outlines_may_touch() || blended(vertex)) return {};
  auto const is_blended_otherwise = [](COEDGE const* each) {
    return blended(each->edge()) && blend_edge_convexity(each->edge()) != convex_edge_class;
  };
  if (std::ranges::any_of(around, is_blended_otherwise)) return {};

  // The face of a coedge lies between it and the next one, and that of the last between it and the edge.
  for (FACE const* face : {around.front()->face(), around.back()->face()}) {
    auto const is_beside = [&](COEDGE const* each) { return each->face() == face; };
    if (!is_PLANE(face->geometry()) || std::ranges::count_if(around, is_beside) < 2) continue;
    auto const first = std::ranges::find_if(around, is_beside) + 1;
    auto const last = std::find_if(around.rbegin(), around.rend(), is_beside).base();
    std::vector<EDGE*> edges;
    for (auto each = around.begin(); each != first; ++each) edges.push_back((*each)->edge());
    for (auto each = last; each != around.end(); ++each) edges.push_back((*each)->edge());
    return edges;
  }
  return {};
}

bool lie_on_touching_outlines(EDGE const* first, EDGE const* second) {
  return std::ranges::any_of(vertices_of(first), [&](VERTEX const* vertex) {
    if (vertex != second->start() && vertex != second->end()) return false;
    std::vector<EDGE*> const outline = edges_of_touching_outline(vertex, first);
    return !outline.empty() && std::ranges::count(outline, second) == 0;
  });
}

bool touch_each_other(ENTITY_LIST const& blended) {
  return any_touched(blended, [&](VERTEX const* vertex, std::vector<EDGE*> const& outline) {
    return std::ranges::any_of(edges_around(vertex), [&](EDGE* other) {
      return blended.contains(other) && std::ranges::count(outline, other) == 0;
    });
  });
}

bool touch_other_outlines(ENTITY_LIST const& blended) {
  return any_touched(blended, [](VERTEX const*, std::vector<EDGE*> const&) { return true; });
}

}  // namespace qel
