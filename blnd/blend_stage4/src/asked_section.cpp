/*
 * Finds where a ball or chamfer must lie in a plane cut across an edge, and answers questions of
 * reach and tolerance from that. section_of comes first: it fixes the root, the directions into
 * the faces and the side of each normal, and the other functions rely on a section filled that
 * way. place_of then solves for the contacts step by step, dropping feet on the supports through
 * foot_on_support. The tests of width and cover measure against the place so found. A step without
 * an answer gives an empty optional, which has to be checked before use.
 */
#include "blnd/blend_stage4/src/asked_section.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/geometry_holders.hpp"

namespace qel {

namespace {

constexpr int most_steps = 20;

// A cylinder counts as a cone here but has no apex, so it is ruled out before the apex is asked
// for.
bool is_tip(surface const& support, QELposition const& point) {
  return is_cone(&support) && !as<cone>(support).cylinder() && same_point(as<cone>(support).get_apex(), point);
}

// The point in the plane of the section whose distances from the supports are the sizes.
std::optional<blend_place> rest_on_both(asked_blend const& asked, asked_section const& at) {
  constexpr double clear_of_axis = 10.0;  // in resolutions
  blend_place place;
  place.centre = at.root;
  left_and_right<QELunit_vector> normal;
  // Each step takes the supports as planes through their feet and solves for the move that makes
  // both heights right. Between perpendicular planes with sizes 2 and 3, the first step goes from
  // the root straight to the centre and the second finds nothing missing.
  for (int step = 0; step < most_steps; ++step) {
    left_and_right<double> missing;
    for (blend_side const side : {left_side, right_side}) {
      // A normal that turns against the one of the step before shows that the centre has passed an
      // axis, so the foot is sought again from just on the old side. The first step has nothing to
      // compare with.
      surface_foot foot = foot_on_support(asked, at, side, place.centre);
      // From the axis of a support, the far side of that is as near.
      if (step > 0 && dot(foot.normal, normal[side]) < 0.0)
        foot = foot_on_support(asked, at, side, place.centre - clear_of_axis * QELresabs * normal[side]);
      // On a tip the ball may lie any way between the normals round that.
      if (is_tip(asked.supports[side]->equation(), foot.point) && !same_point(place.centre, foot.point))
        foot.normal = normalise(place.centre - foot.point);
      place.contacts[side] = foot.point;
      normal[side] = foot.normal;
      // The height is signed, so a centre behind the support misses more than the whole size. On a
      // tip it is the plain distance.
      missing[side] = asked.sizes[side] - dot(place.centre - foot.point, foot.normal);
    }
    // Only the centre and the contacts are set by now; the callers add the middle and the normal.
    if (std::abs(missing.left) + std::abs(missing.right) < QELresabs) return place;

    QELvector const &u = at.across.left, &v = at.across.right;
    double const left_by_u = dot(u, normal.left), left_by_v = dot(v, normal.left);
    double const right_by_u = dot(u, normal.right), right_by_v = dot(v, normal.right);
    double const determinant = left_by_u * right_by_v - left_by_v * right_by_u;
    // With normals parallel in this plane no single move meets both sizes. The negated test stops
    // a NaN as well.
    if (!(std::abs(determinant) > QELresnor)) return std::nullopt;
    place.centre += ((missing.left * right_by_v - missing.right * left_by_v) * u +
                     (missing.right * left_by_u - missing.left * right_by_u) * v) /
                    determinant;
  }
  return std::nullopt;
}

// The point of a support in the plane of the section that is so far from the edge, in a straight line.
std::optional<QELposition> point_at_range(asked_blend const& asked, asked_section const& at, blend_side side) {
  double const range = asked.sizes[side];
  QELvector out = at.across[side];
  // The distance from the root stays fixed and only the direction turns about the edge, until the
  // point lies on the support. On a plane the first direction already does.
  for (int step = 0; step < most_steps; ++step) {
    QELposition const point = at.root + range * out;
    surface_foot const foot = foot_on_support(asked, at, side, point);
    double const height = dot(point - foot.point, foot.normal);
    if (std::abs(height) < QELresabs) return point;
    QELvector const turn = cross(at.along, out);
    // The change of height per radian of turn. Near zero, turning no longer brings the point
    // closer to the support.
    double const rate = range * dot(turn, foot.normal);
    if (!(std::abs(rate) > QELresnor * range)) return std::nullopt;
    // The correction is straight and would lengthen the direction, so it is normalised to keep the
    // range exact.
    out = normalise(out - (height / rate) * turn);
  }
  return std::nullopt;
}

void set_chamfer(blend_place& place, asked_section const& at) {
  place.middle = interpolate(0.5, place.contacts.left, place.contacts.right);
  // Its sign depends on which side is left, so covers compares absolute heights along it.
  place.normal = normalise(cross(place.contacts.right - place.contacts.left, at.along));
}

// How far a round is from its edge, which is next to nothing where the faces are nearly tangent. Infinite for others.
double depth_between_planes(asked_blend const& asked) {
  constexpr double infinite = std::numeric_limits<double>::infinity();
  bool const is_plain = asked.kind == asked_blend::shape::round && !asked.varies() && is_STRAIGHT(asked.path) &&
                        is_PLANE(asked.supports.left) && is_PLANE(asked.supports.right);
  std::optional<asked_section> const at = is_plain ? section_of(asked, asked.edge_range.mid_pt()) : std::nullopt;
  if (!at) return infinite;
  double const half_angle = 0.5 * angle_between(at->across.left, at->across.right);
  // The centre is radius / sin(half angle) from the edge and the ball comes nearer by its radius:
  // at a right angle a radius of 10 leaves 4.14.
  return asked.sizes.left * (1.0 / std::sin(half_angle) - 1.0);
}

}  // namespace

std::optional<asked_section> section_of(asked_blend const& asked, double t) {
  curve const& path = asked.path->equation();
  asked_section at{path.eval_position(t), {}, path.eval_direction(t), {}, {}};
  left_and_right<QELunit_vector> normal;
  for (blend_side const side : {left_side, right_side}) {
    // Asked of the surface itself, since foot_on_support needs the feet and facing that are still
    // being found here.
    surface_foot const foot = asked.supports[side]->equation().find_foot(at.root, NULL_REF, {.params = false});
    at.feet[side] = foot.uv;
    normal[side] = foot.normal;
    QELunit_vector const across = normalise(cross(normal[side], at.along));
    at.across[side] = asked.turned[side] ? -across : across;
  }
  // A second pass, because each normal is measured against the direction into the other face. If
  // that lies in the tangent plane, neither side is that of the blend.
  for (blend_side const side : {left_side, right_side}) {
    double const rise = dot(normal[side], at.across[opposite(side)]);
    if (!(std::abs(rise) > QELresnor)) return std::nullopt;
    at.facing[side] = rise > 0.0 ? 1.0 : -1.0;
  }
  return at;
}

plane_supports::plane_supports(asked_blend const& asked) {
  if (!is_PLANE(asked.supports.left) && !is_PLANE(asked.supports.right)) return;
  // A plane has the same normal throughout, so one section serves the whole edge.
  std::optional<asked_section> const at = section_of(asked, asked.edge_range.mid_pt());
  if (!at) return;
  root_ = at->root;
  for (blend_side const side : {left_side, right_side}) {
    if (is_PLANE(asked.supports[side])) normal_[side] = foot_on_support(asked, *at, side, root_).normal;
  }
}

bool plane_supports::hide(QELposition const& point, double margin) const {
  // A null normal gives a height of 0, so a support that is not a plane hides nothing while the
  // margin is not negative.
  return dot(point - root_, normal_.left) < -margin || dot(point - root_, normal_.right) < -margin;
}

bool is_convex(asked_blend const& asked) {
  std::optional<asked_section> const at = section_of(asked, asked.edge_range.mid_pt());
  // Normals that point out of the body face away from the blend on a convex edge; a reversed left
  // support turns the answer round.
  return at && (at->facing.left < 0.0) != asked.left_reversed;
}

std::optional<blend_place> place_of(asked_blend const& asked, asked_section const& at) {
  switch (asked.kind) {
    case asked_blend::shape::round: {
      std::optional<blend_place> place = rest_on_both(asked, at);
      if (!place) return std::nullopt;
      // Both contacts are a radius from the centre, so their sum halves the angle and the middle
      // falls halfway along the arc.
      place->normal = normalise((place->contacts.left - place->centre) + (place->contacts.right - place->centre));
      place->middle = place->centre + asked.sizes.left * place->normal;
      return place;
    }
    case asked_blend::shape::chamfer_by_offsets: return chamfer_place_by_offsets(asked, at);
    case asked_blend::shape::chamfer_from_edge: {
      auto const left = point_at_range(asked, at, left_side), right = point_at_range(asked, at, right_side);
      if (!left || !right) return std::nullopt;
      blend_place place;
      place.contacts = {*left, *right};
      set_chamfer(place, at);
      return place;
    }
    case asked_blend::shape::other: return std::nullopt;
  }
  return std::nullopt;
}

std::optional<blend_place> chamfer_place_by_offsets(asked_blend const& asked, asked_section const& at) {
  std::optional<blend_place> place = rest_on_both(asked, at);
  if (place) set_chamfer(*place, at);
  return place;
}

double width_at(asked_blend asked, double t) {
  // Changes only the copy taken by value; the caller's sizes remain.
  if (asked.kind == asked_blend::shape::round) asked.sizes = {asked.largest_radius, asked.largest_radius};
  std::optional<asked_section> const at = section_of(asked, t);
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  if (place) return place->reach_from(at->root);
  // A chamfer that finds no rest on its faces, as on a narrow round, goes no farther for that.
  bool const is_measured_from_edge = asked.kind == asked_blend::shape::chamfer_from_edge && !asked.perhaps_by_offsets;
  // Its contacts would lie at just these distances from the edge, so sizes of 2 and 5 give 5.
  return is_measured_from_edge ? std::max(asked.sizes.left, asked.sizes.right)
                               : std::numeric_limits<double>::infinity();
}

bool may_reach(asked_blend const& asked, QELposition const& point, double allowance) {
  curve const& path = asked.path->equation();
  // Clamped, so a point past an end is measured from that end.
  double const nearest = asked.edge_range.clamp(path.foot_param(point, asked.edge_range.mid_pt()));
  return distance(path.eval_position(nearest), point) < allowance * width_at(asked, nearest);
}

double least_change(std::vector<asked_blend> const& request) {
  constexpr double share = 0.02;  // of the size
  double least = QELresfit;
  for (asked_blend const& asked : request) {
    if (asked.kind != asked_blend::shape::other)
      least = std::min(least, share * std::max(asked.sizes.left, asked.sizes.right));
    // For a round between planes this undercuts the share of the size once the angle between the
    // faces passes about 148 degrees.
    least = std::min(least, 0.5 * depth_between_planes(asked));
  }
  // Added last, so that the tolerance stays above the resolution however small the blend is.
  return least + QELresabs;
}

surface_foot foot_on_support(asked_blend const& asked, asked_section const& at, blend_side side,
                             QELposition const& point) {
  surface_foot foot =
      asked.supports[side]->equation().find_foot(point, at.feet[side], {.beyond_edges = true, .params = false});
  // Heights along the normal must be positive on the side of the blend, or the solvers would look
  // for a place behind the face.
  if (at.facing[side] < 0.0) foot.normal = -foot.normal;
  return foot;
}

bool meet_at_an_end(asked_blend const& one, asked_blend const& other) {
  auto const ends_there = [&](APOINT const* end) {
    // Ends match only as the same object, and a null end matches nothing, not even another null.
    return end && (other.end_points.start == end || other.end_points.end == end);
  };
  return ends_there(one.end_points.start) || ends_there(one.end_points.end);
}

bool is_chamfer(asked_blend const& blend) {
  return blend.kind == asked_blend::shape::chamfer_from_edge || blend.kind == asked_blend::shape::chamfer_by_offsets;
}

std::optional<asked_section> section_beside(asked_blend const& asked, QELposition const& point) {
  return section_of(asked, asked.edge_range.clamp(asked.path->equation().foot_param(point, asked.edge_range.mid_pt())));
}

bool covers(asked_blend const& asked, asked_section const& at, QELposition const& point) {
  QELvector const offset = point - at.root;
  // The slack grows with the distance from the root: a point 10 away may be 0.01 off the plane,
  // and a resolution more.
  if (std::abs(dot(offset, at.along)) > QELresabs + alike * offset.len()) return false;
  std::optional<blend_place> const place = place_of(asked, at);
  if (!place) return false;
  // Positive on the edge's side of the blend. For a radius of 10 at a right angle the centre is
  // 14.14 from the root, so a point 2 along the bisector is 2.14 outside the ball.
  double const beyond =
      asked.kind == asked_blend::shape::round
          ? distance(point, place->centre) - asked.sizes.left
          : std::abs(dot(place->middle - at.root, place->normal)) - std::abs(dot(offset, place->normal));
  double const reach = place->reach_from(at.root);
  return beyond > alike * reach && offset.len() < reach;
}

}  // namespace qel
