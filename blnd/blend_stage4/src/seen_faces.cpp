/*
 * Decides what an edge can see across its section and whether a ball of the asked size could have
 * rolled there. Faces are listed by the gap to their boxes or reduced to a nearest point, which is
 * held against the feet on both supports. Balls are recovered from the curvature of a surface and
 * then compared with the same supports. The last tests follow the section to the borders of a
 * support, or a straight line from one support to the other. No state is kept between calls.
 */
#include "blnd/blend_stage4/src/seen_faces.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_stage4/src/changed_parts.hpp"
#include "blnd/blend_stage4/src/places_left.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

// The gap is never more than the distance to what the box encloses, so a search through this list
// can stop once the gap exceeds the best distance found.
std::vector<boxed_face> nearest_boxes_first(BODY const* body, QELposition const& point, double reach) {
  std::vector<boxed_face> faces;
  for (FACE const* face : faces_near(body, QELbox(point, point), reach)) {
    // Clamping gives the nearest point of the box: for an x range of 2 to 5, x = 7 becomes 5 and x
    // = 3 stays. Inside the box the gap is zero, and the stable sort leaves such ties in the order
    // found.
    QELbox const box = get_face_box(face);
    QELposition const nearest(box.x_range().clamp(point.x()), box.y_range().clamp(point.y()),
                              box.z_range().clamp(point.z()));
    faces.push_back({distance(nearest, point), face});
  }
  std::ranges::stable_sort(faces, {}, &boxed_face::gap);
  return faces;
}

// Tries one point only, the nearest to the root. With a positive slack, a point lying in a support
// still passes.
std::optional<seen_face> seen_from(asked_blend const& asked, asked_section const& at, FACE const* face, double slack) {
  QELposition const point = find_cls_ptto_face(at.root, face);
  auto const is_beyond = [&](blend_side side) {
    surface_foot const foot = foot_on_support(asked, at, side, point);
    return dot(point - foot.point, foot.normal) > -slack;
  };
  if (!is_beyond(left_side) || !is_beyond(right_side)) return std::nullopt;
  return seen_face{face, point, distance(point, at.root)};
}

std::optional<seen_face> seen_below_far_edge(asked_blend const& asked, asked_section const& at, FACE const* face,
                                             double slack) {
  // A point that is under a support gives way to the point of the face nearest to its foot there,
  // until one passes both sides in the same round. The distance returned is still measured from
  // the root.
  constexpr int most_steps = 20;
  QELposition point = find_cls_ptto_face(at.root, face);
  for (int step = 0; step < most_steps; ++step) {
    bool is_beyond = true;
    for (blend_side const side : {left_side, right_side}) {
      surface_foot const foot = foot_on_support(asked, at, side, point);
      if (dot(point - foot.point, foot.normal) > -slack) continue;
      point = find_cls_ptto_face(foot.point, face);
      // Another round is due even if the second side passes, since the move may have spoiled the
      // first.
      is_beyond = false;
    }
    if (is_beyond) return seen_face{face, point, distance(point, at.root)};
  }
  return std::nullopt;
}

std::optional<QELposition> point_in_section(FACE const* face, QELposition point, asked_section const& at,
                                            double slack) {
  constexpr int most_steps = 10;
  for (int step = 0; step < most_steps; ++step) {
    // The signed distance from the section, for an at.along of unit length. A point 0.5 to one
    // side goes back by 0.5 and is then put on the face again. Where the face ends short, this
    // settles at its border and the tries run out.
    double const aside = dot(point - at.root, at.along);
    if (std::abs(aside) < slack) return point;
    point = find_cls_ptto_face(point - aside * at.along, face);
  }
  return std::nullopt;
}

bool reaches_section(FACE const* face, QELposition const& point, asked_section const& at, double slack) {
  return point_in_section(face, point, at, slack).has_value();
}

std::optional<rolled_ball> ball_of(asked_blend const& asked, surface const& shape, QELposition const& point) {
  // The path of a ball that grows is bent a little less than the ball.
  double const slack = asked.varies() ? roughly : alike;
  surface_foot const foot = shape.find_foot(point, NULL_REF, {.curvatures = true});
  for (double const curvature : foot.curvatures.curvature) {
    // A flat direction gives an infinite radius, which fails the upper bound below.
    double const radius = 1.0 / std::abs(curvature);
    if (radius > asked.sizes.left * (1.0 - slack) && radius < asked.largest_radius * (1.0 + slack))
      return rolled_ball{foot.point - foot.normal / curvature, radius};
  }
  return std::nullopt;
}

bool runs_along(asked_blend const& asked, asked_section const& at, FACE const* face) {
  constexpr double turned = 0.5;  // Where the ball rests on far edges, these may lean.
  surface_foot const foot =
      face->geometry()->equation().find_foot(find_cls_ptto_face(at.root, face), NULL_REF, {.curvatures = true});
  // One principal curvature must be that of the ball, and the other direction must follow the
  // edge. For unit directions, 0.5 lets it lean by up to 60 degrees.
  auto const is_ball_across = [&](int i) {
    return std::abs(std::abs(foot.curvatures.curvature[i]) * asked.sizes.left - 1.0) < alike &&
           std::abs(dot(foot.curvatures.direction[1 - i], at.along)) > turned;
  };
  return is_ball_across(0) || is_ball_across(1);
}

