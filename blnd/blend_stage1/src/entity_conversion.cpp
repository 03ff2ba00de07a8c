// Turning a face-face blend into an entity-entity one: `ATTRIB_FFBLEND::make_ent_ent_blend` and `find_ee_ents`.
//
// Where the ball does not fit between the two faces, the section plane leaves one of them through an edge. The ball
// then rests on that edge, or goes on over it to the next face.
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1/far_corner_rests.hpp"
#include "blnd/blend_stage1/src/resting_ball.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_proto/narrow_supports.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/request_start.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

namespace {

constexpr int max_faces_rolled_over = 10;
// A smooth joint is passed over, and so is a sharp one that lies practically on the blended edge.
constexpr double negligible_width = 0.01;

bl_convexity map_cvxty(bl_ed_convexity convexity) {
  if (is_convex_kind(convexity)) return bl_convex;
  return is_concave_kind(convexity) ? bl_concave : bl_convexity_unknown;
}

BODY* body_of(ENTITY* entity) {
  while (entity && !is_BODY(entity)) entity = entity->owner();
  return static_cast<BODY*>(entity);
}

// How far the body reaches from a point, by its vertices: its attitude has no say in that.
double reach_from(QELposition const& point, BODY const* body) {
  double reach = 0.0;
  for (VERTEX const* vertex : vertices_of(body)) reach = std::max(reach, distance(point, vertex->position()));
  return reach;
}

// One side of the ball.
struct search_side {
  edge_face_ptr exit;               // Where the section plane leaves the face.
  std::unique_ptr<ellipse> circle;  // About that point.
  EDGE* excluded = nullptr;         // The edge over which the ball has come to the present face.
  QELposition start;                // On the face.

  EDGE* edge() const { return exit ? exit->edge : nullptr; }
};

enum class roll { not_tried, settled, failed };
enum class smooth_touch { none, in_a_point, along };

class ball_search {
 public:
  ball_search(ATTRIB_FFBLEND* att, double t)
      : att_(att),
        t_(t),
        size_(std::max(att->blend_size(true), att->blend_size(false))),
        own_faces_{att->left_face(), att->right_face()} {
    auto* const variable =
        converted_blends_are_measured_on_their_defining_curve() ? entity_cast<ATTRIB_VAR_BLEND>(att) : nullptr;
    EDGE const* const edge = att->blended_edge();
    if (variable && variable->blend_splsur()) {
      curve const& defining = variable->blend_splsur()->def_curve();
      section_ = plane(defining.eval_position(t), defining.eval_direction(t));
      for (blend_side const side : {left_side, right_side}) {
        if (!att->side_face(side)) continue;
        sides_[side].start = att->side_face(side)->geometry()->equation().find_foot(section_.root_point).point;
      }
    } else {
      section_ = plane(edge_param_pos(edge, t), edge_param_dir(edge, t));
      sides_.left.start = sides_.right.start = section_.root_point;
    }
  }

  // Looks further over each edge that cannot hold the ball.
  void search(int depth = 0);

  left_and_right<ENTITY*> const& entities() const { return result_; }
  QELposition const& centre() const { return result_centre_; }

 private:
  struct placement {
    left_and_right<ENTITY*> on;
    QELposition centre;
    bool complete() const { return on.left && on.right; }
  };

  bool find_exits(left_and_right<point_face_containment> const& within);
  blend_side first_edge_side(left_and_right<point_face_containment> const& within) const;
  bool rest_on_edge_from(blend_side edge_side, QELposition const& start, placement& ball);
  bool rest_on_edge_and_face(blend_side edge_side, placement& ball);
  bool rest_beyond(blend_side side, EDGE* near, left_and_right<point_face_containment> const& within, placement& ball);
  bool touches_only_edges(placement const& ball) const;
  bool is_straight_across(FACE const* face) const;
  QELposition foot_on(blend_side side, QELposition const& centre) const;
  smooth_touch touch_on_smooth_border(blend_side side, QELposition const& centre) const;
  bool rest_on_both_edges(placement& ball);
  roll roll_over(blend_side side, placement& ball);
  bool worth_rolling_over(blend_side side) const;
  double radius_at_exit(blend_side side) const;
  bool is_beyond_a_neck(left_and_right<FACE*> const& faces, QELposition const& centre, bool has_rolled = true) const;
  bool pass_over(blend_side side, COEDGE* onto, placement& ball);
  COEDGE* coedge_beyond(blend_side side) const;
  void roll_over_both(placement& ball, left_and_right<bool>& failed);
  void record(placement const& ball);
  bool rests_on_smooth_exit(placement const& ball) const;
  bool reaches_through_a_face(placement const& ball) const;
  left_and_right<QELposition> contacts(placement const& ball) const;
  bool rests_on_last_edges() const;
  bool faces_close_in(placement const& ball) const;
  bool section_is_near(placement const& ball) const;
  bool is_beyond_gap(blend_side side, QELposition const& centre) const;
  bool covers_passed_edge(QELposition const& centre) const;
  void set_face(blend_side side, FACE* face) {
    side == left_side ? att_->set_left_face(face) : att_->set_right_face(face);
  }

