/*
 * Works out the cross-section of a blend at a share of an edge's length: the feet on both faces,
 * the middle and, for a round, the centre of the ball. A station gathers the frame at that place,
 * and section_at passes it to an iteration for a round or for each side of a chamfer. Index 0 of
 * sides, sizes, supports and feet is the side whose coedge runs with the edge. An iteration that
 * does not settle yields nothing, and callers have to expect that.
 */
#include "tests/stress/sections.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace stress {
namespace {

constexpr int most_steps = 50;
constexpr double settled = 1e-12;  // In sizes.

// Shares go by arc length, so 0.25 of an edge 40 long lies 10 from its start even where the
// parameter runs unevenly. The ends need no length computation.
double param_at(EDGE const* edge, double share) {
  QELinterval const range = edge->param_range();
  if (share == 0 || share == 1) return range.interpolate(share);
  return edge->oriented_curve()->length_param(range.start_pt(), share * edge->length());
}

// The place on an edge where a section is taken.
struct station {
  QELposition at;
  QELunit_vector along;
  std::array<COEDGE const*, 2> sides;     // The left one runs with the edge.
  std::array<QELunit_vector, 2> normals;  // Of the two faces, outwards.
  std::array<QELunit_vector, 2> inwards;  // Into the two faces, square to the edge.
  std::array<FACE const*, 2> supports;
  bool convex = false;

  station(sized_blend const& blend, double share) {
    EDGE const* const edge = blend.edge;
    COEDGE const* const any = edge->coedge();
    sides = {any, any->partner()};
    if (any->sense() == REVERSED) std::swap(sides[0], sides[1]);
    double const t = param_at(edge, share);
    at = edge_param_pos(edge, t);
    along = edge_param_dir(edge, t);
    for (int side : {0, 1}) {
      double const own = side == 0 ? t : -t;
      normals[side] = coedge_param_norm(sides[side], own);
      // A face lies to the left of its coedge, so the normal crossed with the direction points
      // into it.
      inwards[side] = normalise(normals[side] * coedge_param_dir(sides[side], own));
      supports[side] = blend.supports[side] ? blend.supports[side] : sides[side]->face();
    }
    // At a box edge the top face may go inwards along -x while the side face has its normal along
    // +x; the product is -1 and the edge convex.
    convex = dot(inwards[0], normals[1]) < 0;
  }
};

struct foot {
  QELposition at;
  QELunit_vector normal;  // Of the face.
};

foot foot_of(QELposition const& point, station const& place, int side) {
  foot found;
  place.supports[side]->geometry()->equation().point_perp(point, found.at, found.normal);
  if (place.supports[side]->sense() == REVERSED) found.normal = -found.normal;
  return found;
}

// Moves the centre until it is a radius from both surfaces, in the plane square to the edge.
std::optional<blend_section> round_section(station const& place, double radius) {
  double const height = place.convex ? -radius : radius;  // Above the faces.
  QELvector const up = place.normals[0] + place.normals[1];
  // Exact for flat faces: at a right angle with radius 2 on a convex edge, the centre starts 2
  // below each face. Curved faces need the steps that follow.
  QELposition centre = place.at + height / (1 + dot(place.normals[0], place.normals[1])) * up;
  for (int step = 0; step < most_steps; ++step) {
    foot const left = foot_of(centre, place, 0), right = foot_of(centre, place, 1);
    // Each step solves three plane equations at once by Cramer's rule: both tangent planes,
    // shifted by the height, and the plane square to the edge. The determinant, spread, vanishes
    // when the two normals become parallel.
    QELvector const across[] = {right.normal * place.along, place.along * left.normal, left.normal * right.normal};
    double const spread = dot(left.normal, across[0]);
    if (std::abs(spread) < QELresnor) return std::nullopt;
    double const misses[] = {dot(centre - left.at, left.normal) - height, dot(centre - right.at, right.normal) - height,
                             dot(centre - place.at, place.along)};
    QELvector const move = (misses[0] * across[0] + misses[1] * across[1] + misses[2] * across[2]) / spread;
    // Written so that a move that is not a number is refused as well.
    if (!(move.len() < 10 * radius)) return std::nullopt;
    centre -= move;
    if (move.len() > settled * radius) continue;
    QELposition const middle = centre - height * normalise(left.normal + right.normal);
    return blend_section{place.at, {left.at, right.at}, middle, centre, radius};
  }
  return std::nullopt;
}

// The point of a face that is straight across from the edge, at a distance.
std::optional<QELposition> point_across(station const& place, int side, double range) {
  QELposition point = place.at + range * place.inwards[side];
  // Each step projects the point onto the surface, drops the part along the edge and stretches the
  // rest to the range again. On a flat face the first step settles it.
  for (int step = 0; step < most_steps; ++step) {
    QELvector across = foot_of(point, place, side).at - place.at;
    across -= dot(across, place.along) * place.along;
    if (across.len() < range / 10) return std::nullopt;
    QELposition const next = place.at + range * normalise(across);
    double const moved = distance(next, point);
    point = next;
    if (moved <= settled * range) return point;
  }
  return std::nullopt;
}

}  // namespace

