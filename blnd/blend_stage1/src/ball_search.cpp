#include "blnd/blend_stage1/src/ball_search.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <utility>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1/src/ball_section.hpp"
#include "blnd/blend_stage1/src/resting_ball.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/request_start.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr int max_faces_rolled_over = 10;

// A smooth joint is passed over, and so is a sharp one that lies practically on the blended edge.
constexpr double negligible_width = 0.01;

// How far the body reaches from a point, by its vertices: its attitude has no say in that.
double reach_from(QELposition const& point, BODY const* body) {
  double reach = 0.0;
  for (VERTEX const* vertex : vertices_of(body)) reach = std::max(reach, distance(point, vertex->position()));
  return reach;
}

// How wide the face is before the edge at which the section leaves it. Close to a corner, the section is no measure.
double width_up_to(edge_face_int const& exit, EDGE const* blended, QELposition const& root) {
  double width = distance(exit.int_point, root);
  for (double const share : {0.0, 0.5, 1.0}) {
    QELposition const point = edge_param_pos(exit.edge, exit.edge->param_range().interpolate(share));
    edge_foot const foot = closest_point_on_edge(blended, point);
    bool const is_beside =
        !same_point(foot.position, blended->start_pos()) && !same_point(foot.position, blended->end_pos());
    if (is_beside) width = std::max(width, foot.distance);
  }
  return width;
}

}  // namespace

void ball_search::search(int depth) {
  if (depth >= max_faces_rolled_over || !att->left_face() || !att->right_face()) return;
  placed_ball ball;
  places_in_faces within;
  if (!find_place_between_faces(ball, within)) return;
  if (within.left == point_inside_face && within.right == point_inside_face) return record_between_faces(ball);
  sides.left.exit = sides.right.exit = nullptr;
  if (!find_exits(within)) return;
  rest_on_exits(within, ball);

  left_and_right<FACE*> const faces{att->left_face(), att->right_face()};
  left_and_right<bool> const failed = roll_on(ball);
  if (!pokes_out_at_a_foot_) record(ball);
  if (failed.left) {
    if (COEDGE const* beyond = coedge_beyond(left_side)) set_face(left_side, beyond->face());
    sides.left.circle.reset();
  }
  if (failed.left || failed.right) search(depth + 1);
  set_faces(faces);
}

// Where a ball touches the surfaces of both faces. False where it tells nothing of what the ball rests on.
bool ball_search::find_place_between_faces(placed_ball& ball, places_in_faces& within) const {
  if (!find_ff_spine(att, t, ball.centre, within.left, within.right)) return false;
  for (blend_side const side : {left_side, right_side}) {
    if (within[side] != point_outside_face && is_beyond_gap(side, ball.centre)) within[side] = point_outside_face;
  }
  if (!faces_carry_balls_up_to_their_far_edge() || !is_ATTRIB_CONST_ROUND(att)) return true;
  for (blend_side const side : {left_side, right_side}) {
    if (within[side] != point_boundary_face) continue;
    auto const touch =
        within[opposite(side)] == point_outside_face ? smooth_touch::along : touch_on_smooth_border(side, ball.centre);
    // What the ball rests on in other sections does not show here.
    if (touch == smooth_touch::in_a_point) return false;
    if (touch == smooth_touch::along) within[side] = point_inside_face;
  }
  return true;
}

void ball_search::record_between_faces(placed_ball const& ball) {
  bool const has_a_place = result_.left && result_.right;
  if (covers_passed_edge(ball.centre) ||
      (has_a_place && is_beyond_a_neck({att->left_face(), att->right_face()}, ball.centre)))
    return;
  result_ = {att->left_face(), att->right_face()};
  result_centre_ = ball.centre;
}

void ball_search::rest_on_exits(places_in_faces const& within, placed_ball& ball) {
  for (blend_side const side : {left_side, right_side}) {
    if (sides[side].circle || !sides[side].exit) continue;
    sides[side].circle =
        ellipse_about_edge_pt(att, sides[side].edge(), side, sides[side].exit->int_point, cut.root_point, t);
  }
  blend_side const first = first_edge_side(within);
  bool const both = sides.left.exit && sides.right.exit;
  bool const touches_a_face =
      rest_on_edge_and_face(first, ball) || (both && rest_on_edge_and_face(opposite(first), ball));
  if (both && (!touches_a_face || touches_only_edges(ball))) rest_on_both_edges(ball);
}