  ATTRIB_FFBLEND* att_;
  double t_;
  double size_;
  left_and_right<FACE*> own_faces_;
  plane section_;
  QELunit_vector spine_dir_ = null_unitvec;
  left_and_right<search_side> sides_;
  std::vector<QELposition> passed_;   // Where the section leaves the faces that could not hold the ball.
  bool pokes_out_at_a_foot_ = false;  // The ball lies on a smooth edge beyond which the body flares out.
  left_and_right<ENTITY*> result_;
  QELposition result_centre_;
  bool result_is_on_smooth_exit_ = false;
};

bool ball_search::find_exits(left_and_right<point_face_containment> const& within) {
  for (blend_side const side : {left_side, right_side}) {
    if (within[side] == point_inside_face) continue;
    EDGE* const excluded = sides_[side].excluded ? sides_[side].excluded : att_->blended_edge();
    sides_[side].exit = find_best_edge_int(att_->side_face(side), section_, size_, excluded);
  }
  // A face that the section does not leave again, such as the flat side of a disc, can still carry the ball.
  return sides_.left.exit || sides_.right.exit;
}

// On which side the ball is first tried against the edge.
blend_side ball_search::first_edge_side(left_and_right<point_face_containment> const& within) const {
  if (!sides_.right.exit) return left_side;
  if (!sides_.left.exit) return right_side;
  if (balls_first_rest_where_they_overshoot() &&
      (within.left == point_boundary_face) != (within.right == point_boundary_face)) {
    return within.left == point_outside_face ? left_side : right_side;
  }
  auto const distance = [&](blend_side side) { return (sides_[side].exit->int_point - section_.root_point).len(); };
  return distance(left_side) < distance(right_side) ? left_side : right_side;
}

// Whether the section has the face in a straight line, as it does with planes, and with cones about the axis of a
// turned edge.
bool ball_search::is_straight_across(FACE const* face) const {
  if (is_PLANE(face->geometry())) return true;
  if (!is_CONE(face->geometry())) return false;
  ellipse const& base = as<cone>(face->geometry()->equation()).base;
  return std::abs(dot(base.normal, section_.normal)) < QELresnor &&
         std::abs(section_.signed_distance(base.centre)) < QELresabs;
}

// Where the face that the section leaves through its exit is nearest to the ball. On a cone that goes right round, it
// may be nearer on the far side.
QELposition ball_search::foot_on(blend_side side, QELposition const& centre) const {
  FACE const* const face = att_->side_face(side);
  if (is_PLANE(face->geometry()) || !is_straight_across(face))
    return face->geometry()->equation().find_foot(centre).point;
  QELposition const exit = sides_[side].exit->int_point;
  QELunit_vector const along = normalise(cross(face->geometry()->equation().point_normal(exit), section_.normal));
  return exit + dot(centre - exit, along) * along;
}

bool ball_search::rest_on_edge_from(blend_side edge_side, QELposition const& start, placement& ball) {
  QELunit_vector const direction_before = spine_dir_;
  placement found;
  if (!relax_ef_bl_spine(att_, t_, start, sides_[edge_side].circle.get(), found.centre, spine_dir_,
                         edge_side == left_side)) {
    return false;
  }
  found.on[edge_side] = sides_[edge_side].edge();
  found.on[opposite(edge_side)] = att_->side_face(opposite(edge_side));
  // A face that goes right round a shaft may be touched beyond the axis. And on the far edge of a face that is straight
  // across there are two balls that touch the other one: that close to the blended edge would have to pass through it.
  bool const is_straight = is_straight_across(att_->side_face(edge_side));
  if (faces_close_in(found) || (is_straight && is_ATTRIB_CONST_ROUND(att_) && reaches_through_a_face(found)) ||
      is_beyond_gap(opposite(edge_side), found.centre)) {
    spine_dir_ = direction_before;
    return false;
  }
  ball = found;
  return true;
}

// The search begins where the section has the face, and then where a ball touches it that would go on past the edge.
// That one is as far from the blended edge as the one that is sought.
bool ball_search::rest_on_edge_and_face(blend_side edge_side, placement& ball) {
  FACE const* const face = att_->side_face(opposite(edge_side));
  if (rest_on_edge_from(edge_side, sides_[opposite(edge_side)].start, ball)) return true;
  if (!is_ATTRIB_CONST_ROUND(att_) || !is_straight_across(att_->side_face(edge_side))) return false;
  QELposition const touch = face->geometry()->equation().find_foot(ball.centre).point;
  return std::abs(distance(touch, ball.centre) - size_) < QELresfit && rest_on_edge_from(edge_side, touch, ball);
}

// The ball has come over older blends to another face on one side, past this edge of it. Where that face or the one
// opposite is too narrow, it rests on the far edge there.
bool ball_search::rest_beyond(blend_side side, EDGE* near, left_and_right<point_face_containment> const& within,
                              placement& ball) {
  // No ball touches both faces where they are parallel.
  for (FACE const* face : {att_->left_face(), att_->right_face()}) {
    QELposition const foot = face->geometry()->equation().find_foot(ball.centre).point;
    if (std::abs(distance(foot, ball.centre) - size_) > QELresfit) return false;
  }
  left_and_right<edge_face_ptr> exits;
  left_and_right<std::unique_ptr<ellipse>> circles;
  auto const exchange = [&] {
    for (blend_side const each : {left_side, right_side}) {
      std::swap(sides_[each].exit, exits[each]);
      std::swap(sides_[each].circle, circles[each]);
    }
  };
  for (blend_side const each : {left_side, right_side}) {
    if (within[each] == point_inside_face) continue;
    exits[each] =
        find_best_edge_int(att_->side_face(each), section_, size_, each == side ? near : att_->blended_edge());
    if (!exits[each]) return false;
    circles[each] =
        ellipse_about_edge_pt(att_, exits[each]->edge, each, exits[each]->int_point, section_.root_point, t_);
    if (!circles[each]) return false;
  }
  if (exits[side] && bl_edge_mid_smooth(exits[side]->edge)) return false;
  exchange();
  blend_side const first = first_edge_side(within);
  if (rest_on_edge_and_face(first, ball)) return true;
  if (sides_[opposite(first)].exit && (rest_on_edge_and_face(opposite(first), ball) || rest_on_both_edges(ball)))
    return true;
  exchange();
  return false;
}

// Whether the ball touches the face right at the far edge of that.
bool ball_search::touches_only_edges(placement const& ball) const {
  return balls_rest_on_edges_that_they_touch() && att_->convex() &&
         std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
           FACE const* const face = entity_cast<FACE>(ball.on[side]);
           return face && sides_[side].exit &&
                  same_point(face->geometry()->equation().find_foot(ball.centre).point, sides_[side].exit->int_point);
         });
}

bool ball_search::rest_on_both_edges(placement& ball) {
  if (!sides_.left.circle || !sides_.right.circle) return false;
  bool const are_straight = is_straight_across(att_->left_face()) && is_straight_across(att_->right_face());
  for (blend_side const side : {left_side, right_side}) {
    search_side const& other = sides_[opposite(side)];
    EDGE_EDGE_SPINE_RELAX relaxation(*sides_[side].circle, other.edge(), *other.circle);
    if (!relaxation.find_centre()) continue;
    ball.centre = relaxation.av_pos();
    ball.on.left = sides_.left.edge();
    ball.on.right = sides_.right.edge();
    if (faces_carry_balls_up_to_their_far_edge() && is_ATTRIB_CONST_ROUND(att_) && are_straight &&
        reaches_through_a_face(ball)) {
      ball.on = {};
      continue;
    }
    return true;
  }
  return false;
}