double blend_section::width() const { return std::max(distance(on_edge, feet[0]), distance(on_edge, feet[1])); }

int side_of(COEDGE const* coedge) { return coedge->sense() == FORWARD ? 0 : 1; }

std::optional<blend_section> section_at(sized_blend const& blend, double share) {
  station const place(blend, share);
  if (!blend.chamfer) return round_section(place, blend.sizes[0]);
  std::optional<QELposition> const left = point_across(place, 0, blend.sizes[0]);
  std::optional<QELposition> const right = point_across(place, 1, blend.sizes[1]);
  if (!left || !right) return std::nullopt;
  QELposition const middle = *left + (*right - *left) / 2;
  return blend_section{place.at, {*left, *right}, middle, middle, 0};
}

std::optional<double> bend_of_round(sized_blend const& blend, double share) {
  constexpr double step = 1e-4;
  std::optional<blend_section> const here = section_at(blend, share);
  std::optional<blend_section> const before = section_at(blend, share - step), after = section_at(blend, share + step);
  if (!here || !before || !after) return std::nullopt;
  // Of the path of the ball's centre.
  QELvector const way = (after->centre - before->centre) / 2;
  // The second difference over the squared step is the curvature of the path: 0.1 where it follows
  // a circle of radius 10. A ball of radius 2 then gives at most 0.2; at 1 the round would begin
  // to fold on itself.
  QELvector bend = ((after->centre - here->centre) + (before->centre - here->centre)) / way.len_sq();
  bend -= dot(bend, way) / way.len_sq() * way;
  QELunit_vector const middle = normalise(here->middle - here->centre);
  std::array const ends{normalise(here->feet[0] - here->centre), normalise(here->feet[1] - here->centre)};
  // If the bend points between the two ends of the round, its full length counts; otherwise the
  // larger of its parts along the ends, which is negative when the path bends away from both.
  bool const is_towards_round = dot(bend, middle) >= bend.len() * dot(ends[0], middle);
  return here->radius * (is_towards_round ? bend.len() : std::max(dot(bend, ends[0]), dot(bend, ends[1])));
}

double reach_of(sized_blend const& blend, double share) {
  station const place(blend, share);
  double const half_bend = angle_between(place.normals[0], place.normals[1]) / 2;
  double const longer = std::max(blend.sizes[0], blend.sizes[1]);
  double const radius = blend.chamfer ? longer / std::tan(half_bend) : longer;
  // The ball's centre lies radius / cos(half_bend) from the edge, and the ball reaches one radius
  // further: for radius 2 at 90 degrees, 2 * (1 + 1.414) = 4.83.
  return radius * (1 + 1 / std::cos(half_bend));
}

QELposition point_on(EDGE const* edge, double share) { return edge_param_pos(edge, param_at(edge, share)); }

double nearest_share(EDGE const* edge, EDGE const* other) {
  constexpr int places = 64;
  double nearest = 0, least = std::numeric_limits<double>::infinity();
  for (int place = 0; place <= places; ++place) {
    double const share = static_cast<double>(place) / places;
    double const away = closest_point_on_edge(other, point_on(edge, share)).distance;
    // The answer is a multiple of 1/64; of equally near places the first is kept.
    if (away < least) least = away, nearest = share;
  }
  return nearest;
}

QELposition point_beside(COEDGE const* coedge, double distance) {
  // The step follows the tangent plane at the middle of the coedge, so beside a curved face the
  // point may lie off the surface.
  QELvector const inwards = coedge_mid_norm(coedge) * coedge_mid_dir(coedge);
  return coedge_mid_pos(coedge) + distance * inwards;
}

bool is_on(FACE const* face, QELposition const& point) {
  return distance(point, find_cls_ptto_face(point, face)) < QELresabs;
}

ellipse const* circle_of(EDGE const* edge) {
  if (!is_ELLIPSE(edge->geometry())) return nullptr;
  ellipse const& path = as<ellipse>(edge->geometry()->equation());
  // The pointer leads into the edge's own geometry and must not outlive it.
  return path.circular() ? &path : nullptr;
}

}  // namespace stress

}  // namespace qel