// Answers on which sides it could not.
left_and_right<bool> ball_search::roll_on(placed_ball& ball) {
  left_and_right<FACE*> const faces{att->left_face(), att->right_face()};
  left_and_right<bool> failed;
  pokes_out_at_a_foot_ = false;
  placed_ball const resting = ball;
  std::size_t const passed_before = passed_.size();
  roll_over_both(ball, failed);
  // Where it has rolled on as far as the foot of a fillet, and has no way past that, it stays where it was.
  bool const leads_nowhere = pokes_out_at_a_foot_ && resting.complete() &&
                             std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
                               return failed[side] && resting.on[side] != sides[side].edge();
                             });
  if (!leads_nowhere) return failed;
  ball = resting;
  pokes_out_at_a_foot_ = false;
  passed_.resize(passed_before);
  set_faces(faces);
  return {false, false};
}

void ball_search::set_face(blend_side side, FACE* face) {
  side == left_side ? att->set_left_face(face) : att->set_right_face(face);
}

void ball_search::set_faces(left_and_right<FACE*> const& faces) {
  for (blend_side const side : {left_side, right_side}) {
    if (att->side_face(side) != faces[side]) set_face(side, faces[side]);
  }
}

bool ball_search::find_exits(places_in_faces const& within) {
  for (blend_side const side : {left_side, right_side}) {
    if (within[side] == point_inside_face) continue;
    EDGE* const excluded = sides[side].excluded ? sides[side].excluded : att->blended_edge();
    sides[side].exit = find_best_edge_int(att->side_face(side), cut, size, excluded);
  }
  // A face that the section does not leave again, such as the flat side of a disc, can still carry the ball.
  return sides.left.exit || sides.right.exit;
}

// On which side the ball is first tried against the edge.
blend_side ball_search::first_edge_side(places_in_faces const& within) const {
  if (!sides.right.exit) return left_side;
  if (!sides.left.exit) return right_side;
  if (balls_first_rest_where_they_overshoot() &&
      (within.left == point_boundary_face) != (within.right == point_boundary_face)) {
    return within.left == point_outside_face ? left_side : right_side;
  }
  auto const distance = [&](blend_side side) { return (sides[side].exit->int_point - cut.root_point).len(); };
  return distance(left_side) < distance(right_side) ? left_side : right_side;
}

// Whether the ball touches one of its own faces where that goes over smoothly into the next one, and if so, whether it
// rolls along that border. One that bends away from its path, such as that of a shaft's rounded rim beside a flat, it
// may touch in a point, and be past it elsewhere.
ball_search::smooth_touch ball_search::touch_on_smooth_border(blend_side side, QELposition const& centre) const {
  FACE const* const face = att->side_face(side);
  if (att->left_face() != own_faces.left || att->right_face() != own_faces.right) return smooth_touch::none;
  auto const touches = [&](COEDGE const* border, QELposition const& ball) {
    QELposition const touch = face->geometry()->equation().find_foot(ball).point;
    return closest_point_on_edge(border->edge(), touch).distance < QELresabs;
  };
  auto result = smooth_touch::none;
  for (COEDGE const* border : coedges_of(face)) {
    if (!bl_edge_mid_smooth(border->edge()) || !touches(border, centre)) continue;
    QELinterval const range = att->v_param_range();
    bool const along = std::ranges::all_of(std::array{0.4, 0.6}, [&](double share) {
      QELposition beside;
      places_in_faces within;
      return find_ff_spine(att, range.interpolate(share), beside, within.left, within.right) && touches(border, beside);
    });
    if (along) return smooth_touch::along;
    result = smooth_touch::in_a_point;
  }
  return result;
}

bool ball_search::rest_on_edge_from(blend_side edge_side, QELposition const& start, placed_ball& ball) {
  QELunit_vector const direction_before = spine_dir_;
  placed_ball found;
  if (!relax_ef_bl_spine(att, t, start, sides[edge_side].circle.get(), found.centre, spine_dir_,
                         edge_side == left_side)) {
    return false;
  }
  found.on[edge_side] = sides[edge_side].edge();
  found.on[opposite(edge_side)] = att->side_face(opposite(edge_side));
  // A face that goes right round a shaft may be touched beyond the axis. And on the far edge of a face that is straight
  // or an arc across there are two balls that touch the other one: that close to the blended edge would have to pass
  // through it.
  bool const is_even = is_straight_across(att->side_face(edge_side)) || is_arc_across(att->side_face(edge_side));
  if (faces_close_in(found) || (is_even && is_ATTRIB_CONST_ROUND(att) && reaches_through_a_face(found)) ||
      is_beyond_gap(opposite(edge_side), found.centre)) {
    spine_dir_ = direction_before;
    return false;
  }
  ball = found;
  return true;
}