COEDGE* ball_search::coedge_beyond(blend_side side) const {
  COEDGE* const coedge = sides_[side].edge()->coedge();
  if (!coedge || !coedge->partner()) return nullptr;
  return coedge->face() == att_->side_face(side) ? coedge->partner() : coedge;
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

bool ball_search::worth_rolling_over(blend_side side) const {
  if (!sides_[side].exit || !sides_[side].circle || !coedge_beyond(side)) return false;
  if (bl_edge_mid_smooth(sides_[side].edge())) return true;
  double const width = width_up_to(*sides_[side].exit, att_->blended_edge(), section_.root_point);
  // Beside a ball that dwarfs the body every face is narrow, and only the body itself gives a measure.
  return width < negligible_width * sides_[side].circle->major_axis_length() &&
         width < negligible_width * reach_from(section_.root_point, body_of(att_->owner()));
}

// What has held a ball is left only for faces between which it has more room than this.
constexpr double room_to_spare = 0.1;

// Whether the ball fits between the two faces only just, so that it has no way along them.
bool is_wedged(FACE const* face, FACE const* facing, QELposition const& centre, double margin = 0.01) {
  if (!face || !facing) return false;
  auto const normal_at_ball = [&](FACE const* each) {
    return sg_get_face_normal(each, each->geometry()->equation().find_foot(centre).point);
  };
  return (normal_at_ball(face) + normal_at_ball(facing)).len() < margin;
}

// Whether the ball would come out of the face, within its boundary.
bool reaches_through(FACE const* face, QELposition const& centre, double size) {
  QELposition const foot = face->geometry()->equation().find_foot(centre).point;
  return distance(foot, centre) < size - QELresfit && point_in_face(foot, face) == point_inside_face;
}

// The radius of the ball that touches the face right where the section leaves it.
double ball_search::radius_at_exit(blend_side side) const {
  QELposition const exit = sides_[side].exit->int_point;
  QELunit_vector const outward = sg_get_face_normal(att_->side_face(side), exit);
  QELvector const towards_ball = att_->convex() ? -outward : 1.0 * outward;
  surface const& facing = att_->side_face(opposite(side))->geometry()->equation();
  double smallest = 0.0, widest = size_;
  while (widest - smallest > QELresabs) {
    double const radius = (smallest + widest) / 2.0;
    QELposition const centre = exit + radius * towards_ball;
    (distance(centre, facing.find_foot(centre).point) > radius ? smallest : widest) = radius;
  }
  return widest;
}

// Whether the ball lies between two faces that face each other and would never meet, since one of them bends away, as
// the fillet at the root of a flange does. It is past the narrowest place then, and would take away all that stands
// there. A ball that has rolled there, and has not just passed what cannot carry it, has come by that place only if the
// faces have it.
bool ball_search::is_beyond_a_neck(left_and_right<FACE*> const& faces, QELposition const& centre,
                                   bool has_rolled) const {
  double const outwards = att_->convex() ? 1.0 : -1.0;
  left_and_right<surface_foot> touch;
  left_and_right<double> radius{0.0, 0.0};  // Below 0 where the face bends round the ball, and 0 where it is flat.
  left_and_right<QELposition> axis;
  for (blend_side const side : {left_side, right_side}) {
    std::unique_ptr<surface> const wall = outward_surface(faces[side]);
    touch[side] = wall->find_foot(centre);
    double const bend = outwards * wall->point_cross(touch[side].point, section_.normal);
    if (std::abs(bend) > QELresmch) radius[side] = -1.0 / bend;
    axis[side] = touch[side].point + outwards * radius[side] * touch[side].normal;
  }
  if (dot(touch.left.normal, touch.right.normal) >= 0.0) return false;
  blend_side const bent = radius.left > radius.right ? left_side : right_side;
  double const facing = radius[opposite(bent)];
  if (!(radius[bent] > 0.0)) return false;
  QELposition const from = axis[bent], to = axis[opposite(bent)];
  QELunit_vector const normal = touch[opposite(bent)].normal;
  QELvector const across = facing > 0.0 ? to - from : facing < 0.0 ? from - to : outwards * normal;
  double const gap = facing > 0.0   ? across.len() - radius[bent] - facing
                     : facing < 0.0 ? -facing - radius[bent] - across.len()
                                    : outwards * dot(to - from, normal) - radius[bent];
  if (!(gap > 0.0)) return false;
  if (!has_rolled) return true;
  QELposition const nearest = from + radius[bent] * normalise(across);
  return point_in_face(nearest, faces[bent]) != point_outside_face;
}

// Past faces that bend too tightly for the ball, such as older rounds, to where it touches again. Only a ball that they
// would have carried once gets there: any other is held by the edge, however it grows.
bool ball_search::pass_over(blend_side side, COEDGE* onto, placement& ball) {
  double const widest = widest_ball_on(att_, onto, sides_[side].exit->int_point);
  if (widest > size_ + QELresabs || widest < radius_at_exit(side)) return false;
  // Rounds of one radius that were asked for together hold each other's ball.
  bool const is_older = onto->face()->serial_number() < att_->serial_number();
  if (widest > size_ - QELresabs && !is_older) return false;
  FACE* const before = att_->side_face(side);
  FACE* const own_facing = own_faces_[opposite(side)];
  bool is_corner = false;  // Whether only the tip of a corner lies between, whose faces come together.
  for (int passed = 0; passed < max_faces_rolled_over; ++passed) {
    edge_face_ptr const exit = find_best_edge_int(onto->face(), section_, size_, onto->edge());
    if (!exit || !bl_edge_mid_smooth(exit->edge)) break;
    COEDGE* const far = exit->edge->coedge();
    if (!far || !far->partner()) break;
    onto = far->face() == onto->face() ? far->partner() : far;
    set_face(side, onto->face());
    placement touching{{att_->left_face(), att_->right_face()}, {}};
    left_and_right<point_face_containment> within;
    if (!find_ff_spine(att_, t_, touching.centre, within.left, within.right)) break;
    if (is_wedged(att_->left_face(), att_->right_face(), touching.centre, room_to_spare)) break;
    is_corner = is_corner || (own_facing != att_->side_face(opposite(side)) &&
                              !is_wedged(onto->face(), own_facing, touching.centre, room_to_spare));
    if (!is_corner && is_beyond_a_neck({att_->left_face(), att_->right_face()}, touching.centre, /*has_rolled=*/false))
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

roll ball_search::roll_over(blend_side side, placement& ball) {
  search_side& own = sides_[side];
  search_side const& other = sides_[opposite(side)];
  bool const on_other_edge = other.exit && ball.on[opposite(side)] == other.edge();
  if (own.exit && on_other_edge && ball.on[side] != own.edge()) return roll::not_tried;
  if (!worth_rolling_over(side)) return roll::not_tried;

  COEDGE* const beyond = coedge_beyond(side);
  bool const faces_own = att_->side_face(opposite(side)) == own_faces_[opposite(side)];
  if (faces_own && balls_may_straddle_a_cylinder() &&
      special_case_ff_to_ee(att_, beyond, t_, ball.on.left, ball.on.right, ball.centre)) {
    return roll::settled;
  }
  double const radius = own.circle->major_axis_length();
  // Beyond a smooth edge such a face bends away from the ball, which then stays where it is.
  if (ball.on[side] == own.edge() && bl_edge_mid_smooth(own.edge()) &&
      !can_carry(att_, beyond, own.exit->int_point, radius)) {
    return pass_over(side, beyond, ball) ? roll::settled : roll::not_tried;
  }
  // A patch between rounds that hold the ball bends less and less away from them. It holds the ball all along.
  auto const can_carry_at = [&](QELposition const& end) { return can_carry(att_, beyond, end, radius); };
  if (faces_carry_balls_up_to_their_far_edge() && is_ATTRIB_CONST_ROUND(att_) && ball.on[side] == own.edge() &&
      bl_edge_mid_smooth(own.edge()) &&
      !(can_carry_at(own.edge()->start_pos()) && can_carry_at(own.edge()->end_pos())) &&
      is_of_this_request(beyond->face()))
    return roll::not_tried;
  facing_supports const facing{on_other_edge ? nullptr : att_->side_face(opposite(side)), other.edge(),
                               other.circle.get()};
  bool on_edge = false;
  FACE* const next = beyond->face();
  QELposition const centre_before = ball.centre;
  QELunit_vector const direction_before = spine_dir_;
  bool const rolls_on = roll_onto_next_face(att_, t_, beyond, own.exit->int_point, radius, side, facing, ball.centre,
                                            spine_dir_, on_edge);
  // It does not go back to the foot of a fillet that it has just passed on the other side.
  COEDGE* const foot = on_edge && facing.face ? other.edge()->coedge(facing.face) : nullptr;
  bool const goes_back = foot && is_ATTRIB_CONST_ROUND(att_) &&
                         bend_towards_ball(att_, foot, other.exit->int_point) < -QELresmch &&
                         reaches_through(facing.face, ball.centre, size_);
  if (goes_back || (rolls_on && !on_edge && ball.on[side] == own.edge() && is_wedged(next, facing.face, ball.centre))) {
    ball.centre = centre_before;
    spine_dir_ = direction_before;
    return roll::not_tried;
  }
  if (!rolls_on) {
    own.excluded = own.edge();
    own.start = own.exit->int_point;
    passed_.push_back(own.start);
    if (ball.on[side] == own.edge() && bl_edge_mid_smooth(own.edge()) &&
        bend_towards_ball(att_, beyond, own.start) < -QELresmch)
      pokes_out_at_a_foot_ = true;
    return roll::failed;
  }
  ball.on[side] = next;
  ball.on[opposite(side)] = on_edge ? static_cast<ENTITY*>(other.edge()) : att_->side_face(opposite(side));
  set_face(side, next);
  return roll::settled;
}

void ball_search::roll_over_both(placement& ball, left_and_right<bool>& failed) {
  roll const first = roll_over(left_side, ball);
  failed.left = first == roll::failed;
  FACE* const next = sides_.right.exit && coedge_beyond(right_side) ? coedge_beyond(right_side)->face() : nullptr;
  roll const outcome = roll_over(right_side, ball);
  failed.right = outcome == roll::failed;
  if (outcome == roll::failed) {
    set_face(right_side, next);
    sides_.right.circle.reset();
  } else if (outcome == roll::settled && failed.left) {
    // The ball may rest on the left edge again, which did not hold it.
    bool const on_left_edge = ball.on.left == sides_.left.edge();
    failed.left = failed.right = on_left_edge;
  } else if (outcome == roll::settled && first == roll::not_tried && ball.on.left == sides_.left.edge()) {
    // Until now the ball was held by the right edge.
    failed.left = roll_over(left_side, ball) == roll::failed;
  }
}

bool ball_search::rests_on_smooth_exit(placement const& ball) const {
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    EDGE* const edge = sides_[side].edge();
    return edge && ball.on[side] == edge && bl_edge_mid_smooth(edge);
  });
}

// Whether the ball lies on the far edge of a face that it would touch before that.
bool ball_search::reaches_through_a_face(placement const& ball) const {
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    if (!sides_[side].exit || ball.on[side] != sides_[side].edge()) return false;
    QELposition const foot = foot_on(side, ball.centre);
    QELvector const width = sides_[side].exit->int_point - section_.root_point;
    return distance(foot, ball.centre) < size_ - QELresfit &&
           dot(foot - section_.root_point, width) < width.len_sq() - QELresfit * width.len();
  });
}

