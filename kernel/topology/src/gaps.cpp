#include "kernel/topology/src/gaps.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "kernel/blend_surfaces/spring_int_cur.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/topology/src/edge_path.hpp"
#include "kernel/topology/surface_chart.hpp"

namespace qel {

namespace {

constexpr int samples_per_span = 4;
constexpr int fewest_samples = 8;
constexpr int refinements = 8;

double negligible_gap() { return 0.1 * QELresabs; }

bool is_same_spline(surface const& a, surface const& b) {
  return SUR_is_spline(a) && SUR_is_spline(b) && spl_sur_of<spl_sur>(a) == spl_sur_of<spl_sur>(b);
}

// A curve that is drawn in the parameters of a surface cannot leave it.
bool is_drawn_on(surface const& shape, curve const& path) {
  if (!SUR_is_spline(shape) || !CUR_is_intcurve(path)) return false;
  auto const* const drawn = as<intcurve>(path).definition_as<par_int_cur>();
  return drawn && is_same_spline(drawn->defining_surface(), shape);
}

// Each point of an intersection is solved for on both of its surfaces, and each point of a spring as the contact of a
// ball with its support. So only a few need be looked at.
bool is_solved_on(surface const& shape, curve const& path) {
  if (!CUR_is_intcurve(path)) return false;
  if (auto const* const spring = as<intcurve>(path).definition_as<spring_int_cur>()) {
    surface const* const support = spring->surf(1);
    return support && on_one_surface(*support, shape);
  }
  auto const* const crossing = as<intcurve>(path).definition_as<surf_int_cur>();
  auto const is_tangent = [](tangent_end const& end) { return end.reach > 0.0; };
  if (!crossing || std::ranges::any_of(crossing->tangent_ends(), is_tangent)) return false;
  return std::ranges::any_of(std::array{0, 1}, [&](int side) {
    return crossing->offset(side) == 0.0 && on_one_surface(*crossing->surf(side), shape);
  });
}

// How far the length of centre + a cos t + b sin t strays from a radius, at most.
double most_off_radius(QELvector const& centre, QELvector const& a, QELvector const& b, double radius) {
  double const mean = centre.len_sq() + 0.5 * (a.len_sq() + b.len_sq()) - radius * radius;
  double const once = 2.0 * std::hypot(dot(centre, a), dot(centre, b));
  double const twice = std::hypot(0.5 * (a.len_sq() - b.len_sq()), dot(a, b));
  return (std::fabs(mean) + once + twice) / radius;
}

// The same for a circle and a torus, from the one of the torus's own circles, round its tube, that is nearest.
double most_off_tube(torus const& shape, ellipse const& circle) {
  QELunit_vector const out = normalise(perpendicular_part(circle.centre - shape.centre, shape.normal));
  QELposition const middle = shape.centre + shape.major_radius * out;
  double const radius = circle.major_axis_length();
  double const lean = cross(circle.normal, cross(shape.normal, out)).len();
  return distance(circle.centre, middle) + std::fabs(radius - std::fabs(shape.minor_radius)) + radius * lean;
}

// How far an ellipse, or a line within a range, strays from a plain surface at most. Of other kinds that is not so
// easily told.
double most_off_surface(surface const& shape, curve const& path, QELinterval const& range) {
  bool const tube = SUR_is_cone(shape) && as<cone>(shape).cylinder() && as<cone>(shape).base.circular();
  if (CUR_is_straight(path) && tube) {
    ellipse const& base = as<cone>(shape).base;
    QELvector const drift = perpendicular_part(path.eval_deriv(range.start_pt()), base.normal);
    QELvector const start = perpendicular_part(path.eval_position(range.start_pt()) - base.centre, base.normal);
    return std::fabs(start.len() - base.major_axis_length()) + range.length() * drift.len();
  }
  if (!CUR_is_ellipse(path)) return d3_large_value;
  auto const& arc = as<ellipse>(path);
  QELvector const minor = arc.minor_axis();
  if (SUR_is_plane(shape)) {
    auto const& flat = as<plane>(shape);
    return std::fabs(flat.signed_distance(arc.centre)) +
           std::hypot(dot(arc.major_axis, flat.normal), dot(minor, flat.normal));
  }
  if (SUR_is_sphere(shape)) {
    auto const& ball = as<sphere>(shape);
    return most_off_radius(arc.centre - ball.centre, arc.major_axis, minor, std::fabs(ball.radius));
  }
  if (SUR_is_torus(shape) && !as<torus>(shape).degenerate() && arc.circular())
    return most_off_tube(as<torus>(shape), arc);
  if (!tube) return d3_large_value;
  ellipse const& base = as<cone>(shape).base;
  auto const across = [&](QELvector const& v) { return perpendicular_part(v, base.normal); };
  return most_off_radius(across(arc.centre - base.centre), across(arc.major_axis), across(minor),
                         base.major_axis_length());
}

}  // namespace

bool on_one_surface(surface const& a, surface const& b) {
  return is_same_spline(a, b) || same_surfaces(a, /*first_reversed=*/false, b, /*second_reversed=*/false) ||
         same_surfaces(a, /*first_reversed=*/false, b, /*second_reversed=*/true);
}

bool is_circle_round(surface const& shape, curve const& path) {
  if (!CUR_is_ellipse(path) || !as<ellipse>(path).circular()) return false;
  auto const& circle = as<ellipse>(path);
  auto const has_axis_through = [&](QELposition const& point) {
    return perpendicular_part(point - circle.centre, circle.normal).is_zero(0.01 * QELresabs);
  };
  if (SUR_is_plane(shape)) return biparallel(as<plane>(shape).normal, circle.normal);
  if (SUR_is_sphere(shape)) return has_axis_through(as<sphere>(shape).centre);
  if (SUR_is_cone(shape)) {
    ellipse const& base = as<cone>(shape).base;
    return base.circular() && biparallel(base.normal, circle.normal) && has_axis_through(base.centre);
  }
  return SUR_is_torus(shape) && biparallel(as<torus>(shape).normal, circle.normal) &&
         has_axis_through(as<torus>(shape).centre);
}

gap widest_gap_to_face(COEDGE const* coedge) {
  surface const* shape = surface_or_null(coedge->face());
  edge_path const path(coedge);
  if (!shape || !path.has_curve() || is_drawn_on(*shape, coedge->edge()->geometry()->equation())) return {};
  curve const& equation = coedge->edge()->geometry()->equation();
  if (double const most = most_off_surface(*shape, equation, coedge->edge()->curve_range()); most < negligible_gap())
    return {most, path.position(path.range().start_pt())};
  surface_chart const chart(*shape);
  uv_guide const guide(coedge, *shape);

  gap widest;
  double widest_t = path.range().start_pt();
  std::optional<QELpar_pos> last, widest_uv;
  auto const measure = [&](double t) {
    QELposition const point = path.position(t);
    std::optional<QELpar_pos> guess = guide.at(t);
    if (!guess) guess = last;
    // The edge's own tolerance is what this may be measuring, so it cannot say how far is too far.
    surface_chart::foot const foot =
        chart.project(point, guess ? &*guess : nullptr, std::max(QELresabs, 2.0 * widest.width));
    last = foot.uv;
    if (double const width = distance(point, foot.position); !(width <= widest.width)) {
      widest = {width, point};
      widest_t = t;
      widest_uv = foot.uv;
    }
  };

  bool const linear = chart.planar() && CUR_is_straight(equation);
  if (is_circle_round(*shape, equation)) {
    measure(path.range().start_pt());
    if (2.0 * widest.width < negligible_gap()) return widest;
  }
  // The distance from a cone or a sphere is convex along a line, so that three points bound it on both sides.
  if (CUR_is_straight(equation) && (SUR_is_cone(*shape) || SUR_is_sphere(*shape))) {
    constexpr double worst_between = 3.0;
    for (double const share : {0.0, 0.5, 1.0}) measure(path.range().interpolate(share));
    if (worst_between * widest.width < negligible_gap()) return widest;
  }
  bool const solved = !linear && is_solved_on(*shape, equation);
  int const wanted = solved ? fewest_samples : std::max(fewest_samples, samples_per_span * path.span_count());
  int const samples = linear ? 1 : wanted + 1;
  for (int i = 0; i <= samples; ++i) measure(path.division(i, samples));
  if (linear || widest.width < negligible_gap()) return widest;

  double step = path.range().length() / samples;
  for (int i = 0; i < refinements; ++i) {
    step *= 0.5;
    last = widest_uv;
    for (double const t : {widest_t - step, widest_t + step}) measure(path.range().clamp(t));
  }
  return widest;
}

double gap_to_edge_end(VERTEX const* vertex, EDGE const* edge) {
  if (!edge->geometry() || !has_point(vertex)) return 0.0;
  edge_path const path(edge);
  double width = 0.0;
  if (edge->start() == vertex) width = distance(vertex->position(), path.position(path.range().start_pt()));
  if (edge->end() == vertex)
    width = std::max(width, distance(vertex->position(), path.position(path.range().end_pt())));
  return width;
}

double gap_from_start_to_face(COEDGE const* coedge) {
  surface const* shape = surface_or_null(coedge->face());
  if (!shape || !has_point(coedge->start())) return 0.0;
  QELposition const& point = coedge->start()->position();
  std::optional<QELpar_pos> const guess = uv_guide(coedge, *shape).at(coedge->start_param());
  return distance(point, surface_chart(*shape).project(point, guess ? &*guess : nullptr, QELresabs).position);
}

}  // namespace qel