// The search begins where the section has the face, and then where a ball touches it that would go on past the edge.
// That one is as far from the blended edge as the one that is sought.
bool ball_search::rest_on_edge_and_face(blend_side edge_side, placed_ball& ball) {
  FACE const* const face = att->side_face(opposite(edge_side));
  if (rest_on_edge_from(edge_side, sides[opposite(edge_side)].start, ball)) return true;
  if (!is_ATTRIB_CONST_ROUND(att) || !is_straight_across(att->side_face(edge_side))) return false;
  QELposition const touch = face->geometry()->equation().find_foot(ball.centre).point;
  return std::abs(distance(touch, ball.centre) - size) < QELresfit && rest_on_edge_from(edge_side, touch, ball);
}

// The ball has come over older blends to another face on one side, past this edge of it. Where that face or the one
// opposite is too narrow, it rests on the far edge there.
bool ball_search::rest_beyond(blend_side side, EDGE* near, places_in_faces const& within, placed_ball& ball) {
  // No ball touches both faces where they are parallel.
  for (FACE const* face : {att->left_face(), att->right_face()}) {
    QELposition const foot = face->geometry()->equation().find_foot(ball.centre).point;
    if (std::abs(distance(foot, ball.centre) - size) > QELresfit) return false;
  }
  left_and_right<edge_face_ptr> exits;
  left_and_right<std::unique_ptr<ellipse>> circles;
  auto const exchange = [&] {
    for (blend_side const each : {left_side, right_side}) {
      std::swap(sides[each].exit, exits[each]);
      std::swap(sides[each].circle, circles[each]);
    }
  };
  for (blend_side const each : {left_side, right_side}) {
    if (within[each] == point_inside_face) continue;
    exits[each] = find_best_edge_int(att->side_face(each), cut, size, each == side ? near : att->blended_edge());
    if (!exits[each]) return false;
    circles[each] = ellipse_about_edge_pt(att, exits[each]->edge, each, exits[each]->int_point, cut.root_point, t);
    if (!circles[each]) return false;
  }
  if (exits[side] && bl_edge_mid_smooth(exits[side]->edge)) return false;
  exchange();
  blend_side const first = first_edge_side(within);
  if (rest_on_edge_and_face(first, ball)) return true;
  if (sides[opposite(first)].exit && (rest_on_edge_and_face(opposite(first), ball) || rest_on_both_edges(ball)))
    return true;
  exchange();
  return false;
}

// Whether the ball touches the face right at the far edge of that.
bool ball_search::touches_only_edges(placed_ball const& ball) const {
  return balls_rest_on_edges_that_they_touch() && att->convex() &&
         std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
           FACE const* const face = entity_cast<FACE>(ball.on[side]);
           return face && sides[side].exit &&
                  same_point(face->geometry()->equation().find_foot(ball.centre).point, sides[side].exit->int_point);
         });
}

bool ball_search::rest_on_both_edges(placed_ball& ball) {
  if (!sides.left.circle || !sides.right.circle) return false;
  bool const are_straight = is_straight_across(att->left_face()) && is_straight_across(att->right_face());
  for (blend_side const side : {left_side, right_side}) {
    search_side const& other = sides[opposite(side)];
    EDGE_EDGE_SPINE_RELAX relaxation(*sides[side].circle, other.edge(), *other.circle);
    if (!relaxation.find_centre()) continue;
    ball.centre = relaxation.av_pos();
    ball.on.left = sides.left.edge();
    ball.on.right = sides.right.edge();
    if (faces_carry_balls_up_to_their_far_edge() && is_ATTRIB_CONST_ROUND(att) && are_straight &&
        reaches_through_a_face(ball)) {
      ball.on = {};
      continue;
    }
    return true;
  }
  return false;
}

COEDGE* ball_search::coedge_beyond(blend_side side) const {
  COEDGE* const coedge = sides[side].edge()->coedge();
  if (!coedge || !coedge->partner()) return nullptr;
  return coedge->face() == att->side_face(side) ? coedge->partner() : coedge;
}