left_and_right<QELposition> ball_search::contacts(placement const& ball) const {
  left_and_right<QELposition> touch;
  for (blend_side const side : {left_side, right_side}) {
    bool const on_exit = sides_[side].exit && ball.on[side] == sides_[side].edge();
    FACE const* face = entity_cast<FACE>(ball.on[side]);
    touch[side] =
        on_exit || !face ? sides_[side].exit->int_point : face->geometry()->equation().find_foot(ball.centre).point;
  }
  return touch;
}

// Whether a ball on two edges would leave nothing of what lies between them and the blended edge: all round a hole, or
// up to where both faces end.
bool ball_search::rests_on_last_edges() const {
  EDGE const* const own = att_->blended_edge();
  edge_convexity_class const goes_on = att_->convex() ? concave_edge_class : convex_edge_class;
  return own->start() == own->end() || std::ranges::none_of(std::array{left_side, right_side}, [&](blend_side side) {
           return blend_edge_convexity(sides_[side].edge()) == goes_on;
         });
}

// Away from the blended edge, a face may bend back towards the other one. Beyond where they are parallel, as at the far
// edge of half a cylinder, only a ball that is too big for the room between them rests on an edge. Where they are, it
// may still rest on an edge and touch the other face. But on two edges, or on the far edge of a plane that it has
// rolled on to, it is past all that lies between the faces.
bool ball_search::faces_close_in(placement const& ball) const {
  if (is_FACE(ball.on.left) && is_FACE(ball.on.right)) return false;
  constexpr double parallel = 0.01, nearly_parallel = 0.1;
  auto const turn_between = [&](left_and_right<FACE*> const& faces, left_and_right<QELposition> const& points) {
    return triple_product(section_.normal, sg_get_face_normal(faces.left, points.left),
                          sg_get_face_normal(faces.right, points.right));
  };
  left_and_right<FACE*> carrying;
  for (blend_side const side : {left_side, right_side}) {
    FACE* const face = entity_cast<FACE>(ball.on[side]);
    carrying[side] = face ? face : att_->side_face(side);
  }
  auto const is_flat = [](FACE const* face) { return is_PLANE(face->geometry()); };
  bool const are_own = carrying.left == own_faces_.left && carrying.right == own_faces_.right;
  if (are_own && is_flat(carrying.left) && is_flat(carrying.right)) return false;
  double const at_edge = turn_between(own_faces_, {section_.root_point, section_.root_point});
  left_and_right<QELposition> const touch = contacts(ball);
  double const at_ball = turn_between(carrying, touch);
  if (at_edge * at_ball < -parallel) return true;
  bool const face_each_other =
      std::abs(at_ball) < nearly_parallel &&
      dot(sg_get_face_normal(carrying.left, touch.left), sg_get_face_normal(carrying.right, touch.right)) < 0.0;
  if (!face_each_other) return false;
  bool const on_edges = is_EDGE(ball.on.left) && is_EDGE(ball.on.right);
  if (on_edges) return rests_on_last_edges();
  auto const bounds_own_face = [&](ENTITY const* support) {
    auto const is_own = [&](COEDGE const* coedge) {
      return coedge->face() == own_faces_.left || coedge->face() == own_faces_.right;
    };
    return is_EDGE(support) && std::ranges::any_of(coedges_of(support), is_own);
  };
  return is_flat(carrying.left) && is_flat(carrying.right) && !bounds_own_face(ball.on.left) &&
         !bounds_own_face(ball.on.right);
}

// Whether the section point lies about where the ball would touch.
bool ball_search::section_is_near(placement const& ball) const {
  left_and_right<QELposition> const touch = contacts(ball);
  // A box along the axes would let the body's attitude decide.
  QELvector const across = touch.right - touch.left;
  double const share = dot(section_.root_point - touch.left, across) / std::max(across.len_sq(), QELresmch);
  QELposition const nearest = interpolate(std::clamp(share, 0.0, 1.0), touch.left, touch.right);
  return same_point(nearest, section_.root_point, std::max(1.0, bl_cap_box_factor.value()) * across.len());
}

