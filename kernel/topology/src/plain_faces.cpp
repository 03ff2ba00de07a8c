/*
 * Tells from corners, directions and angles alone that a face of simple shape is sound.
 * is_plainly_sound picks the test by the surface: convex outlines with holes on a plane, bands
 * between two circles on a cone or torus, right-angled patches on a cylinder or torus, polygons of
 * great circles on a sphere. The tests ask for exact edges, and for sizes and turns well above
 * rounding, so false means no more than that nothing could be told. plain_extent builds on a yes
 * to read off the parameter range on a torus.
 */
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

// Looks at the start vertex alone, since the end of a coedge is the start of the next; asked of a
// whole ring, it covers each vertex.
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

// The side from which the coedge is seen to run anticlockwise. Equal senses mean that it runs with
// the curve, as two reversals cancel out.
QELunit_vector axis_along(COEDGE const* coedge, ellipse const& shape) {
  return coedge->sense() == coedge->edge()->sense() ? shape.normal : -shape.normal;
}

bool is_long_enough(COEDGE const* coedge) {
  return distance(coedge->edge()->start_pos(), coedge->edge()->end_pos()) > least_size();
}

// Left is positive, up to half a turn either way: from x to y with z up gives a quarter turn.
double turn_about(QELunit_vector const& up, QELunit_vector const& from, QELunit_vector const& to) {
  return std::atan2(triple_product(from, to, up), dot(from, to));
}

enum class bends { to_the_left, either_way };

// Whether lines and arcs turn to the left, seen from above, once round in all.
bool turns_once(LOOP const* loop, QELunit_vector const& up, bends allowed) {
  constexpr double rounding = 1e-9;
  if (ellipse const* const whole = whole_ellipse(loop)) return dot(axis_along(loop->start(), *whole), up) > 0.0;
  std::vector<COEDGE*> const ring = coedges_of(loop);
  if (ring.size() < 2 || !std::ranges::all_of(ring, is_exact)) return false;
  // Starts from the end of the last coedge, so that the corner where the ring begins is counted
  // too.
  QELunit_vector heading = edge_path(ring.back()).direction(ring.back()->param_range().end_pt());
  double turned = 0.0;
  for (COEDGE const* coedge : ring) {
    if (!is_long_enough(coedge)) return false;
    edge_path const path(coedge);
    QELunit_vector const start = path.direction(path.range().start_pt());
    double const corner = turn_about(up, heading, start);
    bool const smooth = std::fabs(corner) < rounding;
    // Near half a turn the sign of a corner hangs on rounding, and the wrong one would put the
    // total out by a whole turn.
    if (!smooth && (std::fabs(corner) < least_turn || std::fabs(corner) > QEL_PI - least_turn)) return false;
    turned += corner;
    heading = start;
    double bend = 0.0;
    if (!path.straight()) {
      auto const* const arc = as<ellipse>(&coedge->edge()->geometry()->equation());
      // turn_about cannot tell more than half a turn, so a longer piece of an ellipse is refused.
      // For a circle the parameter length serves: three quarters round to the left count as 4.71,
      // where the headings alone would give -1.57.
      if (!arc || (!arc->circular() && path.range().length() > QEL_PI - least_turn)) return false;
      heading = path.direction(path.range().end_pt());
      bend = arc->circular() ? std::copysign(path.range().length(), dot(axis_along(coedge, *arc), up))
                             : turn_about(up, start, heading);
      turned += bend;
    }
    if (allowed == bends::to_the_left && ((!smooth && corner < 0.0) || bend < 0.0)) return false;
  }
  // The corners of a square add up to 2 pi, a figure of eight to 0, two rounds to 4 pi. If all
  // bends are to the left as well, once round means convex.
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
    // An arc of a convex loop bulges out beyond its chord, so the chords err on the strict side.
    // Two half circles have the same chord, run both ways, and so hold nothing.
    return std::ranges::all_of(coedges_of(loop), [&](COEDGE const* coedge) {
      QELposition const from = coedge->start()->position();
      QELunit_vector const inwards = normalise(cross(up, coedge->end()->position() - from));
      return dot(corner - from, inwards) > least_size();
    });
  };
  // As the region is convex, the corners are enough. They may lie off the plane, since both
  // measures leave out the height along up.
  for (int i = 0; i < QELbox::corner_count; ++i) {
    if (!holds_corner(box.corner(i))) return false;
  }
  return true;
}

QELunit_vector outward_normal(FACE const* face, plane const& shape) {
  return face->sense() == FORWARD ? shape.normal : -shape.normal;
}

