/*
 * Describes the line or circle on which an edge between a plane and a second plane or cone lies,
 * and builds bodies for patches beside it. The factory refuses edges of other kinds. Points become
 * places along the track, a length on a line or an angle on a circle, and frame_at turns a place
 * back into a point with its directions. Side 0 is always a plane, and on a circle its normal
 * serves as the axis. The bodies are hulls spanned in such a frame, trimmed by a turned wall where
 * the track is a circle.
 */
#include "blnd/blend_api/src/edge_track.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// The cross product points to the left of the boundary, where the face lies: normal z and
// direction x give y.
QELunit_vector into_face(COEDGE const* boundary) {
  return normalise(cross(coedge_mid_norm(boundary), coedge_mid_dir(boundary)));
}

}  // namespace

std::optional<edge_track> edge_track::of(EDGE const* edge) {
  edge_convexity_class const kind = blend_edge_convexity(edge);
  if (!edge->geometry() || !is_manifold(edge->coedge()) || (kind != convex_edge_class && kind != concave_edge_class))
    return std::nullopt;
  // Puts a plane on side 0, by swapping to the partner if need be. With no plane on either side
  // there is no track.
  COEDGE const* first = edge->coedge();
  if (!is_PLANE(first->face()->geometry())) first = first->partner();
  COEDGE const* const second = first->partner();
  if (!is_PLANE(first->face()->geometry())) return std::nullopt;

  edge_track found;
  found.is_convex_ = kind == convex_edge_class;
  found.into_ = {into_face(first), into_face(second)};
  found.normals_ = {coedge_mid_norm(first), coedge_mid_norm(second)};
  if (is_linear_edge(edge) && is_PLANE(second->face()->geometry())) {
    found.root_ = edge->start_pos();
    found.zero_ = edge_start_dir(edge);
    return found;
  }
  if (!CUR_is_ellipse(edge->geometry()->equation()) || !is_CONE(second->face()->geometry())) return std::nullopt;
  auto const& circle = as<ellipse>(edge->geometry()->equation());
  // The plane must be square to the circle's axis, because the other methods use normals_[0] as
  // that axis. Either sense will do.
  if (!circle.circular() || !biparallel(circle.normal, found.normals_[0], QELresnor)) return std::nullopt;
  found.root_ = circle.centre;
  // Angle zero is put at the middle of the first coedge, where into_ and normals_ were also taken.
  // frame_at turns them from there, so all of them must come from the same point.
  QELvector const outwards = coedge_mid_pos(first) - circle.centre;
  found.zero_ = normalise(outwards);
  found.radius_ = outwards.len();
  return found;
}

bool edge_track::is_same_as(edge_track const& other) const {
  if (is_convex_ != other.is_convex_ || std::fabs(radius_ - other.radius_) > QELresabs) return false;
  if (is_circle()) {
    // Only the parts along zero_ are compared, since two arcs of one circle have different middles
    // and so different into_ vectors.
    auto const leans_as = [&](int side) {
      return std::fabs(dot(into_[side], zero_) - dot(other.into_[side], other.zero_)) < QELresnor;
    };
    return same_point(root_, other.root_) && parallel(normals_[0], other.normals_[0]) && leans_as(0) && leans_as(1);
  }
  // Both sides of a line are planes, so either may have become side 0, and the faces are tried in
  // both orders.
  auto const faces_agree = [&](int own, int theirs) {
    return parallel(into_[own], other.into_[theirs]) && parallel(normals_[own], other.normals_[theirs]);
  };
  return cross(other.root_ - root_, zero_).len() < QELresabs &&
         ((faces_agree(0, 0) && faces_agree(1, 1)) || (faces_agree(0, 1) && faces_agree(1, 0)));
}

double edge_track::place_of(QELposition const& point) const {
  QELvector const from_root = point - root_;
  if (!is_circle()) return dot(from_root, zero_);
  // The angle runs from -pi to pi, counterclockwise about normals_[0].
  return std::atan2(dot(cross(zero_, from_root), normals_[0]), dot(zero_, from_root));
}

edge_track::part edge_track::part_along(EDGE const* edge) const {
  double from = place_of(edge->start_pos()), to = place_of(edge->end_pos());
  if (!is_circle()) return {std::min(from, to), std::max(from, to)};
  // An edge that runs clockwise has its ends swapped, so that a part always goes from a smaller to
  // a larger angle.
  if (dot(cross(edge->start_pos() - root_, edge_start_dir(edge)), normals_[0]) < 0.0) std::swap(from, to);
  // Ends at 3.0 and -3.0 become 3.0 and 3.283, a short part across the seam. Ends that coincide
  // give a full turn.
  return {from, to < from + QELresnor ? to + 2.0 * QEL_PI : to};
}

