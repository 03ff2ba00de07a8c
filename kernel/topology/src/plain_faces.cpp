#include "kernel/topology/src/plain_faces.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/src/edge_path.hpp"

namespace qel {

namespace {

constexpr double least_size_in_tolerances = 1e4;
constexpr double least_turn = 1e-2;

double least_size() { return least_size_in_tolerances * QELresabs; }

bool is_exact(COEDGE const* coedge) {
  return coedge->edge()->geometry() && coedge->next() && edge_path(coedge).analytic() &&
         std::max(coedge->edge()->get_tolerance(), coedge->start()->get_tolerance()) <= QELresabs;
}

// The ellipse of a loop that is a whole one, or null.
ellipse const* whole_ellipse(LOOP const* loop) {
  COEDGE const* const coedge = loop->start();
  if (!coedge || coedge->next() != coedge || !is_exact(coedge)) return nullptr;
  auto const* const shape = as<ellipse>(&coedge->edge()->geometry()->equation());
  bool const whole = shape && coedge->param_range().length() > QEL_TWO_PI - QELresnor;
  return whole && shape->radius_ratio * shape->major_axis_length() > least_size() ? shape : nullptr;
}

QELunit_vector axis_along(COEDGE const* coedge, ellipse const& shape) {
  return coedge->sense() == coedge->edge()->sense() ? shape.normal : -shape.normal;
}

// Whether lines and arcs bend only to the left, seen from above, and once round in all: they are convex.
bool turns_left_once(LOOP const* loop, QELunit_vector const& up) {
  constexpr double rounding = 1e-9;
  if (ellipse const* const whole = whole_ellipse(loop)) return dot(axis_along(loop->start(), *whole), up) > 0.0;
  std::vector<COEDGE*> const ring = coedges_of(loop);
  if (ring.size() < 2 || !std::ranges::all_of(ring, is_exact)) return false;
  auto const turn = [&up](QELunit_vector const& from, QELunit_vector const& to) {
    return std::atan2(triple_product(from, to, up), dot(from, to));
  };
  QELunit_vector heading = edge_path(ring.back()).direction(ring.back()->param_range().end_pt());
  double turned = 0.0;
  for (COEDGE const* coedge : ring) {
    edge_path const path(coedge);
    if (distance(coedge->edge()->start_pos(), coedge->edge()->end_pos()) < least_size()) return false;
    QELunit_vector const start = path.direction(path.range().start_pt());
    double const corner = turn(heading, start);
    if ((corner < least_turn && std::fabs(corner) > rounding) || corner > QEL_PI - least_turn) return false;
    turned += corner;
    heading = start;
    if (path.straight()) continue;

    auto const* const arc = as<ellipse>(&coedge->edge()->geometry()->equation());
    if (!arc || dot(axis_along(coedge, *arc), up) < 0.0) return false;
    heading = path.direction(path.range().end_pt());
    double const bend = arc->circular() ? path.range().length() : turn(start, heading);
    if (bend < least_turn || (!arc->circular() && path.range().length() > QEL_PI - least_turn)) return false;
    turned += bend;
  }
  return std::fabs(turned - QEL_TWO_PI) < least_turn;
}

// Whether a box lies clearly within the chords of a convex loop.
bool holds(LOOP const* loop, QELunit_vector const& up, QELbox const& box) {
  ellipse const* const whole = whole_ellipse(loop);
  auto const holds_corner = [&](QELposition const& corner) {
    if (whole) {
      QELvector const out = perpendicular_part(corner - whole->centre, up);
      return out.len() < whole->radius_ratio * whole->major_axis_length() - least_size();
    }
    return std::ranges::all_of(coedges_of(loop), [&](COEDGE const* coedge) {
      QELposition const from = coedge->start()->position();
      QELunit_vector const inwards = normalise(cross(up, coedge->end()->position() - from));
      return dot(corner - from, inwards) > least_size();
    });
  };
  for (int i = 0; i < QELbox::corner_count; ++i) {
    if (!holds_corner(box.corner(i))) return false;
  }
  return true;
}

bool is_plain_on_plane(FACE const* face, plane const& shape) {
  constexpr std::size_t most_loops = 6;
  QELunit_vector const up = face->sense() == FORWARD ? shape.normal : -shape.normal;
  std::vector<LOOP*> const loops = loops_of(face);
  if (loops.empty() || loops.size() > most_loops) return false;
  auto const outer = std::ranges::find_if(loops, [&](LOOP const* loop) { return turns_left_once(loop, up); });
  if (outer == loops.end()) return false;
  std::vector<QELbox> holes;
  for (LOOP const* loop : loops) {
    if (loop == *outer) continue;
    QELbox const box = get_loop_box(loop);
    auto const meets = [&](QELbox const& other) { return other.overlaps(box, least_size()); };
    if (!turns_left_once(loop, -up) || !holds(*outer, up, box) || std::ranges::any_of(holes, meets)) return false;
    holes.push_back(box);
  }
  return true;
}

// One of the circles of a surface of revolution, with the way to the left of its coedge.
struct latitude {
  latitude(LOOP const* loop, QELposition const& centre, QELunit_vector const& axis) {
    ellipse const* const whole = whole_ellipse(loop);
    if (!whole || !whole->circular() || !parallel(whole->normal, axis, QELresnor)) return;
    QELvector const off = whole->centre - centre;
    if (!perpendicular_part(off, axis).is_zero(QELresabs)) return;
    COEDGE const* const coedge = loop->start();
    height = dot(off, axis);
    point = coedge->start()->position();
    left = cross(coedge_param_norm(coedge, coedge->start_param()), coedge_param_dir(coedge, coedge->start_param()));
    exact = true;
  }

