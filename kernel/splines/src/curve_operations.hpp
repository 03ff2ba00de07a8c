// The constructions that are the same in two and three dimensions. Private to this module.
#pragma once

#include <algorithm>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "kernel/splines/src/spline_rows.hpp"

namespace qel {

// Builds, fits, evaluates, splits and joins curves through templates, so that one body serves both
// dimensions. The builders shape plain arrays of points, parameters and knots and hand them to the
// curve constructor or the bspline routines. Ownership passes by unique_ptr, and a null curve is
// accepted everywhere but in evaluation, where required raises an error. Of the two flags taken
// here periodic outranks closed, so a curve flagged both ways is PERIODIC.
inline closed_forms form_from_flags(bool closed, bool periodic) { return periodic ? PERIODIC : closed ? CLOSED : OPEN; }

template <class Curve>
std::unique_ptr<Curve> copy_of(Curve const* curve) {
  return curve ? std::make_unique<Curve>(*curve) : nullptr;
}

template <class Curve>
std::size_t size_of(Curve const* curve) {
  return curve ? sizeof(Curve) + (curve->knots().size() + curve->spline().coefficients().size()) * sizeof(double) : 0;
}

template <class Curve, class Point>
std::unique_ptr<Curve> line_between(Point const& start, Point const& end, QELinterval const& range) {
  Point const points[] = {start, end};
  // The constructor is given points + degree - 1 knots: two here for degree 1, and four for the
  // three points of the conic below.
  double const knots[] = {range.start_pt(), range.end_pt()};
  return std::make_unique<Curve>(1, points, std::span<double const>(), knots);
}

template <class Curve, class Point>
std::unique_ptr<Curve> rho_conic(Point const& start, Point const& apex, Point const& end, double rho) {
  // At 0 and 1 the conic is the chord and the corner, which only a weight of zero or infinity would reach.
  constexpr double margin = 1e-8;
  // Written as a negated test so that NaN is refused too; std::clamp would let it through.
  if (!(rho >= 0.0 && rho <= 1.0)) sys_error(SPLINE_BAD_WEIGHT);
  rho = std::clamp(rho, margin, 1.0 - margin);
  Point const points[] = {start, apex, end};
  // A rho of 0.75 gives a middle weight of 3, and 0.5 gives 1. Three equal weights make a plain
  // parabola, so they are then left out.
  double const weights[] = {1.0, rho / (1.0 - rho), 1.0};
  double const knots[] = {0.0, 0.0, 1.0, 1.0};
  return std::make_unique<Curve>(2, points, std::span<double const>(weights, rho == 0.5 ? 0 : 3), knots);
}

// Points that repeat the one before are dropped. A zero end derivative is free.
template <class Curve, class Point, class Vector>
std::unique_ptr<Curve> chord_length_cubic(std::span<Point const> points, Vector const& start, Vector const& end,
                                          bool periodic) {
  constexpr int width = Curve::dimension;
  std::vector<Point> kept;
  std::vector<double> params;
  for (Point const& point : points) {
    // Measured from the last point kept, not the last one seen, so a run of tiny steps still
    // yields a point once it adds up. Parameters therefore rise strictly: points at 0, 0, 3 and 5
    // on a line get 0, 3 and 5.
    double const chord = kept.empty() ? 0.0 : (point - kept.back()).len();
    if (!kept.empty() && chord <= spline_knot_tolerance) continue;
    params.push_back(params.empty() ? 0.0 : params.back() + chord);
    kept.push_back(point);
  }
  if (kept.size() < 2) return nullptr;
  double start_row[width], end_row[width];
  store(start, start_row);
  store(end, end_row);
  std::span<double const> const first(start_row, start.len() > 0.0 ? width : 0);
  std::span<double const> const last(end_row, end.len() > 0.0 ? width : 0);
  bool const closed = kept.size() > 2 && (kept.back() - kept.front()).len() <= QELresabs;
  // One given end derivative is enough to turn wrapping off, even for closed points.
  bool const wraps = periodic && closed && first.empty() && last.empty();
  return std::make_unique<Curve>(interpolating_bspline(width, params, rows_of<Point>(kept), first, last, wraps),
                                 closed ? CLOSURE_UNSET : OPEN);
}

template <class Curve, class Sampler>
std::unique_ptr<Curve> fitted_cubic(Sampler const& sample, QELinterval const& range, double tol,
                                    std::span<double const> breaks, double* achieved) {
  bspline_fit_request request;
  request.width = Curve::dimension;
  // Twice the width is written for a sample: the point first, then the derivative.
  request.sample = [&](double t, int side, double* rows) {
    typename Curve::point_type point;
    typename Curve::vector_type derivative;
    sample(t, side, point, derivative);
    store(point, rows);
    store(derivative, rows + Curve::dimension);
  };
  request.seeds = {range.start_pt(), range.mid_pt(), range.end_pt()};
  request.breaks.assign(breaks.begin(), breaks.end());
  request.tolerance = tol;
  request.max_spans = 512;
  return std::make_unique<Curve>(fit_bspline(request, achieved));
}

template <class Curve, class Point, class Vector>
void evaluate_into(Curve const* curve, double t, Point& position, Vector* first, Vector* second) {
  Vector derivatives[2];
  position = required(curve).evaluate(t, std::span(derivatives, second ? 2 : first ? 1 : 0));
  if (first) *first = derivatives[0];
  if (second) *second = derivatives[1];
}

// A periodic curve is split at the same point of whichever turn t lies in.
template <class Curve>
std::unique_ptr<Curve> split_off_front(std::unique_ptr<Curve>& curve, double t) {
  if (!curve) return nullptr;
  double const start = curve->spline().start();
  double const end = curve->spline().end();
  // Parameters within tolerance of the ends are left alone, as wrapping could turn the end into
  // the start. On a range from 0 to 10, 23 becomes 3.
  if (curve->periodic() && (t < start - spline_knot_tolerance || t > end + spline_knot_tolerance)) {
    wrap_parameter(t, start, end, 0);
  }
  if (t <= start + spline_knot_tolerance) return nullptr;
  // At the end the whole curve is the front and the caller's pointer is left null. At the start it
  // is the other way round: no front, and the curve untouched.
  if (t >= end - spline_knot_tolerance) return std::move(curve);
  auto front = std::make_unique<Curve>(curve->spline().subset(start, t));
  *curve = Curve(curve->spline().subset(t, end));
  return front;
}

template <class Curve>
std::unique_ptr<Curve> joined(std::unique_ptr<Curve> first, std::unique_ptr<Curve> second) {
  if (!first) return second;
  if (second) first->append(std::move(*second));
  return first;
}

}  // namespace qel