bool edge_track::holds(part const& part, double place) const {
  // A part may reach past pi while place_of does not, so the place is also tried one turn either
  // way: -3.1 lies in 3.0 to 3.283 as 3.183. Both ends of the part are left out.
  double const turn = is_circle() ? 2.0 * QEL_PI : 0.0;
  return std::ranges::any_of(std::array{place - turn, place, place + turn},
                             [&](double each) { return each > part.from && each < part.to; });
}

double edge_track::distance_to(QELposition const& point, part const& part) const {
  double place = place_of(point);
  // Brings the angle within half a turn of the middle of the part. Otherwise the clamp could pick
  // the farther end.
  if (is_circle()) place += 2.0 * QEL_PI * std::round((0.5 * (part.from + part.to) - place) / (2.0 * QEL_PI));
  return distance(point, frame_at(std::clamp(place, part.from, part.to)).origin);
}

// Measures how far the point lies in from the track, on whichever face holds it at that place. The
// larger depth wins if both do, and minus infinity means neither does.
double edge_track::depth_in_faces(QELposition const& point) const {
  frame const here = frame_at(place_of(point));
  QELvector const off = point - here.origin;
  double depth = -std::numeric_limits<double>::infinity();
  for (std::size_t const side : {0, 1}) {
    if (std::fabs(dot(off, here.normals[side])) < QELresfit) depth = std::max(depth, dot(off, here.into[side]));
  }
  return depth;
}

edge_track::frame edge_track::frame_at(double place) const {
  if (!is_circle()) return {root_ + place * zero_, zero_, {into_[0], into_[1]}, {normals_[0], normals_[1]}};
  QELunit_vector const& axis = normals_[0];
  QELvector const side = cross(axis, zero_);
  // Keeps the share along the axis and turns the radial share by the angle. Nothing else is lost,
  // since these vectors are square to the track at place zero.
  auto const turned = [&](QELvector const& each) {
    double const out = dot(each, zero_);
    return dot(each, axis) * axis + out * std::cos(place) * zero_ + out * std::sin(place) * side;
  };
  QELvector const outwards = turned(zero_);
  return {root_ + radius_ * outwards,
          cross(axis, outwards),
          {turned(into_[0]), turned(into_[1])},
          {turned(normals_[0]), turned(normals_[1])}};
}

// Takes the hull of the eight corners, so the directions need not be square to each other, as with
// two faces that meet at a slant.
BODY* edge_track::fill(frame const& here, range const& along, box const& across) const {
  std::vector<QELposition> corners;
  for (double const t : {along.from, along.to}) {
    for (double const first : {across.by_first.from, across.by_first.to}) {
      for (double const second : {across.by_second.from, across.by_second.to})
        corners.push_back(here.origin + t * here.along + first * across.first + second * across.second);
    }
  }
  return make_hull(corners);
}

// Leaves of a patch at a circle what lies below the wall, in the material, or above it.
void edge_track::fit_to_wall(BODY* patch, double height, bool below) const {
  // The change of the wall's radius per unit of height along normals_[0]. With radius 10, lean
  // -0.75 and height 2, the wall goes from 11.5 below to 8.5 above.
  double const lean = dot(into_[1], zero_) / dot(into_[1], normals_[0]);
  BODY* const turned = make_cone(root_ - height * normals_[0], root_ + height * normals_[0], radius_ - height * lean,
                                 radius_ + height * lean);
  // If the wall's normal points away from the axis, the material is inside the turned body.
  // Keeping the material then means intersecting, and keeping the open side means subtracting; for
  // a hole it is the other way round.
  bool const is_solid_inside = dot(normals_[1], zero_) > 0.0;
  check_outcome(is_solid_inside == below ? api_intersect(turned, patch) : api_subtract(turned, patch));
}

// How far the points reach along the track, and a share of that beyond them.
edge_track::range edge_track::range_of(std::span<QELposition const> outline, frame const& here, double margin) const {
  // Starting from zero keeps the origin of the frame inside the range, even if all points lie to
  // one side.
  range along{0.0, 0.0};
  for (QELposition const& point : outline) {
    double const t = dot(point - here.origin, here.along);
    along = {std::min(along.from, t), std::max(along.to, t)};
  }
  double const beside = margin * (along.to - along.from);
  return {along.from - beside, along.to + beside};
}

