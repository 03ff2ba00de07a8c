#include "blnd/blend_stage1_graph/touching_outlines.hpp"

#include <algorithm>
#include <iterator>

#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool is_blended_foot(COEDGE const* leaving) {
  return blended(leaving->edge()) && blend_edge_convexity(leaving->edge()) != convex_edge_class;
}

// Whether the face has no width between the coedge and the one before it.
bool leaves_a_cusp(COEDGE const* leaving) {
  return parallel(coedge_start_dir(leaving), -coedge_end_dir(leaving->previous()));
}

// The other edge of a curved wall that has no width left at the vertex, and is there again on the opposite side. The
// faces above and below it go on into each other, so that nothing joins the blends of the two sides. Given the edges
// all round.
EDGE* other_edge_of_fading_wall(std::vector<COEDGE*> const& around) {
  auto const is_ring = [](COEDGE const* each) { return each->start() == each->end(); };
  if (around.size() != 4 || std::ranges::any_of(around, is_ring)) return nullptr;
  for (int const wall : {0, 3}) {
    COEDGE const *const above = around[(wall + 1) % 4], *const below = around[(wall + 3) % 4];
    if (!is_PLANE(around[wall]->face()->geometry()) && leaves_a_cusp(around[wall]) &&
        leaves_a_cusp(around[(wall + 2) % 4]) && !leaves_a_cusp(above) && !leaves_a_cusp(below) &&
        parallel(coedge_start_norm(above), coedge_start_norm(below)))
      return around[wall == 0 ? 1 : 3]->edge();
  }
  return nullptr;
}

bool are_in_one_plane(FACE const* face, FACE const* other, VERTEX const* vertex) {
  return is_PLANE(face->geometry()) && is_PLANE(other->geometry()) &&
         parallel(sg_get_face_normal(face, vertex->position()), sg_get_face_normal(other, vertex->position()));
}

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

  if (EDGE* const other = other_edge_of_fading_wall(around)) {
    if (touching_feet_joined::any()) return {};
    touching_feet_joined::note_parted();
    return {around.front()->edge(), other};
  }

  bool const are_feet_blended = std::ranges::any_of(around, is_blended_foot);
  if (are_feet_blended && touching_feet_joined::any()) return {};
  // The face of a coedge lies between it and the next one, and that of the last between it and the edge. A boss that
  // touches the rims on both sides of it has parted the face.
  for (FACE const* face : {around.front()->face(), around.back()->face()}) {
    auto const is_beside = [&](COEDGE const* each) {
      return are_feet_blended ? are_in_one_plane(each->face(), face, vertex) && leaves_a_cusp(each)
                              : each->face() == face;
    };
    if (!is_PLANE(face->geometry()) || std::ranges::count_if(around, is_beside) < 2) continue;
    auto const first = std::ranges::find_if(around, is_beside) + 1;
    auto const last = std::find_if(around.rbegin(), around.rend(), is_beside).base();
    std::vector<COEDGE*> const others(first, last);
    std::vector<COEDGE*> own(around.begin(), first);
    own.insert(own.end(), last, around.end());
    bool const are_feet = std::ranges::any_of(own, is_blended_foot) && std::ranges::any_of(others, is_blended_foot);
    if (own.size() < 2 || others.size() < 2 || are_feet) return {};
    // Beside a single rim, a patch serves all sizes.
    if (are_feet_blended && (*std::prev(first))->face() == (*std::prev(last))->face()) return {};
    if (are_feet_blended) touching_feet_joined::note_parted();
    std::vector<EDGE*> edges;
    for (COEDGE const* each : own) edges.push_back(each->edge());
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

bool fade_into_each_other(ENTITY_LIST const& blended) {
  return outlines_may_touch() && std::ranges::any_of(blended.array<EDGE>(), [&](EDGE const* edge) {
           return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* leaving) {
             EDGE* const previous = leaving->previous()->edge();
             return blended.contains(previous) && !is_PLANE(leaving->face()->geometry()) && leaves_a_cusp(leaving) &&
                    blend_edge_convexity(previous) != blend_edge_convexity(edge);
           });
         });
}

bool touch_other_outlines(ENTITY_LIST const& blended) {
  return any_touched(blended, [](VERTEX const*, std::vector<EDGE*> const&) { return true; });
}

}  // namespace qel