void ball_search::record(placement const& ball) {
  if (!ball.complete() || faces_close_in(ball) || covers_passed_edge(ball.centre)) return;
  bool const first_result = !result_.left && !result_.right;
  if (!first_result) {
    left_and_right<FACE*> carrying;
    for (blend_side const side : {left_side, right_side}) {
      FACE* const face = entity_cast<FACE>(ball.on[side]);
      carrying[side] = face ? face : att_->side_face(side);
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

bool ball_search::is_beyond_gap(blend_side side, QELposition const& centre) const {
  COEDGE const* const own = side_coedge(att_->blended_edge(), side);
  FACE const* const face = att_->side_face(side);
  return own->face() == face && face_ends_before(own, face->geometry()->equation().find_foot(centre).point);
}

// Whether the ball would have to reach through a face that it has left, as where it bridges the hollow between a neck
// and its flange.
bool ball_search::covers_passed_edge(QELposition const& centre) const {
  auto const is_covered = [&](QELposition const& exit) { return distance(exit, centre) < size_ - QELresfit; };
  return is_ATTRIB_CONST_ROUND(att_) && std::ranges::any_of(passed_, is_covered);
}

// Whether the ball touches one of its own faces where that goes over smoothly into the next one, and if so, whether it
// rolls along that border. One that bends away from its path, such as that of a shaft's rounded rim beside a flat, it
// may touch in a point, and be past it elsewhere.
smooth_touch ball_search::touch_on_smooth_border(blend_side side, QELposition const& centre) const {
  FACE const* const face = att_->side_face(side);
  if (att_->left_face() != own_faces_.left || att_->right_face() != own_faces_.right) return smooth_touch::none;
  auto const touches = [&](COEDGE const* border, QELposition const& ball) {
    QELposition const touch = face->geometry()->equation().find_foot(ball).point;
    return closest_point_on_edge(border->edge(), touch).distance < QELresabs;
  };
  auto result = smooth_touch::none;
  for (COEDGE const* border : coedges_of(face)) {
    if (!bl_edge_mid_smooth(border->edge()) || !touches(border, centre)) continue;
    QELinterval const range = att_->v_param_range();
    bool const along = std::ranges::all_of(std::array{0.4, 0.6}, [&](double share) {
      QELposition beside;
      left_and_right<point_face_containment> within;
      return find_ff_spine(att_, range.interpolate(share), beside, within.left, within.right) &&
             touches(border, beside);
    });
    if (along) return smooth_touch::along;
    result = smooth_touch::in_a_point;
  }
  return result;
}

void ball_search::search(int depth) {
  if (depth >= max_faces_rolled_over || !att_->left_face() || !att_->right_face()) return;
  placement ball;
  left_and_right<point_face_containment> within;
  if (!find_ff_spine(att_, t_, ball.centre, within.left, within.right)) return;
  for (blend_side const side : {left_side, right_side}) {
    if (within[side] != point_outside_face && is_beyond_gap(side, ball.centre)) within[side] = point_outside_face;
  }
  if (faces_carry_balls_up_to_their_far_edge() && is_ATTRIB_CONST_ROUND(att_)) {
    for (blend_side const side : {left_side, right_side}) {
      if (within[side] != point_boundary_face) continue;
      auto const touch = within[opposite(side)] == point_outside_face ? smooth_touch::along
                                                                      : touch_on_smooth_border(side, ball.centre);
      // What the ball rests on in other sections does not show here.
      if (touch == smooth_touch::in_a_point) return;
      if (touch == smooth_touch::along) within[side] = point_inside_face;
    }
  }
  if (within.left == point_inside_face && within.right == point_inside_face) {
    bool const has_a_place = result_.left && result_.right;
    if (covers_passed_edge(ball.centre) ||
        (has_a_place && is_beyond_a_neck({att_->left_face(), att_->right_face()}, ball.centre)))
      return;
    result_ = {att_->left_face(), att_->right_face()};
    result_centre_ = ball.centre;
    return;
  }

  sides_.left.exit = sides_.right.exit = nullptr;
  if (!find_exits(within)) return;
  for (blend_side const side : {left_side, right_side}) {
    if (sides_[side].circle || !sides_[side].exit) continue;
    sides_[side].circle =
        ellipse_about_edge_pt(att_, sides_[side].edge(), side, sides_[side].exit->int_point, section_.root_point, t_);
  }

  blend_side const first = first_edge_side(within);
  bool const both = sides_.left.exit && sides_.right.exit;
  bool const touches_a_face =
      rest_on_edge_and_face(first, ball) || (both && rest_on_edge_and_face(opposite(first), ball));
  if (both && (!touches_a_face || touches_only_edges(ball))) rest_on_both_edges(ball);

  left_and_right<FACE*> const faces{att_->left_face(), att_->right_face()};
  left_and_right<bool> failed;
  pokes_out_at_a_foot_ = false;
  placement const resting = ball;
  std::size_t const passed_before = passed_.size();
  roll_over_both(ball, failed);
  // Where it has rolled on as far as the foot of a fillet, and has no way past that, it stays where it was.
  bool const leads_nowhere = pokes_out_at_a_foot_ && resting.complete() &&
                             std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
                               return failed[side] && resting.on[side] != sides_[side].edge();
                             });
  if (leads_nowhere) {
    ball = resting;
    failed = {false, false};
    pokes_out_at_a_foot_ = false;
    passed_.resize(passed_before);
    for (blend_side const side : {left_side, right_side}) {
      if (att_->side_face(side) != faces[side]) set_face(side, faces[side]);
    }
  }
  if (!pokes_out_at_a_foot_) record(ball);
  if (failed.left) {
    if (COEDGE const* beyond = coedge_beyond(left_side)) set_face(left_side, beyond->face());
    sides_.left.circle.reset();
  }
  if (failed.left || failed.right) search(depth + 1);
  for (blend_side const side : {left_side, right_side}) {
    if (att_->side_face(side) != faces[side]) set_face(side, faces[side]);
  }
}

// The parameters of the springs, in terms of that of the blended edge.
struct param_map {
  double scale = 1.0;
  double offset = 0.0;
  double turn = 0.0;  // Set where the parameters of an arc and its springs may be so much apart.

  double to_spring(double t) const { return offset + scale * t; }
  double to_edge(double s) const { return (s - offset) / scale; }
};

// The spring goes on beyond its edge, and how far depends on the working box, which follows the axes.
QELinterval stretch_beside(EDGE const& edge, bl_point_curve const& spring) {
  if (!spring.cur() || edge.start() == edge.end()) return spring.param_range();
  double const from = spring.cur()->foot_param(edge.start_pos()), to = spring.cur()->foot_param(edge.end_pos());
  return to - from > QELresnor ? QELinterval(from, to) : spring.param_range();
}

param_map map_to_springs(ATTRIB_FFBLEND const* att, support_entity const& support) {
  param_map map;
  EDGE const* edge = att->blended_edge();
  blend_int const* contact = support.first_int();
  if ((converted_blends_are_measured_on_their_defining_curve() && is_ATTRIB_VAR_BLEND(att)) || !edge ||
      !edge->geometry() || !contact)
    return map;
  curve const& path = edge->geometry()->equation();
  bool const circular = is_ellipse(&path) && as<ellipse>(path).circular();
  if (!circular && !is_straight(&path)) {
    // Other curves share no parameters with their springs, but for the way they run.
    QELinterval const along_edge = edge->param_range();
    QELinterval const along_spring = support.point_curve ? stretch_beside(*edge, *support.point_curve) : QELinterval();
    if (!along_spring.finite() || !(along_spring.length() > QELresnor) || !(along_edge.length() > QELresnor))
      return map;
    map.scale = along_spring.length() / along_edge.length();
    map.offset = along_spring.start_pt() - map.scale * along_edge.start_pt();
    return map;
  }

  std::unique_ptr<curve> const whole = path.unsubset();
  auto const edge_param = [&](blend_int const* at) {
    double const t = whole->foot_param(at->point());
    return edge->sense() == REVERSED ? -t : t;
  };
  double on_spring = contact->param();
  double on_edge = edge_param(contact);
  if (circular) {
    if (!edge->closed()) map.turn = 2.0 * std::numbers::pi;
    // The two seams are one place.
    auto const snap = [](double t, double like) {
      if (std::fabs(std::fabs(t) - std::numbers::pi) >= QELresnor) return t;
      return like < -QELresnor ? -std::numbers::pi : std::numbers::pi;
    };
    on_spring = snap(on_spring, on_edge);
    on_edge = snap(on_edge, on_spring);
  } else if (blend_int const* next = contact->next()) {
    double const step = edge_param(next) - on_edge;
    if (std::fabs(step) > QELresnor) map.scale = (next->param() - on_spring) / step;
    on_edge *= map.scale;
  }
  map.offset = edge_parameters_are_shifted_to_the_spring() ? on_spring - on_edge : on_edge - on_spring;
  return map;
}

// How well a stretch serves, by what the two springs do there.
int score(bl_containment a, bl_containment b) {
  if (a != bl_cont_in && b == bl_cont_in) std::swap(a, b);
  if (a == bl_cont_in) return b == bl_cont_in ? 5 : b == bl_cont_on ? 4 : 3;
  if (a != bl_cont_on && b == bl_cont_on) std::swap(a, b);
  if (a == bl_cont_on) return b == bl_cont_on ? 2 : 1;
  return 0;
}

// A stretch along the springs on which neither comes to its support, or leaves it.
struct steady_stretch {
  QELinterval range;
  bl_containment own;
  bl_containment other;
};

std::vector<steady_stretch> steady_stretches(support_entity const& support) {
  std::vector<steady_stretch> stretches;
  blend_int const* own = support.first_int();
  blend_int const* other = support.neighbour()->first_int();
  while (own && other && own->next() && other->next()) {
    double const own_end = own->next()->param(), other_end = other->next()->param();
    QELinterval const common(interval_finite, std::max(own->param(), other->param()), std::min(own_end, other_end));
    if (common.length() > QELresabs) {
      steady_stretch const* const last = stretches.empty() ? nullptr : &stretches.back();
      if (last && last->own == own->after() && last->other == other->after()) {
        stretches.back().range |= common;
      } else {
        stretches.push_back({common, own->after(), other->after()});
      }
    }
    if (own_end <= common.end_pt() + QELresabs) own = own->next();
    if (other_end <= common.end_pt() + QELresabs) other = other->next();
  }
  return stretches;
}

// The middles of the stretches of the edge where the blend touches its faces, best first. Among equals the one nearest
// to the middle of the edge leads, and then the first: rounding must not choose between two ends that are alike.
std::vector<double> touched_params(support_entity const& support, param_map const& map, QELinterval const& edge_range) {
  QELinterval const wanted(map.to_spring(edge_range.start_pt()), map.to_spring(edge_range.end_pt()));
  struct touch {
    double t;
    int points;
  };
  std::vector<touch> touches;
  // One spring along the boundary of its face, and the other off its own, is no more than an accident of the size.
  int const least_points = faces_carry_balls_up_to_their_far_edge() ? 2 : 1;
  for (steady_stretch const& steady : steady_stretches(support)) {
    QELinterval stretch = steady.range;
    stretch += reduce_to_range(wanted, map.turn, stretch.mid_pt()) - stretch.mid_pt();
    stretch &= wanted;
    int const points = score(steady.own, steady.other);
    if (points >= least_points && !stretch.empty()) touches.push_back({map.to_edge(stretch.mid_pt()), points});
  }
  auto const steps_from_middle = [&](double t) {
    return std::llround(std::fabs(t - edge_range.mid_pt()) / (QELresfit * edge_range.length()));
  };
  std::ranges::stable_sort(touches, [&](touch const& a, touch const& b) {
    return a.points != b.points ? a.points > b.points : steps_from_middle(a.t) < steps_from_middle(b.t);
  });
  std::vector<double> params;
  for (touch const& each : touches) params.push_back(each.t);
  return params;
}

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

bool is_foot(ATTRIB_FFBLEND const& att, ENTITY const* support) {
  EDGE const* const edge = entity_cast<EDGE>(support);
  return edge && att.convex() && blend_edge_convexity(edge) == concave_edge_class;
}

// Whether the face beside the edge is a wedge between two walls. A ball wider than that would have to pass from the
// foot of one wall to that of the other.
bool lies_between_two_feet(ATTRIB_FFBLEND const& att, EDGE const* foot) {
  return std::ranges::any_of(coedges_of(att.blended_edge()), [&](COEDGE const* own) {
    EDGE const *const before = own->previous()->edge(), *const after = own->next()->edge();
    return before != after && foot->coedge(own->face()) && is_foot(att, before) && is_foot(att, after);
  });
}

// A round that goes on over an older fillet comes down to the floor at the foot of its own wall. That cuts it off, and
// is nothing to rest on.
bool ends_at_a_foot(ATTRIB_FFBLEND const& att, ENTITY const* support) {
  blend_edge const* const member = is_foot(att, support) ? current_blend_edge(att.blended_edge()) : nullptr;
  if (!member || member->seq->periodic() || !balls_may_outgrow_the_faces_beside_some_edges()) return false;
  auto const* const foot = static_cast<EDGE const*>(support);
  return touches_sequence(foot, *member->seq) &&
         (member->seq->first != member->seq->last || lies_between_two_feet(att, foot));
}

// The same for a fillet that goes on round an older round and comes to the end of the floor, at which its chain ends.
bool ends_at_a_rim(ATTRIB_FFBLEND const& att, ENTITY const* support) {
  EDGE const* const rim = entity_cast<EDGE>(support);
  blend_edge const* const member = rim ? current_blend_edge(att.blended_edge()) : nullptr;
  blend_seq const* const chain = member ? member->seq : nullptr;
  if (!chain || !chain->last || chain->first == chain->last || att.convex() ||
      blend_edge_convexity(rim) != convex_edge_class || !balls_may_outgrow_the_faces_beside_some_edges()) {
    return false;
  }
  return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
    VERTEX const* const last = (end == at_end ? chain->last : chain->first)->vertex(end);
    return !chain->node(end) && (last == rim->start() || last == rim->end());
  });
}

