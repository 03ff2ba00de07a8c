#include "kernel/topology/src/parted_faces.hpp"

#include <cmath>

#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/numerics/direction_cap.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/src/edge_path.hpp"
#include "kernel/topology/src/plain_faces.hpp"

namespace qel {

namespace {

// The sine of the least angle at which a face must leave the plane, all the way from the corner. It turns by less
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

// Whether the curve keeps below the ground wherever it is in the region.
bool keeps_below(curve const& path, QELinterval const& range, plane const& ground, QELbox const& region, int halvings) {
  if (!path.bound(range).overlaps(region, QELresabs)) return true;
  if (heights_of(path, range, ground).end_pt() < QELresabs) return true;
  return halvings > 0 && keeps_below(path, {range.start_pt(), range.mid_pt()}, ground, region, halvings - 1) &&
         keeps_below(path, {range.mid_pt(), range.end_pt()}, ground, region, halvings - 1);
}

// A plane face leaves the ground at a convex corner. Within the region, what lies above the ground in its plane is
// convex, so if no edge runs there, then nothing of the face is there.
bool keeps_below(FACE const* face, std::span<COEDGE* const> coedges, face_corner const& corner, plane const& ground,
                 QELbox const& region) {
  constexpr int most_halvings = 6;
  plane const& own = as<plane>(face->geometry()->equation());
  double const turn = triple_product(corner.ways[0], corner.ways[1], own.normal);
  if ((face->sense() == FORWARD ? turn : -turn) <= 0.0) return false;
  return std::ranges::all_of(coedges, [&](COEDGE const* coedge) {
    EDGE const* const edge = coedge->edge();
    return edge->geometry() &&
           keeps_below(edge->geometry()->equation(), edge->curve_range(), ground, region, most_halvings);
  });
}

// Whether all the face lies in a wide cone that stands on the ground at the corner.
bool rises_from(FACE const* face, face_corner const& corner, plane const& ground) {
  std::shared_ptr<face_domain const> const domain = domain_of(face);
  std::vector<boundary_piece> const& pieces = domain->pieces();
  auto const first = std::ranges::find(pieces, corner.leaving, &boundary_piece::coedge);
  if (first == pieces.end()) return false;
  QELpar_pos const foot = first->from.uv;
  auto const is_in_cone = [&](QELposition const& point) {
    return ground.signed_distance(point) >= clear_rise * distance(point, ground.root_point);
  };
  for (boundary_piece const& piece : pieces) {
    QELpar_vec const way = piece.from.uv - foot, next = piece.to.uv - foot;
    if (domain->orientation() * (way.du * next.dv - way.dv * next.du) < -QELresmch) return false;
    if (way.is_zero(QELresmch)) continue;
    if (!is_in_cone(piece.from.position)) return false;
    for (double const share : {1.0 / 3.0, 2.0 / 3.0}) {
      if (!is_in_cone(domain->chart().geometry().eval_position(foot + share * way))) return false;
    }
  }
  return true;
}

}  // namespace

bool are_parted_at_corner(FACE const* first, FACE const* second) {
  if (!SUR_is_plane(second->geometry()->equation())) {
    return SUR_is_plane(first->geometry()->equation()) && are_parted_at_corner(second, first);
  }
  QELbox const region = get_face_box(first);
  std::vector<COEDGE*> const own = coedges_of(first), others = coedges_by(second, region);
  auto const corners = only_common_corner(own, others);
  if (!corners) return false;
  auto const& [above, below] = *corners;
  std::optional<QELunit_vector> const up =
      middle_of_cap({above.ways[0], above.ways[1], -below.ways[0], -below.ways[1]});
  auto const leaves_clearly = [&](QELunit_vector const& way) { return std::fabs(dot(*up, way)) > clear_rise; };
  if (!up || !std::ranges::all_of(above.ways, leaves_clearly) || !std::ranges::all_of(below.ways, leaves_clearly))
    return false;
  plane const ground(above.leaving->start()->position(), *up);
  return keeps_below(second, others, below, ground, region) && rises_from(first, above, ground);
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
