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

namespace qel {

namespace {

// As on both sides of the tip of a cone that is cut through it.
bool parts_the_same_faces(EDGE const* edge, EDGE const* other) {
  return std::ranges::is_permutation(faces_of(edge), faces_of(other));
}

}  // namespace

std::vector<unlisted_neighbour> unlisted_neighbours_of(EDGE* edge) {
  std::vector<unlisted_neighbour> found;
  if (find<ATTRIB_CONC_BLEND>(edge)) return found;  // It rolls on by itself.
  for (bool const at_end : {false, true}) {
    std::vector<EDGE*> others = edges_around(at_end ? edge->end() : edge->start());
    std::erase_if(others,
                  [&](EDGE const* next) { return next == edge || !next->geometry() || find<ATTRIB_BLEND>(next); });
    EDGE const* const next_smooth = others.empty() ? nullptr : find_next_smooth_edge(edge, at_end);
    for (EDGE const* next : others) {
      if (next == next_smooth || parts_the_same_faces(edge, next))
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