bool is_plain_on_plane(FACE const* face, plane const& shape) {
  constexpr std::size_t most_loops = 6;
  if (many_loops_of(face)) return false;
  QELunit_vector const up = outward_normal(face, shape);
  std::vector<LOOP*> const loops = loops_of(face);
  if (loops.empty() || loops.size() > most_loops) return false;
  // The outer loop may stand anywhere in the list. A second one that turns left about this normal
  // fails below, where holes must turn the other way.
  auto const outer =
      std::ranges::find_if(loops, [&](LOOP const* loop) { return turns_once(loop, up, bends::to_the_left); });
  if (outer == loops.end()) return false;
  std::vector<QELbox> holes;
  for (LOOP const* loop : loops) {
    if (loop == *outer) continue;
    QELbox const box = get_loop_box(loop);
    auto const meets = [&](QELbox const& other) { return other.overlaps(box, least_size()); };
    if (!turns_once(loop, -up, bends::to_the_left) || !holds(*outer, up, box) || std::ranges::any_of(holes, meets))
      return false;
    holes.push_back(box);
  }
  return true;
}

// One of the circles of a surface of revolution, with the way to the left of its coedge.
struct latitude {
  // After an early return exact is still false and the other fields mean nothing, so look at exact
  // first.
  latitude(LOOP const* loop, QELposition const& centre, QELunit_vector const& axis) {
    ellipse const* const whole = whole_ellipse(loop);
    if (!whole || !whole->circular() || !biparallel(whole->normal, axis)) return;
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
  // The band must not run through the apex. With the apex at 3, heights 2 and 5 give -1 times 2
  // and are refused, while 4 and 5 pass.
  if (!shape.cylinder()) {
    double const apex = dot(shape.get_apex() - shape.base.centre, axis);
    if ((a.height - apex) * (b.height - apex) <= 0.0) return false;
  }
  // The face lies to the left of its coedges, so it is the band between the circles if left goes
  // up at the lower one and down at the upper.
  double const upwards = a.height < b.height ? 1.0 : -1.0;
  return upwards * dot(a.left, axis) > 0.0 && upwards * dot(b.left, axis) < 0.0;
}

bool is_band_on_torus(FACE const* face, torus const& shape) {
  latitude const a(face->loop(), shape.centre, shape.normal), b(face->loop()->next(), shape.centre, shape.normal);
  if (!a.exact || !b.exact) return false;
  // Where a latitude crosses the tube's section, and whether left is anticlockwise there.
  auto const section = [&](latitude const& at) {
    QELvector const off = at.point - shape.centre;
    // Measured from the centre of the tube: first the way out from the axis, then the height.
    return QELpar_vec(perpendicular_part(off, shape.normal).len() - shape.major_radius, at.height);
  };
  auto const anticlockwise = [&](latitude const& at) {
    QELunit_vector const out = normalise(perpendicular_part(at.point - shape.centre, shape.normal));
    QELpar_vec const place = section(at);
    return place.du * dot(at.left, shape.normal) - place.dv * dot(at.left, out) > 0.0;
  };
  // Two latitudes cut a torus into two bands, and opposite turns mean that both have the same one
  // on their left. Their heights may agree, as those of the inner and outer equators do.
  return (section(a) - section(b)).len() > least_size() && anticlockwise(a) != anticlockwise(b);
}

// Whether four stretches of latitudes and meridians, in turn, each go off to the left of the last. In the parameters
// they are a rectangle.
bool is_patch(FACE const* face, QELunit_vector const& axis) {
  constexpr double rounding = 1e-6;
  std::vector<COEDGE*> const ring = coedges_of(face->loop());
  if (ring.size() != 4 || !std::ranges::all_of(ring, is_exact)) return false;
  COEDGE const* before = ring.back();
  int latitudes = 0;
  for (std::size_t i = 0; i < ring.size(); ++i) {
    COEDGE const* const coedge = ring[i];
    auto const* const arc = as<ellipse>(&coedge->edge()->geometry()->equation());
    bool const along = arc && biparallel(arc->normal, axis);
    // A meridian is a line on a cylinder and a circle on a torus. For a slanting edge both flags
    // are false, which the next test refuses.
    bool const up = arc ? std::fabs(dot(arc->normal, axis)) < rounding
                        : biparallel(edge_path(coedge).direction(coedge->start_param()), axis);
    if (!is_long_enough(coedge) || along == up || (arc && !arc->circular())) return false;
    if (arc && coedge->param_range().length() > QEL_TWO_PI - least_turn) return false;
    // One bit for each place in the ring: 0b0101 has latitudes at 0 and 2 and meridians at 1 and
    // 3.
    if (along) latitudes |= 1 << i;
    double const corner =
        turn_about(coedge_param_norm(coedge, coedge->start_param()), coedge_param_dir(before, before->end_param()),
                   coedge_param_dir(coedge, coedge->start_param()));
    if (std::fabs(corner - 0.5 * QEL_PI) > rounding) return false;
    before = coedge;
  }
  return latitudes == 0b0101 || latitudes == 0b1010;
}

}  // namespace

