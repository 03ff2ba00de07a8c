/*
 * Recognises arcs in the outline of a flat face whose blend reaches at least as far as their
 * radius, and blends a body that has such arcs through boolean operations. Each candidate arc is
 * measured once into a plain record, from which two tools are built: a ring for what the blend of
 * the arc takes, and a tip that makes the corner sharp. The tips go onto the reshaped copy on
 * which the other edges are blended, and the rings are applied to the body last. Ask
 * outgrow_angular_corners about a list before giving it to blend_angular_corners.
 */
#include "blnd/blend_api/src/angular_corners.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// How far a blend comes on the flat face and on the wall; none for others than constant ones of the same shape all
// round.
struct blend_size {
  // Both stay zero for an edge without a constant blend, and corner_at turns such an arc down.
  double flat = 0.0, wall = 0.0;
  bool is_round = false;

  explicit blend_size(COEDGE const* on_flat) {
    ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(on_flat->edge());
    if (auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(blend)) {
      flat = wall = round->radius();
      is_round = true;
    } else if (auto const* const chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(blend)) {
      // The ranges belong to the left and right face of the chamfer, so they change places when
      // the flat face is not the left one: 2 and 3 then become flat 3 and wall 2.
      flat = chamfer->left_range(), wall = chamfer->right_range();
      if (chamfer->left_face() != on_flat->face()) std::swap(flat, wall);
    }
    if (blend && has_stop(*blend)) flat = wall = 0.0;
  }
  // Compares exactly and includes the kind, so a round of 2 does not equal a chamfer of 2 by 2.
  bool operator==(blend_size const&) const = default;
};

// Start and end follow the coedge on the flat face. The tip is where the tangents of the two
// straight neighbours meet, and into_wall leads from the flat face along the wall.
struct angular_corner {
  EDGE* edge;
  bool is_convex;
  blend_size size;
  QELposition centre, start, end, tip;
  QELunit_vector into_wall;
  double radius, height;
};

bool is_square(COEDGE const* on_flat) {
  return on_flat->partner() && perpendicular(coedge_mid_norm(on_flat), coedge_mid_norm(on_flat->partner()), QELresnor);
}

std::optional<angular_corner> corner_at(COEDGE const* arc) {
  FACE const* const wall = face_across(arc);
  if (!wall || !is_PLANE(arc->face()->geometry()) || !is_cylinder(&wall->geometry()->equation()) || !is_square(arc) ||
      !is_ELLIPSE(arc->edge()->geometry()) || !as<ellipse>(arc->edge()->geometry()->equation()).circular())
    return std::nullopt;
  COEDGE const *const before = arc->previous(), *const after = arc->next();
  blend_size const size(arc);
  // The partner that is_square demands is what makes it possible to look at the face across
  // afterwards.
  auto const is_straight_beside = [&](COEDGE const* side) {
    return is_linear_edge(side->edge()) && is_square(side) && is_PLANE(face_across(side)->geometry()) &&
           blend_size(side) == size;
  };
  if (size.flat <= 0.0 || !is_straight_beside(before) || !is_straight_beside(after)) return std::nullopt;

  auto const& circle = as<ellipse>(arc->edge()->geometry()->equation());
  QELunit_vector const normal = coedge_mid_norm(arc);
  QELunit_vector const from = coedge_end_dir(before), to = coedge_start_dir(after);
  QELposition const start = arc->start()->position(), end = arc->end()->position();
  // A face lies on the left of its boundary, so an outline that turns left goes round the arc's own side of it.
  auto const turn = [&](QELvector const& one, QELvector const& other) { return triple_product(one, other, normal); };
  // This is the sine of the turn between the neighbours, 1 for a square corner to the left.
  // Parallel neighbours give 0 and right turns less, and both are rejected before it serves as a
  // divisor.
  double const whole = turn(from, to);
  bool const lies_inside = turn(from, coedge_start_dir(arc)) > -QELresnor && turn(coedge_end_dir(arc), to) > -QELresnor;
  if (whole < QELresnor || !lies_inside || dot(circle.centre - coedge_mid_pos(arc), normal * coedge_mid_dir(arc)) < 0.0)
    return std::nullopt;
  // With start (0,0), end (3,3), from (1,0) and to (0,1), the quotient is 3 / 1 and the tip (3,0).
  // It has to lie ahead of the start and behind the end, or the outline would have to run
  // backwards to it.
  QELposition const tip = start + turn(end - start, to) / whole * from;
  if (dot(tip - start, from) <= 0.0 || dot(end - tip, to) <= 0.0) return std::nullopt;
  // The ring would take what stands there, or close a hole.
  double const radius = circle.major_axis_length();
  // Edges of other loops must stay outside the full circle, not just the arc's sector. One without
  // geometry fails.
  auto const is_apart = [&](COEDGE const* side) {
    return side->loop() == arc->loop() ||
           (side->edge()->geometry() && closest_point_on_edge(side->edge(), circle.centre).distance > radius);
  };
  if (!std::ranges::all_of(coedges_of(arc->face()), is_apart)) return std::nullopt;

  // The arc's wall is as high as the blend, and nothing comes through it.
  QELunit_vector const into_wall = normalise(cross(coedge_mid_norm(arc->partner()), coedge_mid_dir(arc->partner())));
  std::vector<COEDGE*> const round_wall = coedges_of(wall);
  double height = 0.0;
  // Middles are enough: straight sides at level 5 and a far arc at 10 give a height of 10.
  // ends_square reads this result, so it has to be complete first.
  for (COEDGE const* side : round_wall) height = std::max(height, dot(coedge_mid_pos(side) - start, into_wall));
  auto const ends_square = [&](COEDGE const* side) {
    double const level = dot(coedge_mid_pos(side) - start, into_wall);
    return is_linear_edge(side->edge()) ? biparallel(coedge_mid_dir(side), into_wall, QELresnor)
                                        : is_ELLIPSE(side->edge()->geometry()) &&
                                              (std::abs(level) < QELresabs || std::abs(level - height) < QELresabs);
  };
  if (round_wall.size() != 4 || !std::ranges::all_of(round_wall, ends_square) || height < size.wall + QELresabs)
    return std::nullopt;
  return angular_corner{arc->edge(),
                        blend_edge_convexity(arc->edge()) == convex_edge_class,
                        size,
                        circle.centre,
                        start,
                        end,
                        tip,
                        into_wall,
                        circle.major_axis_length(),
                        height};
}

