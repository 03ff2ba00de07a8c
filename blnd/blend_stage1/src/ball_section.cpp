/*
 * Cuts a blended edge with a plane and judges how a ball placed in that section sits against the
 * faces and edges on its two sides. The constructor fixes the plane, the ball size and the start
 * points, but sets no exits. Tests that look at where the section leaves a face read them from the
 * shared side records, so those must be filled in first. The supports of a placed ball are turned
 * into touching points by one method, on which the tests for closing faces and for nearness build.
 * None of the tests changes the section.
 */
#include "blnd/blend_stage1/src/ball_section.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_proto/narrow_supports.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

// The larger of the two sides' blend sizes serves as the ball size for both.
ball_section::ball_section(ATTRIB_FFBLEND* the_blend, double param)
    : att(the_blend),
      t(param),
      size(std::max(att->blend_size(true), att->blend_size(false))),
      own_faces{att->left_face(), att->right_face()} {
  // The parameter t belongs to the defining curve when this is set and has a surface, and to the
  // blended edge otherwise. The two must not be mixed, as their ranges may differ.
  auto* const variable =
      converted_blends_are_measured_on_their_defining_curve() ? entity_cast<ATTRIB_VAR_BLEND>(att) : nullptr;
  EDGE const* const edge = att->blended_edge();
  if (variable && variable->blend_splsur()) {
    curve const& defining = variable->blend_splsur()->def_curve();
    cut = plane(defining.eval_position(t), defining.eval_direction(t));
    for (blend_side const side : {left_side, right_side}) {
      if (!att->side_face(side)) continue;
      // The defining curve need not lie on the faces, so its point is dropped on to each of them.
      // A point of the edge lies on both faces already and needs no such step. A side without a
      // face keeps its default start.
      sides[side].start = att->side_face(side)->geometry()->equation().find_foot(cut.root_point).point;
    }
  } else {
    cut = plane(edge_param_pos(edge, t), edge_param_dir(edge, t));
    sides.left.start = sides.right.start = cut.root_point;
  }
}

bool ball_section::is_straight_across(FACE const* face) const {
  if (is_PLANE(face->geometry())) return true;
  if (!is_CONE(face->geometry())) return false;
  ellipse const& base = as<cone>(face->geometry()->equation()).base;
  // The plane must contain the axis: at right angles to its normal, and with the base centre in
  // it. A plane merely parallel to the axis cuts a cone in a curve.
  return std::abs(dot(base.normal, cut.normal)) < QELresnor && std::abs(cut.signed_distance(base.centre)) < QELresabs;
}

bool ball_section::is_arc_across(FACE const* face) const {
  surface const& wall = face->geometry()->equation();
  // The axis may run either way along the normal of the plane. Cones that taper are left out.
  return is_cylinder(&wall) && biparallel(as<cone>(wall).base.normal, cut.normal, QELresnor);
}

// Needs an exit if the face is a cone cut along its axis.
QELposition ball_section::foot_on(blend_side side, QELposition const& centre) const {
  FACE const* const face = att->side_face(side);
  if (is_PLANE(face->geometry()) || !is_straight_across(face))
    return face->geometry()->equation().find_foot(centre).point;
  QELposition const exit = sides[side].exit->int_point;
  // This direction lies both in the tangent plane and in the section, so it is the ruling of the
  // cone through the exit. Projecting on to it keeps the foot on the near side.
  QELunit_vector const along = normalise(cross(face->geometry()->equation().point_normal(exit), cut.normal));
  return exit + dot(centre - exit, along) * along;
}

left_and_right<QELposition> ball_section::contacts(placed_ball const& ball) const {
  auto const contact_on = [&](blend_side side) {
    // The exit comes first because it lies in the section plane, whereas the closest point of the
    // same edge to the centre may not.
    if (sides[side].exit && ball.on[side] == sides[side].edge()) return sides[side].exit->int_point;
    if (FACE const* face = entity_cast<FACE>(ball.on[side]))
      return face->geometry()->equation().find_foot(ball.centre).point;
    // A ball that straddles a cylinder may rest on an edge of it that the section does not meet.
    return closest_point_on_edge(entity_cast<EDGE>(ball.on[side]), ball.centre).position;
  };
  return {contact_on(left_side), contact_on(right_side)};
}

bool ball_section::rests_on_last_edges() const {
  EDGE const* const own = att->blended_edge();
  edge_convexity_class const goes_on = att->convex() ? concave_edge_class : convex_edge_class;
  // A closed edge settles it at once. Otherwise neither exit edge may have the opposite convexity
  // to the blend, which would mean that the body carries on beyond it.
  return own->start() == own->end() || std::ranges::none_of(std::array{left_side, right_side}, [&](blend_side side) {
           return blend_edge_convexity(sides[side].edge()) == goes_on;
         });
}