  bool exact = false;
  double height = 0.0;
  QELposition point;
  QELvector left;
};

bool is_band_on_cone(FACE const* face, cone const& shape) {
  if (!shape.circular()) return false;
  QELunit_vector const& axis = shape.base.normal;
  latitude const a(face->loop(), shape.base.centre, axis), b(face->loop()->next(), shape.base.centre, axis);
  if (!a.exact || !b.exact || std::fabs(a.height - b.height) < least_size()) return false;
  if (!shape.cylinder()) {
    double const apex = dot(shape.get_apex() - shape.base.centre, axis);
    if ((a.height - apex) * (b.height - apex) <= 0.0) return false;
  }
  double const upwards = a.height < b.height ? 1.0 : -1.0;
  return upwards * dot(a.left, axis) > 0.0 && upwards * dot(b.left, axis) < 0.0;
}

bool is_band_on_torus(FACE const* face, torus const& shape) {
  if (shape.degenerate()) return false;
  latitude const a(face->loop(), shape.centre, shape.normal), b(face->loop()->next(), shape.centre, shape.normal);
  if (!a.exact || !b.exact) return false;
  // Where a latitude crosses the tube's section, and whether left is anticlockwise there.
  auto const section = [&](latitude const& at) {
    QELvector const off = at.point - shape.centre;
    return QELpar_vec(perpendicular_part(off, shape.normal).len() - shape.major_radius, at.height);
  };
  auto const anticlockwise = [&](latitude const& at) {
    QELunit_vector const out = normalise(perpendicular_part(at.point - shape.centre, shape.normal));
    QELpar_vec const place = section(at);
    return place.du * dot(at.left, shape.normal) - place.dv * dot(at.left, out) > 0.0;
  };
  return (section(a) - section(b)).len() > least_size() && anticlockwise(a) != anticlockwise(b);
}

}  // namespace

bool is_plainly_sound(FACE const* face) {
  surface const* const shape = surface_or_null(face);
  if (!shape || !face->loop()) return false;
  if (SUR_is_plane(*shape)) return is_plain_on_plane(face, as<plane>(*shape));
  if (!face->loop()->next() || face->loop()->next()->next()) return false;
  if (SUR_is_cone(*shape)) return is_band_on_cone(face, as<cone>(*shape));
  return SUR_is_torus(*shape) && is_band_on_torus(face, as<torus>(*shape));
}

}  // namespace qel
