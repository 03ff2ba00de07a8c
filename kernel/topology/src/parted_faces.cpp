#include "kernel/topology/src/parted_faces.hpp"

#include <cmath>

#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/src/edge_path.hpp"
#include "kernel/topology/src/plain_faces.hpp"

namespace qel {

namespace {

// How clearly a face must keep out of the cone that parts it from another, as a difference of cosines. It turns by less
// between the places that are looked at.
constexpr double clear_rise = 0.05;

// Where a face's boundary passes through a vertex.
struct face_corner {
  COEDGE const* leaving;
  QELunit_vector ways[2];  // Out of the corner, along the coedge and back along the one before.
};

std::vector<COEDGE*> coedges_by(FACE const* face, QELbox const& region) {
  return coedges_near(face, [&](QELbox const& box) { return box.overlaps(region, QELresabs); });
}

// None unless the faces share just one vertex, and each passes through it just once.
std::optional<std::array<face_corner, 2>> only_common_corner(std::span<COEDGE* const> first,
                                                             std::span<COEDGE* const> second) {
  std::optional<std::array<face_corner, 2>> found;
  auto const corner = [](COEDGE const* leaving) {
    return face_corner{leaving, {coedge_start_dir(leaving), -coedge_end_dir(leaving->previous())}};
  };
  for (COEDGE const* own : first) {
    for (COEDGE const* other : second) {
      if (own->start() != other->start()) continue;
      if (found || !own->previous() || !other->previous()) return std::nullopt;
      found = {corner(own), corner(other)};
    }
  }
  return found;
}

// Exact for lines and ellipses, and infinite for other curves.
QELinterval heights_of(curve const& path, QELinterval const& range, plane const& ground) {
  QELinterval heights(ground.signed_distance(path.eval_position(range.start_pt())));
  heights |= ground.signed_distance(path.eval_position(range.end_pt()));
  if (CUR_is_straight(path)) return heights;
  if (!CUR_is_ellipse(path)) return QELinterval(interval_infinite);
  auto const& arc = as<ellipse>(path);
  double const middle = ground.signed_distance(arc.centre);
  double const along = dot(arc.major_axis, ground.normal), across = dot(arc.minor_axis(), ground.normal);
  double const rise = std::hypot(along, across), top = arc.param_off + std::atan2(across, along);
  if (range >> reduce_to_range(range, QEL_TWO_PI, top)) heights |= middle + rise;
  if (range >> reduce_to_range(range, QEL_TWO_PI, top + QEL_PI)) heights |= middle - rise;
  return heights;
}

struct axis_line {
  QELposition point;
  QELunit_vector direction;
};

// Of a cone or a torus that is round.
std::optional<axis_line> axis_of(surface const& shape) {
  if (SUR_is_torus(shape)) return axis_line{as<torus>(shape).centre, as<torus>(shape).normal};
  if (!SUR_is_cone(shape) || !as<cone>(shape).circular()) return std::nullopt;
  return axis_line{as<cone>(shape).base.centre, as<cone>(shape).base.normal};
}

// How far from an axis a face reaches that lies round it, and how far along the axis.
struct profile_extent {
  profile_extent(FACE const* face, axis_line const& axis) {
    surface const& shape = face->geometry()->equation();
    plane const ground(axis.point, axis.direction);
    if (is_cylinder(&shape)) {
      radii = QELinterval(as<cone>(shape).base.major_axis_length());
      for (EDGE const* edge : edges_of(face)) {
        heights |= edge->geometry() ? heights_of(edge->geometry()->equation(), edge->curve_range(), ground)
                                    : QELinterval(interval_infinite);
      }
      return;
    }
    std::optional<QELpar_box> const plain = plain_extent(face);
    QELinterval const range = plain ? plain->u_range() : domain_of(face)->extent().u_range();
    if (!range.finite()) return;
    std::unique_ptr<curve> const profile = shape.u_param_line(0.0);
    QELvector const outwards = perpendicular_part(profile->eval_position(range.mid_pt()) - axis.point, axis.direction);
    radii = heights_of(*profile, range, plane(axis.point, outwards));
    heights = heights_of(*profile, range, ground);
  }

  // Both empty where they are not known.
  QELinterval radii, heights;
};

// A round cone about a direction, no wider than half of space, which parts what lies in it from what lies outside.
struct parting_cone {
  double rise_of(QELposition const& point) const {
    QELvector const way = point - tip;
    return way.len() > QELresabs ? dot(way, -axis) / way.len() : rim;
  }
  bool holds(QELposition const& point) const { return rise_of(point) <= rim; }

