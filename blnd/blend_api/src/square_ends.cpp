#include "blnd/blend_api/src/square_ends.hpp"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

constexpr double square = 90.0;

using end_of_blend = std::pair<ATTRIB_FFBLEND*, blend_end>;

template <class Test>
std::vector<end_of_blend> ends_with(ENTITY_LIST const& blended, Test test) {
  std::vector<end_of_blend> found;
  for (ENTITY* entity : blended) {
    ATTRIB_FFBLEND* const blend = is_EDGE(entity) ? find_ffblend_attrib(entity) : nullptr;
    for (blend_end const end : {at_start, at_end}) {
      if (blend && test(*blend, end)) found.emplace_back(blend, end);
    }
  }
  return found;
}

void set_stop_angles(std::vector<end_of_blend> const& ends, double angle) {
  for (auto const& [blend, end] : ends) {
    ffblend_end changed = blend->end_data(end);
    changed.stop_angle = angle;
    blend->set_end_data(end, changed);
  }
}

bool stops_at_edge_end(ATTRIB_FFBLEND const& blend, blend_end end) {
  return stop_angle_at(blend, end) > 0.0 && blend.setback_at(end) < QELresabs;
}

bool runs_on_between_other_faces(ATTRIB_FFBLEND const& blend, blend_end end) {
  EDGE* const edge = blend.blended_edge();
  VERTEX const* const vertex = end == at_start ? edge->start() : edge->end();
  if (edge->start() == edge->end() || stop_angle_at(blend, end) > 0.0 || find_vblend_attrib(vertex)) return false;
  EDGE const* const next = find_next_edge_between_other_faces(edge, end == at_end);
  return next && !find_ffblend_attrib(next);
}

}  // namespace

bool have_stops_at_edge_ends(ENTITY_LIST const& blended) { return !ends_with(blended, stops_at_edge_end).empty(); }

void drop_stops_at_edge_ends(ENTITY_LIST const& blended) {
  set_stop_angles(ends_with(blended, stops_at_edge_end), 0.0);
}

bool run_on_between_other_faces(ENTITY_LIST const& blended) {
  return !ends_with(blended, runs_on_between_other_faces).empty();
}

void stop_before_other_faces(ENTITY_LIST const& blended) {
  set_stop_angles(ends_with(blended, runs_on_between_other_faces), square);
}

}  // namespace qel