std::vector<angular_corner> corners_in(ENTITY_LIST const& blended) {
  std::vector<angular_corner> found;
  for (ENTITY const* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge || !is_ELLIPSE(edge->geometry()) || edge->closed()) continue;
    for (COEDGE const* side : coedges_of(edge)) {
      std::optional<angular_corner> const corner = corner_at(side);
      // Only a blend that comes to the axis counts: for a radius of 2, a flat of 2 does and one of
      // 1.5 does not.
      if (!corner || corner->size.flat < corner->radius - QELresabs) continue;
      found.push_back(*corner);
      // An edge is taken once, even if both its sides would qualify, or its tools would be made
      // twice.
      break;
    }
  }
  return found;
}

// What the arc's blend takes, from the wall to the axis.
BODY* make_ring(angular_corner const& corner, BODY const* body) {
  auto const& [flat, wall, is_round] = corner.size;
  double const radius = corner.radius, beyond = flat - radius;
  // Height of the blend above the flat face at the axis. A round of 5 on an arc of radius 2 passes
  // the axis by 3 and is 5 - 4 = 1 high there; a chamfer with flat 4 and wall 2 on radius 3 gives
  // 2 * 1 / 4 = 0.5.
  double const at_axis =
      is_round ? flat - std::sqrt(std::max(0.0, flat * flat - beyond * beyond)) : wall * beyond / flat;
  profile outline{{{0.0, 0.0}}, {{radius, 0.0}}, {{radius, wall}}};
  if (is_round) {
    double const half = 0.5 * std::acos(beyond / flat);
    // The middle of the round's arc belongs to the point on the wall, so it is set before the
    // point on the axis is added.
    outline.back().via = profile_point{flat * std::cos(half) - beyond, flat * (1.0 - std::sin(half))};
  }
  // Where the blend just reaches the axis, this point would coincide with the first one.
  if (at_axis > QELresabs) outline.push_back({{0.0, at_axis}});
  QELvector from = corner.start - corner.centre, to = corner.end - corner.centre;
  // The sweep has to turn positively about into_wall, so that the profile's heights run along the
  // wall.
  if (triple_product(from, to, corner.into_wall) < 0.0) std::swap(from, to);
  BODY* const ring = make_revolved(outline, angle_between(from, to));
  move_body(ring, coordinate_transf(corner.centre, from, cross(corner.into_wall, from)));
  place_like(ring, body);
  return ring;
}

// A prism over the triangle of start, tip and end, as high as the whole wall, so that the corner
// is sharp all the way along it.
BODY* make_tip(angular_corner const& corner, BODY const* body) {
  std::vector<QELposition> points;
  for (QELposition const& point : {corner.start, corner.tip, corner.end}) {
    points.push_back(point);
    points.push_back(point + corner.height * corner.into_wall);
  }
  BODY* const tip = make_hull(points);
  place_like(tip, body);
  return tip;
}

}  // namespace

// Every entity must be an edge on the same side of the convex test as the first corner, because
// one choice between adding and removing serves the whole list.
bool outgrow_angular_corners(ENTITY_LIST const& blended) {
  std::vector<angular_corner> const corners = corners_in(blended);
  return !corners.empty() && std::ranges::all_of(blended, [&](ENTITY* entity) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    return edge && (blend_edge_convexity(edge) == convex_edge_class) == corners.front().is_convex;
  });
}

void blend_angular_corners(BODY* body, ENTITY_LIST const& blended, fix_all const& fix) {
  std::vector<angular_corner> const corners = corners_in(blended);
  if (corners.empty()) bl_sys_error(BL_UNFIN_SHEET);
  bool const are_convex = corners.front().is_convex;
  ENTITY_LIST others = blended;
  std::vector<BODY*> rings, tips;
  for (angular_corner const& corner : corners) {
    rings.push_back(make_ring(corner, body));
    tips.push_back(make_tip(corner, body));
    // The arc must not be blended with the others, so it loses its blend as well as its place in
    // the list. The tools hold all that is still needed of it.
    lose_attribs<ATTRIB_BLEND>(corner.edge);
    others.remove(corner.edge);
  }
  auto const sharpen = [&](BODY* copy) {
    for (BODY* tip : tips) check_outcome(are_convex ? api_unite(tip, copy) : api_subtract(tip, copy));
  };
  are_convex ? fix_on_reshaped_copy(body, others, fix, sharpen)
             : fill_on_reshaped_copy(body, others, fix, sharpen, [](BODY*) {});
  for (BODY* ring : rings) check_outcome(are_convex ? api_subtract(ring, body) : api_unite(ring, body));
}

}  // namespace qel
