/*
 * Fits splines to curves in space and to their feet on surfaces, and checks curves and surfaces
 * for folds and self-crossings by sampling. The fitting functions choose the range, breaks and
 * tolerance and leave the approximation to bs3_curve_fit and fit_feet, after bs3_curve_make_cur
 * has tried the forms that need no fit. check_curve_ok narrows down pairs of chords with boxes
 * before crosses_near settles each by iteration.
 */
#include "kernel/geometry/curve_fit.hpp"

#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/bounded_curve.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/src/curve_on_surface.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

// Whether Newton's method, started from two parameters, finds one point at two different ones.
bool crosses_near(curve const& shape, QELinterval const& range, double s, double t, double least_apart) {
  constexpr int max_iterations = 12;
  for (int iteration = 0; iteration < max_iterations; ++iteration) {
    QELvector ds[1], dt[1];
    QELposition const p = shape.evaluate(s, ds), q = shape.evaluate(t, dt);
    // Meeting at nearly one parameter is no crossing, nor is meeting at the seam of a closed
    // curve. Over a range of 10 with least_apart 0.1, parameters 0.02 and 9.98 differ by more than
    // 9.9 and count as the seam.
    if (p == q)
      return std::fabs(t - s) > least_apart && !(shape.closed() && std::fabs(t - s) > range.length() - least_apart);
    QELposition on_first, on_second;
    closest_points(p, normalise(ds[0]), q, normalise(dt[0]), on_first, on_second);
    // Both parameters move to where the two tangent lines come closest; dividing by the squared
    // speed turns that distance into a parameter step.
    s = range.clamp(s + dot(on_first - p, ds[0]) / ds[0].len_sq());
    t = range.clamp(t + dot(on_second - q, dt[0]) / dt[0].len_sq());
  }
  return false;
}

}  // namespace

bs3_curve_ptr bs3_curve_make_cur(curve const& shape, double start, double end, double tol, double* achieved) {
  QELinterval const range(start, end);
  if (!is_stretch(range)) sys_error(CURVE_BAD_RANGE);
  if (achieved) *achieved = 0.0;
  if (CUR_is_straight(shape)) return bs3_curve_make_str(as<straight>(shape), start, end);
  // An exact spline can be cut without error, but only where it exists: the range must lie within
  // its natural range unless the curve is periodic. The achieved error then stays at 0.
  if (int_cur_of<exact_int_cur>(shape) && (shape.natural_form() == PERIODIC || shape.natural_range() >> range)) {
    intcurve part = as<intcurve>(shape);
    part.limit(range);
    return part.oriented_cur();
  }
  auto const sample = [&](double t, int side, QELposition& point, QELvector& derivative) {
    point = shape.evaluate(t, std::span(&derivative, 1), side);
  };
  std::vector<double> breaks = shape.subset(range)->discontinuities(1);
  std::ranges::copy(jumps_of_bend(shape), std::back_inserter(breaks));
  return bs3_curve_fit(sample, range, tol > 0.0 ? tol : QELresfit, breaks, achieved);
}

bs3_curve_ptr bs3_curve_make_str(straight const& line, double start, double end) {
  QELinterval const range(start, end);
  return bs3_curve_make_line(line.eval_position(range.start_pt()), line.eval_position(range.end_pt()), range);
}

double curve_set_fitol(curve const& shape, double start, double end) {
  return fit_tolerance(sampler_of(shape), {start, end});
}

bs2_curve_ptr construct_bs2_curve(curve const& shape, QELinterval const& range, surface const& on, double tol,
                                  opt_ref<QELpar_pos const> start_guess) {
  if (!is_stretch(range)) sys_error(CURVE_BAD_RANGE);
  bs2_curve_ptr path =
      fit_feet(sampler_of(shape), range, shape.subset(range)->discontinuities(1), on, tol, start_guess);
  if (form_of_stretch(shape, range) == PERIODIC) path->set_form(PERIODIC);
  return path;
}

bs2_curve_ptr construct_bs2_curve_from(double anchor, QELpar_pos const& guess, curve const& shape,
                                       QELinterval const& range, surface const& on) {
  // The guess belongs to the anchor, so fitting must start there and work outwards. For the range
  // [0, 10] and anchor 4 this covers [4, 10], while the negated curve covers [-4, 0] and is
  // reversed into [0, 4] before joining. The anchor must lie before the range's end, or
  // construct_bs2_curve reports a bad range.
  bs2_curve_ptr feet = construct_bs2_curve(shape, {anchor, range.end_pt()}, on, 0.0, guess);
  if (!(range.start_pt() < anchor - 2.0 * spline_knot_tolerance)) return feet;
  auto const backwards = shape.make_copy();
  bs2_curve_ptr front = construct_bs2_curve(backwards->negate(), {-anchor, -range.start_pt()}, on, 0.0, guess);
  front->reverse();
  return bs2_curve_join(std::move(front), std::move(feet));
}

bool check_curve_ok(curve const& shape, QELinterval const& stretch) {
  if (!CUR_is_intcurve(shape)) return true;
  constexpr int steps = 96;
  QELinterval const range = stretch.empty() || !stretch.finite() ? shape.param_range() : stretch;
  // Taking a double keeps i / steps from being an integer division and allows half steps.
  auto const param_at = [&](double i) { return range.interpolate(i / steps); };
  QELposition points[steps + 1];
  QELvector last_tangent;
  for (int i = 0; i <= steps; ++i) {
    QELvector tangent[1];
    points[i] = shape.evaluate(param_at(i), tangent, i == steps ? -1 : 1);
    // Tangents more than about 154 degrees apart within one step mean that the curve doubles back.
    if (dot(normalise(tangent[0]), last_tangent) < -0.9) return false;
    last_tangent = normalise(tangent[0]);
  }
  bool const ends_meet = points[0] == points[steps];
  for (int i = 0; i < steps; ++i) {
    QELbox const chord = enlarge_box(QELbox(points[i], points[i + 1]), 0.1 * distance(points[i], points[i + 1]));
    // Neighbouring chords share a point and would always touch, so pairs start two apart; when the
    // ends meet, the first and last chords are neighbours too.
    for (int j = i + 2; j < (ends_meet && i == 0 ? steps - 1 : steps); ++j) {
      if (!(chord && QELbox(points[j], points[j + 1]))) continue;
      if (crosses_near(shape, range, param_at(i + 0.5), param_at(j + 0.5), range.length() / steps)) return false;
    }
  }
  return true;
}

bool check_surface_ok(surface const& shape) {
  if (!shape.parametric()) return true;
  constexpr int steps = 24;
  QELpar_box const range = shape.param_range();
  QELunit_vector last_row[steps];
  for (int i = 0; i < steps; ++i) {
    for (int j = 0; j < steps; ++j) {
      QELunit_vector const normal = shape.eval_normal(
          {range.u_range().interpolate((i + 0.5) / steps), range.v_range().interpolate((j + 0.5) / steps)});
      // At this moment last_row[j] still holds the normal from the row before, while last_row[j -
      // 1] already holds this row's, so both neighbours are compared. A turn of over 120 degrees
      // between cells counts as a fold.
      if (dot(normal, last_row[j]) < -0.5 || (j > 0 && dot(normal, last_row[j - 1]) < -0.5)) return false;
      last_row[j] = normal;
    }
  }
  return true;
}

}  // namespace qel