  QELposition tip;
  QELunit_vector axis;
  double rim;  // The least cosine from the axis, negated.
};

// None if no such cone holds just the second corner.
std::optional<parting_cone> cone_between(face_corner const& outside, face_corner const& inside) {
  auto const nearest = [](QELvector const& way, QELunit_vector const(&ends)[2]) {
    QELvector const along = ends[1] - ends[0];
    double const share = along.is_zero() ? 0.0 : dot(way - ends[0], along) / along.len_sq();
    return interpolate(std::clamp(share, 0.0, 1.0), ends[0], ends[1]);
  };
  QELvector gap = outside.ways[0] - inside.ways[0];
  for (int const i : {0, 1}) {
    for (QELvector const& other : {outside.ways[i] - nearest(outside.ways[i], inside.ways),
                                   nearest(inside.ways[i], outside.ways) - inside.ways[i]})
      if (other.len_sq() < gap.len_sq()) gap = other;
  }
  if (gap.is_zero(clear_rise)) return std::nullopt;
  QELunit_vector const up = normalise(gap);
  double const highest_inside = std::max(dot(inside.ways[0], up), dot(inside.ways[1], up));
  double const lowest_outside = std::min(dot(outside.ways[0], up), dot(outside.ways[1], up));
  double const rim = std::min(0.0, 0.5 * (highest_inside + lowest_outside));
  if (highest_inside > rim || lowest_outside < rim + clear_rise) return std::nullopt;
  return parting_cone{inside.leaving->start()->position(), -up, rim};
}

bool is_line_or_arc(curve const& path) { return CUR_is_straight(path) || CUR_is_ellipse(path); }

// Whether the curve keeps within the cone wherever it is in the region. An arc lies between its ends and the point
// where its end tangents meet. Of other curves, nothing tells once they are in the region.
bool keeps_within(curve const& path, QELinterval const& range, parting_cone const& cone, QELbox const& region,
                  int halvings) {
  if (!path.bound(range).overlaps(region, QELresabs)) return true;
  bool const arc = CUR_is_ellipse(path) && range.length() < QEL_HALF_PI;
  if (arc || CUR_is_straight(path)) {
    QELvector velocity[1];
    QELposition const start = path.evaluate(range.start_pt(), velocity);
    if (cone.holds(start) && cone.holds(path.eval_position(range.end_pt())) &&
        (!arc || cone.holds(start + std::tan(0.5 * range.length()) * velocity[0])))
      return true;
  }
  return halvings > 0 && keeps_within(path, {range.start_pt(), range.mid_pt()}, cone, region, halvings - 1) &&
         keeps_within(path, {range.mid_pt(), range.end_pt()}, cone, region, halvings - 1);
}

// A plane face fills a convex corner. Within the region, what its plane has outside the cone hangs together, so if no
// edge runs there, then nothing of the face is there.
bool keeps_within(FACE const* face, std::span<COEDGE* const> coedges, face_corner const& corner,
                  parting_cone const& cone, QELbox const& region) {
  constexpr int most_halvings = 6;
  plane const& own = as<plane>(face->geometry()->equation());
  double const turn = triple_product(corner.ways[0], corner.ways[1], own.normal);
  if ((face->sense() == FORWARD ? turn : -turn) <= 0.0) return false;
  return std::ranges::all_of(coedges, [&](COEDGE const* coedge) {
    EDGE const* const edge = coedge->edge();
    if (!edge->geometry()) return false;
    curve const& path = edge->geometry()->equation();
    bool const ends_in_region = region >> edge->start()->position() || region >> edge->end()->position();
    return (is_line_or_arc(path) || !ends_in_region) &&
           keeps_within(path, edge->curve_range(), cone, region, most_halvings);
  });
}

// Whether points all over the face pass a test. They are on straight lines in its domain that lead from a corner.
template <class Test>
bool lies_all(FACE const* face, face_corner const& corner, Test const& passes) {
  std::shared_ptr<face_domain const> const domain = domain_of(face);
  std::vector<boundary_piece> const& pieces = domain->pieces();
  auto const first = std::ranges::find(pieces, corner.leaving, &boundary_piece::coedge);
  if (first == pieces.end()) return false;
  QELpar_pos const foot = first->from.uv;
  for (boundary_piece const& piece : pieces) {
    QELpar_vec const way = piece.from.uv - foot, next = piece.to.uv - foot;
    if (domain->orientation() * (way.du * next.dv - way.dv * next.du) < -QELresmch) return false;
    if (way.is_zero(QELresmch)) continue;
    if (!passes(piece.from.position)) return false;
    for (double const share : {1.0 / 3.0, 2.0 / 3.0}) {
      if (!passes(domain->chart().geometry().eval_position(foot + share * way))) return false;
    }
  }
  return true;
}

}  // namespace

bool are_parted_at_corner(FACE const* first, FACE const* second) {
  bool const flat = SUR_is_plane(second->geometry()->equation());
  if (!flat && SUR_is_plane(first->geometry()->equation())) return are_parted_at_corner(second, first);
  QELbox const region = get_face_box(first);
  std::vector<COEDGE*> const own = coedges_of(first), others = coedges_by(second, region);
  auto const corners = only_common_corner(own, others);
  if (!corners) return false;
  auto const& [outer_corner, inner_corner] = *corners;
  std::optional<parting_cone> const cone = cone_between(outer_corner, inner_corner);
  if (!cone) return false;
  auto const is_inside = [&](QELposition const& point) { return cone->rise_of(point) <= cone->rim - clear_rise; };
  auto const is_outside = [&](QELposition const& point) { return cone->rise_of(point) >= cone->rim + clear_rise; };
  return (flat ? keeps_within(second, others, inner_corner, *cone, region)
               : lies_all(second, inner_corner, is_inside)) &&
         lies_all(first, outer_corner, is_outside);
}

bool are_parted_round_axis(FACE const* first, FACE const* second) {
  std::optional<axis_line> const axis = axis_of(first->geometry()->equation());
  std::optional<axis_line> const other = axis ? axis_of(second->geometry()->equation()) : std::nullopt;
  if (!other || !biparallel(axis->direction, other->direction) ||
      !perpendicular_part(other->point - axis->point, axis->direction).is_zero(QELresabs))
    return false;
  profile_extent const own(first, *axis), others(second, *axis);
  if (own.heights.empty() || others.heights.empty()) return false;
  return !own.radii.overlaps(others.radii, -QELresabs) || !own.heights.overlaps(others.heights, -QELresabs);
}

}  // namespace qel