// Where a convex blend has rolled on from its face up an older fillet, the edge between the two.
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

// Whether both are edges of the face at one end of the blended one, though the faces beside that have far edges. A ball
// that rests there lies past that end, and would cut off the body below it.
bool lies_past_an_end(ENTITY const* first, ENTITY const* second, EDGE const* blended) {
  if (!blended || blended->closed()) return false;
  bool const have_far_edges = std::ranges::all_of(faces_of(blended), [&](FACE const* face) {
    return std::ranges::any_of(edges_of(face), [&](EDGE const* edge) { return !comes_from_an_end(edge, blended); });
  });
  return have_far_edges && std::ranges::any_of(vertices_of(blended), [&](VERTEX const* vertex) {
           return std::ranges::all_of(std::array{first, second}, [&](ENTITY const* entity) {
             EDGE const* const edge = entity_cast<EDGE>(entity);
             return edge && (edge->start() == vertex || edge->end() == vertex);
           });
         });
}

// Beyond a rib that stands on the face, the far edge of the face will do as well, but not one at which the blend ends.
bool serves_better(ATTRIB_FFBLEND const& att, blend_side side, ENTITY const* found, bool beyond_rib) {
  if (found == att.side_face(side)) return true;
  EDGE const* const edge = entity_cast<EDGE>(found);
  return edge && beyond_rib && blend_edge_convexity(edge) == convex_edge_class &&
         !(balls_rest_on_no_edge_at_their_end() && comes_from_an_end(edge, att.blended_edge()));
}

// Has the ball start beyond what it rests on, if it has its face there.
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

// The oldest supports that were made for the blend.
support_entity const* first_supports(ATTRIB_FFBLEND const* att) {
  support_entity_stack const* node = att->support_stack();
  while (node && node->next()) node = node->next();
  return node ? node->supports() : nullptr;
}

