/*
 * Lists places where vertices and edges have gone from a body since the innermost board was
 * opened, leaving out those that the request itself accounts for. own_geometry turns the request
 * into a table sorted by geometry, and both list functions ask it about each lost entity before
 * they record a place. One list takes vertices and middles of edges, the other takes three places
 * on each edge that still borders a surviving surface.
 */
#include "blnd/blend_stage4/src/lost_places.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

own_geometry::own_geometry(std::vector<asked_blend> const& request) {
  // One entry for the path of a blend and two for its ends.
  parts_.reserve(3 * request.size());
  for (asked_blend const& asked : request) {
    parts_.emplace_back(asked.path, asked.edge_range);
    // Points have no range, so they are entered with the range 0 to 0 and looked up with the
    // parameter 0.
    for (APOINT const* end : {asked.end_points.start, asked.end_points.end})
      parts_.emplace_back(end, QELinterval(0.0, 0.0));
  }
  // The lookup by equal_range needs this order. One curve may occur several times with different
  // ranges, and a match in one of them is enough.
  std::ranges::sort(parts_, {}, &part::first);
}

bool own_geometry::has(VERTEX const* vertex) const { return has(vertex->geometry().get(), 0.0); }
// The middle decides. With a path asked for from 0 to 10, an edge from 2 to 9 has its middle at
// 5.5 and is the request's own, while one from 12 to 20 on the same curve is not.
bool own_geometry::has(EDGE const* edge) const { return has(edge->geometry().get(), edge->curve_range().mid_pt()); }

bool own_geometry::has(ENTITY const* geometry, double t) const {
  return std::ranges::any_of(std::ranges::equal_range(parts_, geometry, {}, &part::first),
                             [&](part const& each) { return each.second.clamp(t) == t; });
}

std::vector<lost_place> places_lost_beside(own_geometry const& own) {
  std::vector<lost_place> places;
  for (ENTITY const* entity : entities_lost_in_board()) {
    if (VERTEX const* const vertex = entity_cast<VERTEX>(entity); vertex && vertex->geometry() && !own.has(vertex))
      places.push_back({vertex->position(), is_TVERTEX(vertex)});
    if (EDGE const* const edge = entity_cast<EDGE>(entity); edge && edge->geometry() && !own.has(edge))
      places.push_back({edge_mid_pos(edge), is_TEDGE(edge)});
  }
  return places;
}

std::vector<lost_place> places_lost_beside_features(own_geometry const& own) {
  auto const is_of_feature = [](EDGE const* edge) {
    // An edge without faces passes this test too, and is left out.
    return std::ranges::all_of(faces_of(edge), [](FACE const* face) { return face->geometry()->is_lost(); });
  };
  std::vector<lost_place> places;
  for (ENTITY const* entity : entities_lost_in_board()) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge || !edge->geometry() || own.has(edge) || is_of_feature(edge)) continue;
    for (double const share : {0.0, 0.5, 1.0})
      places.push_back({edge_param_pos(edge, edge->param_range().interpolate(share)), is_TEDGE(edge)});
  }
  return places;
}

}  // namespace qel
