#include "blnd/blend_stage4/src/unlisted_neighbours.hpp"

#include <algorithm>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/src/blend_trial.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// As on both sides of the tip of a cone that is cut through it.
bool parts_the_same_faces(EDGE const* edge, EDGE const* other) {
  return std::ranges::is_permutation(faces_of(edge), faces_of(other));
}

// Few edges do, and it takes long to find out which.
bool may_run_on(EDGE const* edge, EDGE const* next, VERTEX const* vertex) {
  constexpr double widest_turn = 0.75;  // the sine
  return biparallel(edge_dir_at(edge, vertex), edge_dir_at(next, vertex), widest_turn);
}

}  // namespace

std::vector<unlisted_neighbour> unlisted_neighbours_of(EDGE* edge) {
  std::vector<unlisted_neighbour> found;
  if (find<ATTRIB_CONC_BLEND>(edge)) return found;  // It rolls on by itself.
  for (bool const at_end : {false, true}) {
    VERTEX const* const vertex = at_end ? edge->end() : edge->start();
    for (EDGE const* next : edges_around(vertex)) {
      if (next == edge || !next->geometry() || find<ATTRIB_BLEND>(next)) continue;
      if (parts_the_same_faces(edge, next) ||
          (may_run_on(edge, next, vertex) && next == find_next_smooth_edge(edge, at_end)))
        found.push_back({get_owning_body(next), next->geometry(), next->curve_range()});
    }
  }
  return found;
}

std::optional<QELposition> place_used_up(unlisted_neighbour const& neighbour, std::vector<asked_blend> const& request) {
  std::optional<QELposition> place;
  for (double const share : {0.01, 0.1, 0.3, 0.5, 0.7, 0.9, 0.99}) {
    QELposition const point = neighbour.path->equation().eval_position(neighbour.range.interpolate(share));
    if (std::ranges::any_of(request, [&](asked_blend const& asked) { return may_reach(asked, point); })) continue;
    if (is_on_body(neighbour.body, point)) return std::nullopt;
    place = point;
  }
  return place;
}

}  // namespace qel