std::optional<QELpar_box> plain_extent(FACE const* face) {
  surface const* const shape = surface_or_null(face);
  // A torus face that passes has circles for edges, exactly two of them latitudes; the casts and
  // both searches below rely on that.
  if (!shape || !SUR_is_torus(*shape) || !is_plainly_sound(face)) return std::nullopt;
  auto const& ring = as<torus>(*shape);
  auto const is_latitude = [&](COEDGE const* coedge) {
    return biparallel(as<ellipse>(coedge->edge()->geometry()->equation()).normal, ring.normal);
  };
  std::vector<COEDGE*> const coedges = coedges_of(face);
  auto const first = std::ranges::find_if(coedges, is_latitude);
  auto const second = std::find_if(first + 1, coedges.end(), is_latitude);
  auto const uv_of = [&](COEDGE const* coedge) { return ring.find_foot(coedge->start()->position()).uv; };
  QELpar_pos const from = uv_of(*first), across = uv_of(*second);
  surface_derivs const at = ring.eval_derivs(from, 1);
  QELunit_vector const along = coedge_param_dir(*first, (*first)->start_param());
  QELunit_vector const left = normalise(cross(coedge_param_norm(*first, (*first)->start_param()), along));

  // Runs on from a value, up or down, by a distance that is less than a turn.
  auto const stretch = [](double start, double length, double sense) {
    return sense > 0.0 ? QELinterval(start, start + length) : QELinterval(start - length, start);
  };
  // The face runs from the first latitude to the second on the side to which left points. Rising
  // from 3 to -3 gives a gap of -6, which a turn makes 0.28, so u runs from 3 to 3.28, on past the
  // seam.
  double const rising = dot(left, at.Su()), gap = rising > 0.0 ? across.u - from.u : from.u - across.u;
  QELinterval const u = stretch(from.u, gap < 0.0 ? gap + QEL_TWO_PI : gap, rising);
  // The parameter of a circle is its angle, so its length is the stretch in v; a band gets a whole
  // turn.
  QELinterval const v = stretch(from.v, (*first)->param_range().length(), dot(along, at.Sv()));
  return QELpar_box(u, v);
}

// Answers, in the order of the ring, the inward normals of the planes through the centre that
// bound the face, or nothing if it is no convex polygon of great circles. An octant gives three at
// right angles.
std::vector<QELunit_vector> plain_sides_on_sphere(FACE const* face) {
  surface const* const shape = surface_or_null(face);
  if (!shape || !SUR_is_sphere(*shape) || !face->loop() || face->loop()->next()) return {};
  QELposition const& centre = as<sphere>(*shape).centre;
  std::vector<COEDGE*> const ring = coedges_of(face->loop());
  if (ring.size() < 3 || !std::ranges::all_of(ring, is_exact)) return {};
  std::vector<QELunit_vector> sides;
  for (COEDGE const* coedge : ring) {
    auto const* const arc = as<ellipse>(&coedge->edge()->geometry()->equation());
    if (!arc || !arc->circular() || !same_point(arc->centre, centre) || !is_long_enough(coedge) ||
        coedge->param_range().length() > QEL_PI - least_turn)
      return {};
    double const t = coedge->start_param();
    sides.push_back(normalise(cross(coedge_param_norm(coedge, t), coedge_param_dir(coedge, t))));
    for (COEDGE const* other : ring) {
      // These two corners are the ends of the side itself and lie in its plane, at distance 0.
      if (other == coedge || other == coedge->next()) continue;
      if (dot(other->start()->position() - centre, sides.back()) < least_size()) return {};
    }
  }
  return sides;
}

// The outline may have dents, so do not take a yes to mean that it is convex.
bool runs_once_round(FACE const* face) {
  surface const* const shape = surface_or_null(face);
  return shape && SUR_is_plane(*shape) && face->loop() && !face->loop()->next() &&
         turns_once(face->loop(), outward_normal(face, as<plane>(*shape)), bends::either_way);
}

bool is_plainly_sound(FACE const* face) {
  surface const* const shape = surface_or_null(face);
  if (!shape || !face->loop()) return false;
  if (SUR_is_plane(*shape)) return is_plain_on_plane(face, as<plane>(*shape));
  bool const one_loop = !face->loop()->next();
  if (!one_loop && face->loop()->next()->next()) return false;
  if (SUR_is_cone(*shape)) {
    auto const& sides = as<cone>(*shape);
    // On a cone that is no cylinder the straight edges slant to the axis and is_patch could not
    // take them for meridians, so one loop is accepted on a cylinder alone.
    return one_loop ? sides.cylinder() && sides.circular() && is_patch(face, sides.base.normal)
                    : is_band_on_cone(face, sides);
  }
  if (SUR_is_sphere(*shape)) return !plain_sides_on_sphere(face).empty();
  if (!SUR_is_torus(*shape) || as<torus>(*shape).degenerate()) return false;
  auto const& ring = as<torus>(*shape);
  return one_loop ? is_patch(face, ring.normal) : is_band_on_torus(face, ring);
}

}  // namespace qel