// By how much the track leaves its tangent there.
double edge_track::sag_over(range const& along) const {
  // The longer arm counts: radius 5 and arm 3 give a sag of 1. An arm longer than the radius gives
  // the whole radius.
  double const half = std::max(-along.from, along.to);
  return is_circle() ? radius_ - std::sqrt(std::max(0.0, radius_ * radius_ - half * half)) : 0.0;
}

// Up to the axis, at most. Beyond that is the far side of the rim.
double edge_track::inwards_from_rim(double wanted) const {
  // Only a flat face that leads towards the axis is capped. Around a hole it leads away, and the
  // wanted length stands.
  return is_circle() && dot(into_[0], zero_) < 0.0 ? std::min(wanted, radius_) : wanted;
}

BODY* edge_track::make_surroundings(part const& gap, std::span<QELposition const> outline, double reach,
                                    double beside) const {
  constexpr double margin = 0.25;
  frame const here = frame_at(0.5 * (gap.from + gap.to));
  range const along = range_of(outline, here, margin);
  double const far = (1.0 + margin) * reach + sag_over(along);
  // Walls go on behind the rim up to where they are nearest to its axis.
  double const inwards = inwards_from_rim(std::max(far, radius_));
  return fill(here, {along.from - beside, along.to + beside},
              {here.into[0], here.normals[0], {-far, inwards}, {-far, far}});
}

BODY* edge_track::make_patch(part const& gap, std::span<QELposition const> outline, double reach, bool of_hole) const {
  constexpr double margin = 0.05, layer = 0.1;
  double const deep = (1.0 + margin) * reach, thin = layer * reach;
  frame const here = frame_at(0.5 * (gap.from + gap.to));
  range const along = range_of(outline, here, margin);
  double const sag = sag_over(along);
  QELvector const& up = here.normals[0];
  double const inwards = inwards_from_rim(deep + sag);
  auto const beside = [&](double thickness) { return of_hole ? range{-thickness, 0.0} : range{0.0, thickness}; };

  // Here the patch fills the corner between the faces, which is material at a convex edge and open
  // space at a concave one. In the other two cases it is a pair of thin plates, one along each
  // face.
  if (is_convex_ == of_hole) {
    if (!is_circle()) return fill(here, along, {here.into[0], here.into[1], {0.0, deep}, {0.0, deep}});
    BODY* const corner = fill(here, along, {here.into[0], up, {-deep - sag, inwards}, beside(deep)});
    // The turned wall reaches 2.05 times reach each way and the block only 1.05, so the wall's
    // flat ends do not cut the block.
    fit_to_wall(corner, deep + reach, of_hole);
    return corner;
  }
  BODY* const first = fill(here, along, {here.into[0], up, {-thin - sag, inwards}, beside(thin)});
  BODY* second = nullptr;
  if (is_circle()) {
    // From the flat face the wall goes down at a convex rim and up at a concave one. The thin end
    // overlaps the first plate, so that the two unite into one body.
    range const height = is_convex_ ? range{-deep, thin} : range{-thin, deep};
    // The sag is allowed for on both sides, because the rim bends towards the axis and into[0] may
    // point either way.
    second = fill(here, along, {here.into[0], up, {-thin - sag, sag}, height});
    fit_to_wall(second, deep + reach, of_hole);
  } else {
    second = fill(here, along, {here.into[1], here.normals[1], {-thin, deep}, beside(thin)});
  }
  check_outcome(api_unite(second, first));
  return first;
}

// Builds the piece between a chord of the rim and the wall, as deep as into_wall. It needs a
// circular track, and a chord whose middle is not at the centre, since that middle gives the
// outward direction.
BODY* edge_track::make_segment(QELposition const& from, QELposition const& to, QELvector const& into_wall) const {
  constexpr double margin = 0.05;
  QELvector const along = to - from, outwards = interpolate(0.5, from, to) - root_;
  QELvector const beside = margin * along, beyond = radius_ / outwards.len() * outwards;
  std::vector<QELposition> corners;
  for (QELposition const& end : {from - beside, to + beside}) {
    for (QELvector const& deep : {QELvector(), into_wall}) {
      corners.push_back(end + deep);
      corners.push_back(end + deep + beyond);
    }
  }
  BODY* const segment = make_hull(corners);
  // Cuts the outer side to the wall, keeping the material side at a convex rim and the open side
  // at a concave one.
  fit_to_wall(segment, 2.0 * into_wall.len(), is_convex_);
  return segment;
}

}  // namespace qel
