#include "blnd/blend_api/src/halved_blends.hpp"

#include <algorithm>

#include "blnd/blend_api/src/crossing_springs.hpp"
#include "blnd/blend_api/src/resting_places.hpp"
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

// The ball then rolls on over the face beyond, and does not stop in the middle.
bool passes_smooth_edge(EDGE const* edge, double reach) {
  QELposition const middle = edge_mid_pos(edge);
  auto const is_passed = [&](EDGE const* side) {
    return blend_edge_convexity(side) == smooth_edge_class && closest_point_on_edge(side, middle).distance < reach;
  };
  return std::ranges::any_of(faces_of(edge),
                             [&](FACE const* face) { return std::ranges::any_of(edges_of(face), is_passed); });
}

bool can_be_parted(EDGE const* edge) {
  return edge->start() != edge->end() && find<ATTRIB_CONST_ROUND>(edge) &&
         !passes_smooth_edge(edge, reach_of_blend(edge)) &&
         // The ball then rests on the far edge, and does not stop in the middle either.
         !outgrows_a_face(edge);
}

// How much of the edge the blends of a corner take. An older round may have ended at that, so that the foot of the wall
// comes down to the corner over its end: the fillet there then reaches farther up the edge.
double length_taken_at(VERTEX const* corner, EDGE const* edge) {
  double const reach = reach_of_blend(edge);
  double taken = reach;
  for (EDGE const* next : edges_around(corner)) {
    VERTEX const* const far = next->start() == corner ? next->end() : next->start();
    if (far == edge->start() || far == edge->end() || !find<ATTRIB_CONST_ROUND>(next)) continue;
    edge_foot const foot = closest_point_on_edge(edge, far->position());
    if (foot.distance < reach + QELresabs)
      taken = std::max(taken, distance(foot.position, corner->position()) + reach_of_blend(next));
  }
  return taken;
}

// Whether no other blend of the corner comes to the joint of the halves. In a sharp corner of a face, one that goes
// past the end of the edge still crosses the halves farther up, and would have to go on over the square end of the
// first.
bool leave_joint_free(VERTEX const* corner, EDGE const* edge, double length_up_to_joint) {
  return std::ranges::none_of(coedges_of(edge), [&](COEDGE const* side) {
    blend_end const end = side->start() == corner ? at_start : at_end;
    EDGE const* const next = (end == at_start ? side->previous() : side->next())->edge();
    return find<ATTRIB_CONST_ROUND>(next) && length_up_to_crossing(side, end) > length_up_to_joint;
  });
}

}  // namespace

double room_in_halves(EDGE const* edge) {
  if (!can_be_parted(edge)) return 0.0;
  double const length = edge->length();
  double const first = length_taken_at(edge->start(), edge), last = length_taken_at(edge->end(), edge);
  double const joint = 0.5 * (length + first - last);
  return leave_joint_free(edge->start(), edge, joint) && leave_joint_free(edge->end(), edge, length - joint)
             ? length / (first + last)
             : 0.0;
}

double room_before_joint(EDGE* edge, VERTEX const* corner) {
  EDGE const* const next = find_next_smooth_edge(edge, edge->start() == corner);
  if (!next || next == edge || !find<ATTRIB_CONST_ROUND>(next) || !can_be_parted(edge)) return 0.0;
  double const length = edge->length(), taken = length_taken_at(corner, edge);
  return leave_joint_free(corner, edge, 0.5 * (length + taken)) ? length / taken : 0.0;
}

EDGE* halved_blends::begin(EDGE* edge, VERTEX const* corner) {
  bool const comes_first = edge->start() == corner;
  VERTEX const* const other_end = comes_first ? edge->end() : edge->start();
  double const taken_beyond = room_in_halves(edge) > 1.0 ? length_taken_at(other_end, edge) : 0.0;
  double const near_share = 0.5 + 0.5 * (length_taken_at(corner, edge) - taken_beyond) / edge->length();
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