// The section is square to the defining curve, so a blend that rests on an edge reaches beyond the ends of the curve.
// The line or circle of an edge and a straight law can both go on there.
QELinterval range_with_overhang(curve const& along, QELinterval const& range, var_radius const& radius) {
  bool const extends = radius.type() == VAR_RAD_TWO_ENDS && (is_straight(&along) || is_ellipse(&along));
  double const speed = along.eval_deriv_len(range.mid_pt());
  if (!extends || !(speed > 0.0)) return range;
  double const first = radius.radius(range.start_pt()), last = radius.radius(range.end_pt());
  double const fall = std::fabs(last - first) / range.length();
  double overhang = 2.0 * std::max(first, last) / speed;
  // It must not run out of radius.
  if (fall > 0.0) overhang = std::min(overhang, 0.5 * std::min(first, last) / fall);
  double const spare = along.natural_period() - range.length();
  if (along.natural_period() > 0.0) overhang = std::min(overhang, 0.4 * std::max(spare, 0.0));
  return {range.start_pt() - overhang, range.end_pt() + overhang};
}

ATT_BL_ENT_ENT* make_variable(ATTRIB_VAR_BLEND* att, BODY* body, QELposition const& centre) {
  if (!att->calibrate_radius(nullptr, nullptr)) return nullptr;
  std::unique_ptr<var_radius> radius = att->make_radius_object();
  if (!radius) return nullptr;
  if (radius->type() == VAR_RAD_FIXED_WIDTH) bl_sys_error(BL_BLEND_TOO_BIG, att->blended_edge());
  QELinterval const range = att->rad_param_range();
  radius->set_param_range(range.start_pt(), range.end_pt());

  std::unique_ptr<curve> const along = att->def_curve()->trans_curve(NULL_REF, att->reversed());
  QELinterval const made = range_with_overhang(*along, range, *radius);
  if (radius->type() == VAR_RAD_TWO_ENDS) {
    radius = std::make_unique<var_rad_two_ends>(radius->radius(made.start_pt()), radius->radius(made.end_pt()));
    radius->set_param_range(made.start_pt(), made.end_pt());
  }
  along->limit(made);
  return new ATT_BL_VR(body, map_cvxty(att->cvxty()), centre, *along, std::move(radius));
}

ATT_BL_ENT_ENT* make_entity_blend(ATTRIB_FFBLEND* att, BODY* body, QELposition const& centre) {
  if (auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(att)) return make_variable(variable, body, centre);
  auto const* round = entity_cast<ATTRIB_CONST_ROUND>(att);
  return round ? new ATT_BL_CR(body, map_cvxty(att->cvxty()), centre, round->radius()) : nullptr;
}

// What a ball rests on there may be a support of what lies beyond that end.
bool is_close_to_an_end(ATTRIB_FFBLEND& att, double t) {
  constexpr double close = 0.04;
  if (!is_ATTRIB_CONST_ROUND(&att) || !sections_close_to_an_end_come_last() || att.blended_edge()->closed())
    return false;
  QELinterval const range = att.v_param_range();
  double const share = (t - range.start_pt()) / range.length();
  return share <= close || share >= 1.0 - close;
}

// Places on an open edge, each across from the far corner of a face beside it.
std::vector<double> params_at_far_corners(ATTRIB_FFBLEND& att) {
  constexpr double aside = 1e-3;  // Of the way to the middle: the corner itself lies on two edges.
  EDGE const* const edge = att.blended_edge();
  std::vector<double> params;
  if (!edge || edge->closed()) return params;
  for (blend_side const side : {left_side, right_side}) {
    if (!att.side_face(side)) continue;
    edge_foot farthest{};
    for (VERTEX const* vertex : vertices_of(att.side_face(side))) {
      edge_foot const foot = closest_point_on_edge(edge, vertex->position());
      if (foot.distance > farthest.distance + QELresabs && !is_close_to_an_end(att, foot.param)) farthest = foot;
    }
    if (farthest.distance > 0.0)
      params.push_back(farthest.param + aside * (edge->param_range().mid_pt() - farthest.param));
  }
  return params;
}

// A ball wider than the shaft whose rim it is to follow touches that nowhere. Beside an arm it may rest on what is
// there, but only there.
bool leaves_a_shaft(ATTRIB_FFBLEND& att) {
  constexpr int samples = 8;
  EDGE const* const rim = att.blended_edge();
  if (!is_ATTRIB_CONST_ROUND(&att) || !rim || !is_ELLIPSE(rim->geometry())) return false;
  QELinterval const range = rim->param_range();
  if (range.length() <= std::numbers::pi + QELresnor) return false;
  double const radius = static_cast<ATTRIB_CONST_ROUND&>(att).radius();
  bool const outgrows = std::ranges::any_of(coedges_of(rim), [&](COEDGE* coedge) {
    if (!is_CONE(coedge->face()->geometry())) return false;
    std::unique_ptr<surface> const wall = outward_surface(coedge->face());
    QELunit_vector const along = edge_param_dir(rim, range.mid_pt());
    double const bend = wall->point_cross(rim->mid_pos(), normalise(cross(along, wall->point_normal(rim->mid_pos()))));
    return radius * (att.convex() ? bend : -bend) > 1.0 + QELresnor;
  });
  if (!outgrows) return false;
  for (int i = 0; i < samples; ++i) {
    left_and_right<ENTITY*> on;
    QELposition centre;
    att.find_ee_ents(range.interpolate((i + 0.5) / samples), on.left, on.right, centre);
    if (on.left == on.right) return true;
  }
  return false;
}

// The corner opposite the edge, if the face beside it is a triangle, and the ball could rest on both edges that meet
// there or on neither.
std::optional<QELposition> far_corner_of(EDGE const* edge, FACE* face) {
  COEDGE const* const own = edge && !edge->closed() ? edge->coedge(face) : nullptr;
  if (!own) return std::nullopt;
  COEDGE const *const after = own->next(), *const before = own->previous();
  if (after->next() != before || parallel(coedge_end_dir(after), coedge_start_dir(before), QELresfit))
    return std::nullopt;
  if (blend_edge_convexity(after->edge()) != blend_edge_convexity(before->edge())) return std::nullopt;
  return coedge_end_pos(after);
}

// Whether the ball is past the far corner of a triangle. Two edges lead away from there, and whichever it followed, it
// would leave the other one out. Where it is past two triangles it cuts off the corner between them.
bool is_past_a_far_corner(ATTRIB_FFBLEND* att) {
  EDGE const* const edge = att->blended_edge();
  left_and_right<std::optional<QELposition>> const corner{far_corner_of(edge, att->left_face()),
                                                          far_corner_of(edge, att->right_face())};
  for (blend_side const side : {left_side, right_side}) {
    if (!corner[side]) continue;
    QELinterval const range = edge->param_range();
    double const t = closest_point_on_edge(edge, *corner[side]).param;
    double const play = QELresfit * range.length();
    if (t < range.start_pt() + play || t > range.end_pt() - play) continue;
    QELposition centre;
    left_and_right<point_face_containment> on{point_inside_face, point_inside_face};
    if (!find_ff_spine(att, t, centre, on.left, on.right) || on[side] != point_outside_face) continue;
    if (!corner[opposite(side)] || on[opposite(side)] != point_outside_face) return true;
  }
  return false;
}