bool ball_search::worth_rolling_over(blend_side side) const {
  if (!sides[side].exit || !sides[side].circle || !coedge_beyond(side)) return false;
  if (bl_edge_mid_smooth(sides[side].edge())) return true;
  double const width = width_up_to(*sides[side].exit, att->blended_edge(), cut.root_point);
  // Beside a ball that dwarfs the body every face is narrow, and only the body itself gives a measure.
  return width < negligible_width * sides[side].circle->major_axis_length() &&
         width < negligible_width * reach_from(cut.root_point, get_owning_body(att->owner()));
}

// Past faces that bend too tightly for the ball, such as older rounds, to where it touches again. Only a ball that they
// would have carried once gets there: any other is held by the edge, however it grows.
bool ball_search::pass_over(blend_side side, COEDGE* onto, placed_ball& ball) {
  double const widest = widest_ball_on(att, onto, sides[side].exit->int_point);
  if (widest > size + QELresabs || widest < radius_at_exit(side)) return false;
  // Rounds of one radius that were asked for together hold each other's ball.
  bool const is_older = onto->face()->serial_number() < att->serial_number();
  if (widest > size - QELresabs && !is_older) return false;
  FACE* const before = att->side_face(side);
  FACE* const own_facing = own_faces[opposite(side)];
  bool is_corner = false;  // Whether only the tip of a corner lies between, whose faces come together.
  for (int passed = 0; passed < max_faces_rolled_over; ++passed) {
    edge_face_ptr const exit = find_best_edge_int(onto->face(), cut, size, onto->edge());
    if (!exit || !bl_edge_mid_smooth(exit->edge)) break;
    COEDGE* const far = exit->edge->coedge();
    if (!far || !far->partner()) break;
    onto = far->face() == onto->face() ? far->partner() : far;
    set_face(side, onto->face());
    placed_ball touching{{att->left_face(), att->right_face()}, {}};
    places_in_faces within;
    if (!find_ff_spine(att, t, touching.centre, within.left, within.right)) break;
    if (is_wedged(att->left_face(), att->right_face(), touching.centre, room_to_spare)) break;
    is_corner = is_corner || (own_facing != att->side_face(opposite(side)) &&
                              !is_wedged(onto->face(), own_facing, touching.centre, room_to_spare));
    if (!is_corner && is_beyond_a_neck({att->left_face(), att->right_face()}, touching.centre, /*has_rolled=*/false))
      break;
    is_corner = true;
    bool const on_both = within.left == point_inside_face && within.right == point_inside_face;
    if (on_both ? !faces_close_in(touching) : rest_beyond(side, onto->edge(), within, touching)) {
      ball = touching;
      return true;
    }
  }
  set_face(side, before);
  return false;
}

ball_search::roll ball_search::roll_over(blend_side side, placed_ball& ball) {
  search_side& own = sides[side];
  search_side const& other = sides[opposite(side)];
  bool const on_other_edge = other.exit && ball.on[opposite(side)] == other.edge();
  if (own.exit && on_other_edge && ball.on[side] != own.edge()) return roll::not_tried;
  if (!worth_rolling_over(side)) return roll::not_tried;

  COEDGE* const beyond = coedge_beyond(side);
  bool const faces_own = att->side_face(opposite(side)) == own_faces[opposite(side)];
  if (faces_own && balls_may_straddle_a_cylinder() &&
      special_case_ff_to_ee(att, beyond, t, ball.on.left, ball.on.right, ball.centre)) {
    return roll::settled;
  }
  double const radius = own.circle->major_axis_length();
  // Beyond a smooth edge such a face bends away from the ball, which then stays where it is.
  if (ball.on[side] == own.edge() && bl_edge_mid_smooth(own.edge()) &&
      !can_carry(att, beyond, own.exit->int_point, radius)) {
    return pass_over(side, beyond, ball) ? roll::settled : roll::not_tried;
  }
  // A patch between rounds that hold the ball bends less and less away from them. It holds the ball all along.
  auto const can_carry_at = [&](QELposition const& end) { return can_carry(att, beyond, end, radius); };
  if (faces_carry_balls_up_to_their_far_edge() && is_ATTRIB_CONST_ROUND(att) && ball.on[side] == own.edge() &&
      bl_edge_mid_smooth(own.edge()) &&
      !(can_carry_at(own.edge()->start_pos()) && can_carry_at(own.edge()->end_pos())) &&
      is_of_this_request(beyond->face()))
    return roll::not_tried;
  facing_supports const facing{on_other_edge ? nullptr : att->side_face(opposite(side)), other.edge(),
                               other.circle.get()};
  bool on_edge = false;
  FACE* const next = beyond->face();
  QELposition const centre_before = ball.centre;
  QELunit_vector const direction_before = spine_dir_;
  bool const rolls_on =
      roll_onto_next_face(att, t, beyond, own.exit->int_point, radius, side, facing, ball.centre, spine_dir_, on_edge);
  // It does not go back to the foot of a fillet that it has just passed on the other side.
  COEDGE* const foot = on_edge && facing.face ? other.edge()->coedge(facing.face) : nullptr;
  bool const goes_back = foot && is_ATTRIB_CONST_ROUND(att) &&
                         bend_towards_ball(att, foot, other.exit->int_point) < -QELresmch &&
                         reaches_through(facing.face, ball.centre, size);
  if (goes_back || (rolls_on && !on_edge && ball.on[side] == own.edge() && is_wedged(next, facing.face, ball.centre))) {
    ball.centre = centre_before;
    spine_dir_ = direction_before;
    return roll::not_tried;
  }
  if (!rolls_on) {
    leave_edge(side);
    if (ball.on[side] == own.edge() && bl_edge_mid_smooth(own.edge()) &&
        bend_towards_ball(att, beyond, own.start) < -QELresmch)
      pokes_out_at_a_foot_ = true;
    return roll::failed;
  }
  ball.on[side] = next;
  ball.on[opposite(side)] = on_edge ? static_cast<ENTITY*>(other.edge()) : att->side_face(opposite(side));
  set_face(side, next);
  return roll::settled;
}