bool cuts_into_a_support(asked_blend const& asked, asked_section const& at, rolled_ball const& ball) {
  auto const& [centre, radius] = ball;
  double const tolerance = (asked.varies() ? roughly : alike) * radius;
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    surface_foot const foot = foot_on_support(asked, at, side, centre);
    double const height = dot(centre - foot.point, foot.normal);
    // At a full radius above the support the ball just touches it, which is no cut.
    if (height > radius - tolerance) return false;
    QELunit_vector const outwards = normalise(perpendicular_part(at.across[side], foot.normal));
    // One that rests on the far border of the support touches it just where it would come through.
    double const half_chord = std::sqrt(std::max(0.0, radius * radius - height * height));
    return is_on_support(asked, side, foot.point - (half_chord - 2.0 * tolerance) * outwards, tolerance);
  });
}

// The height is signed and has only an upper limit, so a centre beneath a support counts as
// reaching it.
bool reaches_both_supports(asked_blend const& asked, asked_section const& at, rolled_ball const& ball) {
  return std::ranges::all_of(std::array{left_side, right_side}, [&](blend_side side) {
    surface_foot const foot = foot_on_support(asked, at, side, ball.centre);
    return dot(ball.centre - foot.point, foot.normal) < ball.radius * (1.0 + alike);
  });
}

namespace {

// Whether the face lies beyond its border there, and not before it, as what another blend has left.
bool begins_at(COEDGE const* border, QELposition const& point, QELvector const& onwards) {
  EDGE const* const edge = border->edge();
  QELunit_vector const along = edge_param_dir(edge, closest_point_on_edge(edge, point).param);
  // For a forward coedge the face lies on the side of normal cross direction, and for a reversed
  // one on the opposite side, which the comparison below allows for.
  QELvector const inwards = sg_get_face_normal(border->face(), point) * along;
  return (border->sense() == REVERSED) == (dot(inwards, onwards) < 0.0);
}

}  // namespace

// Finds the border of the support that crosses the section nearest to the contact, no farther from
// the root than the contact is. What lies across that border decides: a new face leads back, an
// old one is a gap. With no such border, the support runs through unbroken.
bool leads_back_to_blend(asked_blend const& asked, asked_section const& at, blend_side side,
                         QELposition const& contact) {
  double const reach = distance(at.root, contact);
  QELbox const between = QELbox(at.root, at.root) | QELbox(contact, contact);
  plane const section(at.root, at.along);
  COEDGE const* limit = nullptr;
  double nearest = reach;
  for (FACE const* face : faces_near(asked.body, between, QELresabs)) {
    if (!is_of_support(asked, side, face)) continue;
    for (COEDGE const* coedge : coedges_near(face, [&](QELbox const& box) { return box && between; })) {
      EDGE const* const edge = coedge->edge();
      FACE const* const beyond = face_across(coedge);
      // Edges between two faces of the same support do not interrupt it, and neither do holes.
      if (!edge->geometry() || !beyond || is_of_support(asked, side, beyond) || is_hole_loop(coedge->loop())) continue;
      curve_surf_list const hits =
          int_cur_sur(edge->geometry()->equation(), section, curve_bounds(edge->curve_range()));
      for (curve_surf_int const& hit : records_of(hits)) {
        double const gap = distance(hit.int_point, contact);
        if (gap >= nearest || distance(hit.int_point, at.root) > reach ||
            (faces_lead_back_from_their_near_border() && !begins_at(coedge, hit.int_point, contact - at.root)))
          continue;
        nearest = gap;
        limit = coedge;
      }
    }
  }
  return !limit || is_new(face_across(limit));
}

namespace {

// Where a line in the section meets a support.
std::optional<QELposition> meeting_with(asked_blend const& asked, asked_section const& at, blend_side side,
                                        QELposition point, QELunit_vector const& direction) {
  constexpr int most_steps = 20;
  for (int step = 0; step < most_steps; ++step) {
    surface_foot const foot = foot_on_support(asked, at, side, point);
    // Newton's method along the line: at a height of 3 and a rate of -0.5, the point moves on by
    // 6, which is exact for a flat support.
    double const height = dot(point - foot.point, foot.normal), rate = dot(direction, foot.normal);
    if (std::abs(height) < QELresabs) return point;
    // A line parallel to the support never meets it; written this way round, the test also stops
    // on a rate that is not a number.
    if (!(std::abs(rate) > QELresnor)) return std::nullopt;
    point -= (height / rate) * direction;
  }
  return std::nullopt;
}

}  // namespace

bool leads_from_support_to_support(asked_blend const& asked, asked_section const& at, FACE const* face,
                                   QELposition const& point) {
  surface_foot const foot = face->geometry()->equation().find_foot(point, NULL_REF, {.params = false});
  // Tangent to the face and within the section. Its sign does not matter, as meeting_with can go
  // either way along the line.
  QELunit_vector const direction = normalise(cross(foot.normal, at.along));
  double const tolerance = alike * std::max(asked.sizes.left, asked.sizes.right);
  return std::ranges::all_of(std::array{left_side, right_side}, [&](blend_side side) {
    std::optional<QELposition> const end = meeting_with(asked, at, side, foot.point, direction);
    return end && is_on_support(asked, side, *end, tolerance) && leads_back_to_blend(asked, at, side, *end);
  });
}

}  // namespace qel