bool ball_section::faces_close_in(placed_ball const& ball) const {
  if (is_FACE(ball.on.left) && is_FACE(ball.on.right)) return false;
  constexpr double parallel = 0.01, nearly_parallel = 0.1;
  auto const turn_between = [&](left_and_right<FACE*> const& faces, left_and_right<QELposition> const& points) {
    // With unit normals lying in the section this is the sine of the angle from the left normal to
    // the right one. It changes sign as the faces pass through parallel.
    return triple_product(cut.normal, sg_get_face_normal(faces.left, points.left),
                          sg_get_face_normal(faces.right, points.right));
  };
  left_and_right<FACE*> carrying;
  for (blend_side const side : {left_side, right_side}) {
    FACE* const face = entity_cast<FACE>(ball.on[side]);
    // A side that rests on an edge is judged by the face that the section leaves there.
    carrying[side] = face ? face : att->side_face(side);
  }
  auto const is_flat = [](FACE const* face) { return is_PLANE(face->geometry()); };
  bool const are_own = carrying.left == own_faces.left && carrying.right == own_faces.right;
  // Two planes keep the same angle everywhere, so the blended faces cannot close in if both are
  // flat.
  if (are_own && is_flat(carrying.left) && is_flat(carrying.right)) return false;
  double const at_edge = turn_between(own_faces, {cut.root_point, cut.root_point});
  left_and_right<QELposition> const touch = contacts(ball);
  double const at_ball = turn_between(carrying, touch);
  // Normals at 90 degrees by the edge and 210 degrees at the ball give 1 and -0.5; the product of
  // -0.5 is past parallel. A value of -0.005 at the ball is too close to call and goes on to the
  // next test.
  if (at_edge * at_ball < -parallel) return true;
  bool const face_each_other =
      std::abs(at_ball) < nearly_parallel &&
      dot(sg_get_face_normal(carrying.left, touch.left), sg_get_face_normal(carrying.right, touch.right)) < 0.0;
  // The sine is small for normals that point the same way too, hence the dot product. Within about
  // 6 degrees of opposite counts as facing.
  if (!face_each_other) return false;
  bool const on_edges = is_EDGE(ball.on.left) && is_EDGE(ball.on.right);
  if (on_edges) return rests_on_last_edges();
  auto const bounds_own_face = [&](ENTITY const* support) {
    auto const is_own = [&](COEDGE const* coedge) {
      return coedge->face() == own_faces.left || coedge->face() == own_faces.right;
    };
    return is_EDGE(support) && std::ranges::any_of(coedges_of(support), is_own);
  };
  return is_flat(carrying.left) && is_flat(carrying.right) && !bounds_own_face(ball.on.left) &&
         !bounds_own_face(ball.on.right);
}

bool ball_section::section_is_near(placed_ball const& ball) const {
  left_and_right<QELposition> const touch = contacts(ball);
  // A box along the axes would let the body's attitude decide.
  QELvector const across = touch.right - touch.left;
  // Where both contacts coincide the divisor would be zero. The bound makes the share 0 then, and
  // the left contact is taken.
  double const share = dot(cut.root_point - touch.left, across) / std::max(across.len_sq(), QELresmch);
  QELposition const nearest = interpolate(std::clamp(share, 0.0, 1.0), touch.left, touch.right);
  // The allowance grows with the distance between the contacts: if they are 4 apart and the factor
  // is 1 or less, the section point may be up to 4 from the line between them.
  return same_point(nearest, cut.root_point, std::max(1.0, bl_cap_box_factor.value()) * across.len());
}

bool ball_section::reaches_through_a_face(placed_ball const& ball) const {
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    if (!sides[side].exit || ball.on[side] != sides[side].edge()) return false;
    QELposition const foot = foot_on(side, ball.centre);
    QELvector const width = sides[side].exit->int_point - cut.root_point;
    // Divided by the length of the width, the second test asks whether the foot comes before the
    // exit. With the exit 5 from the root and the foot 3 along, 15 is less than 25, so the ball
    // would touch the face first.
    return distance(foot, ball.centre) < size - QELresfit &&
           dot(foot - cut.root_point, width) < width.len_sq() - QELresfit * width.len();
  });
}

bool ball_section::rests_on_smooth_exit(placed_ball const& ball) const {
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    EDGE* const edge = sides[side].edge();
    // Without the check for null, a missing exit would match a side on which the ball has no
    // support.
    return edge && ball.on[side] == edge && bl_edge_mid_smooth(edge);
  });
}