void ball_search::leave_edge(blend_side side) {
  search_side& own = sides[side];
  own.excluded = own.edge();
  own.start = own.exit->int_point;
  passed_.push_back(own.start);
}

void ball_search::roll_over_both(placed_ball& ball, left_and_right<bool>& failed) {
  FACE* const own_left = att->left_face();
  roll const first = roll_over(left_side, ball);
  failed.left = first == roll::failed;
  FACE* const next = sides.right.exit && coedge_beyond(right_side) ? coedge_beyond(right_side)->face() : nullptr;
  roll const outcome = roll_over(right_side, ball);
  failed.right = outcome == roll::failed;
  if (outcome == roll::failed) {
    set_face(right_side, next);
    sides.right.circle.reset();
  } else if (outcome == roll::settled && failed.left) {
    // The ball may rest on the left edge again, which did not hold it.
    bool const on_left_edge = ball.on.left == sides.left.edge();
    failed.left = failed.right = on_left_edge;
  } else if (outcome == roll::settled && first == roll::settled && ball.on.left == sides.left.edge()) {
    // It is back on the left edge, over which it has just rolled. It belongs beyond both.
    set_face(left_side, own_left);
    leave_edge(left_side);
    failed.left = failed.right = true;
  } else if (outcome == roll::settled && first == roll::not_tried && ball.on.left == sides.left.edge()) {
    // Until now the ball was held by the right edge.
    failed.left = roll_over(left_side, ball) == roll::failed;
  }
}

void ball_search::record(placed_ball const& ball) {
  if (!ball.complete() || faces_close_in(ball) || covers_passed_edge(ball.centre)) return;
  bool const first_result = !result_.left && !result_.right;
  if (!first_result) {
    left_and_right<FACE*> carrying;
    for (blend_side const side : {left_side, right_side}) {
      FACE* const face = entity_cast<FACE>(ball.on[side]);
      carrying[side] = face ? face : att->side_face(side);
    }
    bool const is_held =
        result_is_on_smooth_exit_ &&
        (is_wedged(carrying.left, carrying.right, ball.centre, room_to_spare) || reaches_through_a_face(ball));
    // Where it rests on an edge beside a blend of this request, other orders of that serve better.
    bool const has_another_way = std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
      return is_EDGE(ball.on[side]) && is_of_this_request(carrying[opposite(side)]);
    });
    bool const is_past_a_neck = !has_another_way && is_beyond_a_neck(carrying, ball.centre);
    if (is_held || is_past_a_neck || rests_on_smooth_exit(ball) || !section_is_near(ball)) return;
  }
  result_is_on_smooth_exit_ = rests_on_smooth_exit(ball);
  result_ = ball.on;
  result_centre_ = ball.centre;
}

// Whether the ball would have to reach through a face that it has left, as where it bridges the hollow between a neck
// and its flange.
bool ball_search::covers_passed_edge(QELposition const& centre) const {
  auto const is_covered = [&](QELposition const& exit) { return distance(exit, centre) < size - QELresfit; };
  return is_ATTRIB_CONST_ROUND(att) && std::ranges::any_of(passed_, is_covered);
}

}  // namespace qel
