#include "blnd/blend_api/src/halved_blends.hpp"

#include <algorithm>

#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

constexpr double share_before_joint = 0.9;

// The ball then rolls on over the face beyond, and does not stop in the middle.
bool passes_smooth_edge(EDGE const* edge, double reach) {
  QELposition const middle = edge_mid_pos(edge);
  auto const is_passed = [&](EDGE const* side) {
    return blend_edge_convexity(side) == smooth_edge_class && closest_point_on_edge(side, middle).distance < reach;
  };
  return std::ranges::any_of(faces_of(edge),
                             [&](FACE const* face) { return std::ranges::any_of(edges_of(face), is_passed); });
}

double room_in(double share, EDGE const* edge) {
  if (edge->start() == edge->end() || !find<ATTRIB_CONST_ROUND>(edge)) return 0.0;
  double const reach = reach_of_blend(edge);
  return passes_smooth_edge(edge, reach) ? 0.0 : share * edge->length() / reach;
}

}  // namespace

double room_in_halves(EDGE const* edge) { return room_in(0.5, edge); }

double room_before_joint(EDGE* edge, VERTEX const* corner) {
  EDGE const* const next = find_next_smooth_edge(edge, edge->start() == corner);
  return next && next != edge && find<ATTRIB_CONST_ROUND>(next) ? room_in(share_before_joint, edge) : 0.0;
}

EDGE* halved_blends::begin(EDGE* edge, VERTEX const* corner) {
  bool const comes_first = edge->start() == corner;
  double const near_share = room_in_halves(edge) > 1.0 ? 0.5 : share_before_joint;
  double const place = edge->param_range().interpolate(comes_first ? near_share : 1.0 - near_share);
  EDGE* const second = sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(edge_param_pos(edge, place))));
  EDGE *const near = comes_first ? edge : second, *const far = comes_first ? second : edge;
  ATTRIB_FFBLEND* const mark = find_ffblend_attrib(far)->copy();
  lose_attribs<ATTRIB_BLEND>(far);
  waiting_.push_back({awaited_entity(far), mark});
  end_square(*find_ffblend_attrib(near), comes_first ? at_end : at_start);
  return near;
}

void halved_blends::go_on() {
  for (auto const& [edge, mark] : waiting_) {
    for (ENTITY* piece : edge.pieces()) mark->copy()->move(piece);
    mark->lose();
  }
  waiting_.clear();
}

}  // namespace qel