bool ball_section::is_beyond_gap(blend_side side, QELposition const& centre) const {
  COEDGE const* const own = side_coedge(att->blended_edge(), side);
  FACE const* const face = att->side_face(side);
  // The coedge bounds the blended edge's own face, so it tells nothing once the side has moved on
  // to another.
  return own->face() == face && face_ends_before(own, face->geometry()->equation().find_foot(centre).point);
}

double ball_section::radius_at_exit(blend_side side) const {
  QELposition const exit = sides[side].exit->int_point;
  QELunit_vector const outward = sg_get_face_normal(att->side_face(side), exit);
  QELvector const towards_ball = att->convex() ? -outward : 1.0 * outward;
  surface const& facing = att->side_face(opposite(side))->geometry()->equation();
  double smallest = 0.0, widest = size;
  // Halves the range until it is narrower than the tolerance. For planes at right angles with the
  // exit 3 from the facing one, the centre stays 3 away from it: from a size of 10, radius 5 is
  // too big and 2.5 too small, and the range closes on 3. If even the full size does not reach the
  // facing face, that size is returned.
  while (widest - smallest > QELresabs) {
    double const radius = (smallest + widest) / 2.0;
    QELposition const centre = exit + radius * towards_ball;
    (distance(centre, facing.find_foot(centre).point) > radius ? smallest : widest) = radius;
  }
  return widest;
}

bool ball_section::is_beyond_a_neck(left_and_right<FACE*> const& faces, QELposition const& centre,
                                    bool has_rolled) const {
  double const outwards = att->convex() ? 1.0 : -1.0;
  left_and_right<surface_foot> touch;
  left_and_right<double> radius{0.0, 0.0};  // Below 0 where the face bends round the ball, and 0 where it is flat.
  left_and_right<QELposition> axis;
  for (blend_side const side : {left_side, right_side}) {
    std::unique_ptr<surface> const wall = outward_surface(faces[side]);
    touch[side] = wall->find_foot(centre);
    double const bend = outwards * wall->point_cross(touch[side].point, cut.normal);
    if (std::abs(bend) > QELresmch) radius[side] = -1.0 / bend;
    // The centre of curvature in the section. On a flat side the radius is 0, so this is the
    // touching point itself.
    axis[side] = touch[side].point + outwards * radius[side] * touch[side].normal;
  }
  if (dot(touch.left.normal, touch.right.normal) >= 0.0) return false;
  // The side that bends away more strongly in radius is measured from; if its radius is not above
  // 0, neither side bends away and there is no neck.
  blend_side const bent = radius.left > radius.right ? left_side : right_side;
  double const facing = radius[opposite(bent)];
  if (!(radius[bent] > 0.0)) return false;
  QELposition const from = axis[bent], to = axis[opposite(bent)];
  QELunit_vector const normal = touch[opposite(bent)].normal;
  QELvector const across = facing > 0.0 ? to - from : facing < 0.0 ? from - to : outwards * normal;
  // Radii 2 and 3 with centres 7 apart leave a gap of 2. A radius of 2 inside one of 10, centres 5
  // apart, leaves 3. A flat side 5 from the centre of a radius of 2 also leaves 3. Without a gap
  // the faces would meet.
  double const gap = facing > 0.0   ? across.len() - radius[bent] - facing
                     : facing < 0.0 ? -facing - radius[bent] - across.len()
                                    : outwards * dot(to - from, normal) - radius[bent];
  if (!(gap > 0.0)) return false;
  if (!has_rolled) return true;
  QELposition const nearest = from + radius[bent] * normalise(across);
  // The narrowest place must belong to the bent face itself and not just to its surface; its
  // boundary counts.
  return point_in_face(nearest, faces[bent]) != point_outside_face;
}

bool is_wedged(FACE const* face, FACE const* facing, QELposition const& centre, double margin) {
  if (!face || !facing) return false;
  auto const normal_at_ball = [&](FACE const* each) {
    return sg_get_face_normal(each, each->geometry()->equation().find_foot(centre).point);
  };
  // Opposite unit normals add up to nothing. Half a degree off gives about 0.009, within a margin
  // of 0.01, while one degree gives about 0.017.
  return (normal_at_ball(face) + normal_at_ball(facing)).len() < margin;
}

bool reaches_through(FACE const* face, QELposition const& centre, double size) {
  QELposition const foot = face->geometry()->equation().find_foot(centre).point;
  // A foot on the boundary does not count, nor does a ball that just touches.
  return distance(foot, centre) < size - QELresfit && point_in_face(foot, face) == point_inside_face;
}

}  // namespace qel
