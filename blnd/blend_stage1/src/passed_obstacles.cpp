#include "blnd/blend_stage1/src/passed_obstacles.hpp"

#include <algorithm>
#include <utility>
#include <vector>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1/src/resting_ball.hpp"
#include "blnd/blend_stage1_proto/narrow_supports.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

bool is_foot(ATTRIB_FFBLEND const& att, ENTITY const* support) {
  EDGE const* const edge = entity_cast<EDGE>(support);
  return edge && att.convex() && blend_edge_convexity(edge) == concave_edge_class;
}

namespace {

// Whether a face lies beyond its coedge, as seen from a blended edge, rather than before it.
bool lies_beyond(COEDGE const* coedge, EDGE const* blended, QELposition const& centre) {
  // The far side of a hole may be nearer to a wide ball's centre than the side on which it rests.
  edge_foot const touch = closest_point_on_edge(coedge->edge(), closest_point_on_edge(blended, centre).position);
  double const t = coedge->sense() == REVERSED ? -touch.param : touch.param;
  QELvector const inward = cross(coedge_param_norm(coedge, t), coedge_param_dir(coedge, t));
  return dot(inward, touch.position - closest_point_on_edge(blended, touch.position).position) > QELresabs;
}

// A blend that rests on the foot of a wall, or beside a hole or a slot, has its face again where that ends. Beyond a
// gap it would leave out what the face has on the near side. Older versions bring more blends here, and look past walls
// only.
EDGE const* obstacle_under_ball(ATTRIB_FFBLEND const& att, ENTITY const* support, blend_side side,
                                QELposition const& centre) {
  EDGE const* const edge = entity_cast<EDGE>(support);
  if (!narrow_supports_show_in_the_proto_face())
    return edge && att.convex() && blend_edge_convexity(edge) == concave_edge_class ? edge : nullptr;
  auto const ends_own_face = [&](COEDGE const* coedge) {
    return coedge->face() == att.side_face(side) && coedge != edge_opposite(side_coedge(att.blended_edge(), side)) &&
           !is_foot_of_leaning_wall(edge, coedge->face()) &&
           (is_hole_loop(coedge->loop()) || !lies_beyond(coedge, att.blended_edge(), centre));
  };
  return edge && std::ranges::any_of(coedges_of(edge), ends_own_face) ? edge : nullptr;
}

// The edge itself, or the whole rim of the hole in the face that it belongs to.
std::vector<EDGE const*> rim_with(EDGE const& edge, FACE const* face) {
  COEDGE const* const coedge = face ? edge.coedge(face) : nullptr;
  if (!coedge || !is_hole_loop(coedge->loop())) return {&edge};
  std::vector<EDGE const*> rim;
  for (COEDGE const* each : coedges_of(coedge->loop())) rim.push_back(each->edge());
  return rim;
}

// Places on the blended edge before and after the stretch beside an obstacle: on an open edge in the middle of what is
// left there, and else close by, since there may be more of them all round.
std::vector<double> params_beyond(std::vector<EDGE const*> const& obstacle, EDGE const& blended) {
  constexpr int samples = 8;
  std::vector<double> params;
  QELinterval const range = blended.param_range();
  QELinterval beside;
  for (EDGE const* edge : obstacle) {
    for (int i = 0; i <= samples; ++i) {
      QELposition const point = edge_param_pos(edge, edge->param_range().interpolate(1.0 * i / samples));
      double t = closest_point_on_edge(&blended, point).param;
      if (blended.closed() && !beside.empty()) t = nearest_periodic(t, range.length(), beside.mid_pt());
      beside |= QELinterval(t, t);
    }
  }
  if (blended.closed()) {
    bool const is_all_round = 2.0 * beside.length() > range.length();
    if (is_all_round) return params;
    for (double const share : {-0.5, 1.5})
      params.push_back(reduce_to_range(range, range.length(), beside.interpolate(share)));
    return params;
  }
  for (auto const& [from, to] :
       {std::pair(range.start_pt(), beside.start_pt()), std::pair(beside.end_pt(), range.end_pt())}) {
    if (to - from > QELresfit * range.length()) params.push_back(0.5 * (from + to));
  }
  return params;
}

// Beyond a rib that stands on the face, the far edge of the face will do as well, but not one at which the blend ends.
bool serves_better(ATTRIB_FFBLEND const& att, blend_side side, ENTITY const* found, bool beyond_rib) {
  if (found == att.side_face(side)) return true;
  EDGE const* const edge = entity_cast<EDGE>(found);
  return edge && beyond_rib && blend_edge_convexity(edge) == convex_edge_class &&
         !(balls_rest_on_no_edge_at_their_end() && comes_from_an_end(edge, att.blended_edge()));
}

}  // namespace

EDGE const* edge_of_fillet_under_ball(ATTRIB_FFBLEND const& att, ENTITY const* support, blend_side side) {
  FACE const* const fillet = entity_cast<FACE>(support);
  FACE const* const own = att.side_face(side);
  if (!fillet || !own || fillet == own || !att.convex() || !is_PLANE(own->geometry())) return nullptr;
  for (COEDGE* coedge : coedges_of(own)) {
    COEDGE* const beyond = coedge->partner();
    if (beyond && beyond->face() == fillet && bl_edge_mid_smooth(coedge->edge()) &&
        bend_towards_ball(&att, beyond, edge_mid_pos(coedge->edge())) < -QELresmch)
      return coedge->edge();
  }
  return nullptr;
}

bool comes_from_an_end(ENTITY const* entity, EDGE const* blended) {
  EDGE const* const edge = entity_cast<EDGE>(entity);
  return edge && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* vertex) {
           return vertex == blended->start() || vertex == blended->end();
         });
}

void pass_obstacles(ATTRIB_FFBLEND& att, ENTITY*& first, ENTITY*& second, QELposition& centre) {
  for (blend_side const side : {left_side, right_side}) {
    ENTITY const* const support = side == left_side ? first : second;
    EDGE const* obstacle = obstacle_under_ball(att, support, side, centre);
    bool const on_fillet = !obstacle;
    if (on_fillet) obstacle = edge_of_fillet_under_ball(att, support, side);
    if (!obstacle) continue;
    bool const is_rib = on_fillet || is_foot(att, obstacle);
    for (double const t : params_beyond(rim_with(*obstacle, att.side_face(side)), *att.blended_edge())) {
      left_and_right<ENTITY*> on;
      QELposition there;
      att.find_ee_ents(t, on.left, on.right, there);
      if (!serves_better(att, side, on[side], is_rib) || on.left == on.right) continue;
      if (is_past_mitre(side_coedge(att.blended_edge(), side), there, there)) continue;
      first = on.left;
      second = on.right;
      centre = there;
      return;
    }
  }
}

}  // namespace qel