// Where a face leans sideways, the section in the middle leaves it through an edge that comes from an end of the
// blended one. That is where the blend ends. What carries the ball is the far edge of the face, as far as that lies
// across.
void pass_edges_at_the_ends(ATTRIB_FFBLEND& att, ENTITY*& first, ENTITY*& second, QELposition& centre) {
  EDGE const* const blended = att.blended_edge();
  if (!blended || !is_linear_edge(blended) || !is_ATTRIB_CONST_ROUND(&att)) return;
  for (blend_side const side : {left_side, right_side}) {
    ENTITY* const found = side == left_side ? first : second;
    FACE const* const face = att.side_face(side);
    if (!comes_from_an_end(found, blended) || !face || !static_cast<EDGE*>(found)->coedge(face)) continue;
    QELinterval widest;
    for (COEDGE const* coedge : coedges_of(face)) {
      if (comes_from_an_end(coedge->edge(), blended) || !is_linear_edge(coedge->edge()) ||
          !biparallel(coedge_start_dir(coedge), edge_start_dir(blended), QELresnor))
        continue;
      double const from = closest_point_on_edge(blended, coedge_start_pos(coedge)).param;
      double const to = closest_point_on_edge(blended, coedge_end_pos(coedge)).param;
      QELinterval const across(interval_finite, std::min(from, to), std::max(from, to));
      if (widest.empty() || across.length() > widest.length()) widest = across;
    }
    if (widest.empty() || widest.length() < QELresfit * blended->param_range().length()) continue;
    left_and_right<ENTITY*> on;
    QELposition there;
    att.find_ee_ents(widest.mid_pt(), on.left, on.right, there);
    if (on.left == on.right || comes_from_an_end(on[side], blended) || !is_FACE(on[opposite(side)])) continue;
    first = on.left;
    second = on.right;
    centre = there;
    return;
  }
}

// Whether the ball of a fillet rests on two edges, and farther from its own than it would beside both faces. On the far
// edges of faces that are too narrow for it, it lies closer. In the corner of a pocket, it may come to rest on the top
// edges.
bool lies_on_top_of_a_pocket(ATTRIB_FFBLEND const& att, ENTITY const* first, ENTITY const* second,
                             QELposition const& centre) {
  EDGE const* const edge = att.blended_edge();
  auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(&att);
  auto const is_flat = [](FACE const* face) { return is_PLANE(face->geometry()); };
  if (!fillets_keep_below_the_tops_of_pockets() || !edge || !round || att.convex() || !is_EDGE(first) ||
      !is_EDGE(second) || !is_linear_edge(edge) || !std::ranges::all_of(faces_of(edge), is_flat)) {
    return false;
  }
  double const likeness = dot(coedge_mid_norm(edge->coedge()), coedge_mid_norm(edge->coedge()->partner()));
  double const farthest = round->radius() * std::sqrt(2.0 / (1.0 + likeness));
  return cross(centre - edge_mid_pos(edge), edge_mid_dir(edge)).len() > farthest + QELresfit;
}

}  // namespace

ATT_BL_ENT_ENT* ATTRIB_FFBLEND::make_ent_ent_blend(opt_ref<double const> param) {
  BODY* const body = body_of(owner());
  if (!ent_ent_blend_implemented() || has_stop(*this) || !body) return nullptr;
  ENTITY* first = nullptr;
  ENTITY* second = nullptr;
  QELposition centre;
  if (param) {
    find_ee_ents(*param, first, second, centre);
    if (is_foot(*this, first) || is_foot(*this, second) || edge_of_fillet_under_ball(*this, first, left_side) ||
        edge_of_fillet_under_ball(*this, second, right_side)) {
      pass_obstacles(*this, first, second, centre);
    } else if (is_close_to_an_end(*this, *param)) {
      // It may touch the last bit of a face there that has a foot all along.
      left_and_right<ENTITY*> on;
      QELposition there;
      find_ee_ents(on.left, on.right, there);
      if (is_foot(*this, on.left) || is_foot(*this, on.right)) first = on.left, second = on.right, centre = there;
    }
  } else {
    find_ee_ents(first, second, centre);
  }
  pass_edges_at_the_ends(*this, first, second, centre);
  if (first == second) return nullptr;
  if (!param && (ends_at_a_foot(*this, first) || ends_at_a_foot(*this, second))) return nullptr;
  if (!param && (ends_at_a_rim(*this, first) || ends_at_a_rim(*this, second))) return nullptr;
  if (!param && leaves_a_shaft(*this)) return nullptr;
  if (tips_of_faces_carry_no_ball() && is_past_a_far_corner(this)) return nullptr;
  if (lies_on_top_of_a_pocket(*this, first, second, centre)) return nullptr;
  if (balls_rest_on_no_edge_at_their_end() && lies_past_an_end(first, second, blended_edge())) return nullptr;
  ATT_BL_ENT_ENT* const blend = make_entity_blend(this, body, centre);
  if (!blend) return nullptr;

  blend->trans_blend({.with_base = true});
  if (!first) first = left_face();
  if (!second) second = right_face();
  if (!first || !second || !blend->set_entities(first, second)) {
    blend->lose();
    return nullptr;
  }
  if (current_blend_graph() && blended_edge()) {
    blend->set_parent_seq(bl_parent_seq_info(current_blend_graph()->find_edge(blended_edge())));
  }
  return blend;
}

void ATTRIB_FFBLEND::find_ee_ents(double param, ENTITY*& first, ENTITY*& second, QELposition& centre) {
  first = second = nullptr;
  if (is_ATTRIB_CONST_CHAMFER(this) || !blended_edge()) return;
  ball_search search(this, param);
  search.search();
  auto const [on_left, on_right] = search.entities();
  bool const found = on_left && on_right && !is_ATTRIB_VAR_BLEND(this);
  if (!found && on_left == left_face() && on_right == right_face()) return;
  first = on_left;
  second = on_right;
  centre = search.centre();
}

void ATTRIB_FFBLEND::find_ee_ents(ENTITY*& first, ENTITY*& second, QELposition& centre) {
  QELinterval const range = v_param_range();
  support_entity const* supports = new_ee_ents.on() ? first_supports(this) : nullptr;
  std::vector<double> params;
  if (supports && supports->neighbour()) params = touched_params(*supports, map_to_springs(this, *supports), range);
  // Nothing is found where the ball touches its faces at the very ends of the edge only.
  params.push_back(range.mid_pt());
  // Nor where something stands in the middle, beyond which the ball would touch its face if that were not in the way.
  if (narrow_supports_show_in_the_proto_face()) {
    for (double const share : {0.05, 0.95}) params.push_back(range.interpolate(share));
  }
  // A ball that rests on a curved edge lies aside from its section there, and may be past the end of the other face.
  if (faces_carry_balls_up_to_their_far_edge() && is_ATTRIB_CONST_ROUND(this)) {
    for (double const share : {0.25, 0.75}) params.push_back(range.interpolate(share));
  }
  std::ranges::stable_partition(params, [&](double t) { return !is_close_to_an_end(*this, t); });
  first = second = nullptr;
  for (std::size_t i = 0; i < params.size() && first == second; ++i) find_ee_ents(params[i], first, second, centre);
  // A ball that rests on two edges there may still touch a face where that reaches farther.
  auto const are_edges = [](ENTITY const* one, ENTITY const* other) {
    return one != other && is_EDGE(one) && is_EDGE(other);
  };
  if (are_edges(first, second) && is_ATTRIB_CONST_ROUND(this) && sections_close_to_an_end_come_last() &&
      !far_corner_rests::forbidden()) {
    for (double const t : params_at_far_corners(*this)) {
      left_and_right<ENTITY*> on;
      QELposition there;
      find_ee_ents(t, on.left, on.right, there);
      if (on.left == on.right || are_edges(on.left, on.right)) continue;
      far_corner_rests::note_one();
      first = on.left;
      second = on.right;
      centre = there;
      break;
    }
  }
  pass_obstacles(*this, first, second, centre);
}

}  // namespace qel
