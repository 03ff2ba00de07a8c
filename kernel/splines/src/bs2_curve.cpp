/*
 * Provides free functions that build, evaluate, bound, edit, split and join two-dimensional
 * splines in (u, v). Most queries pass the pointer through required(), while the in-place editors
 * do nothing when given null. Several builders and the joining code are templates that the
 * three-dimensional curves use as well. The bounding and constancy tests read the control hull
 * instead of sampling the curve, so their answers rest on the curve staying inside that hull.
 */
#include "kernel/splines/bs2_curve.hpp"

#include <cmath>
#include <utility>

#include "kernel/splines/src/curve_operations.hpp"

namespace qel {

namespace {

constexpr int max_box_spans = 256;

// A row wider than two numbers has a weight after its coordinates, and the flag tells the hull to
// expect it.
control_hull<2> hull_of(bspline const& spline) {
  control_hull<2> hull;
  for (int i = 0; i < spline.count(); ++i) hull.add(spline.row(i), spline.width() > 2);
  return hull;
}

// The curve stays within its hull, so a hull no thicker than QELresnor in this coordinate shows
// the whole curve to be constant there. The midpoint is returned, and value is left untouched when
// the answer is false.
bool constant_coordinate(bs2_curve_def const* curve, int coordinate, double& value) {
  control_hull<2> const hull = hull_of(required(curve).spline());
  if (hull.high[coordinate] - hull.low[coordinate] > QELresnor) return false;
  value = 0.5 * (hull.low[coordinate] + hull.high[coordinate]);
  return true;
}

}  // namespace

bs2_curve_ptr bs2_curve_from_ctrlpts(int degree, bool closed, bool periodic, std::span<QELpar_pos const> points,
                                     std::span<double const> weights, std::span<double const> knots) {
  return std::make_unique<bs2_curve_def>(degree, points, weights, knots, form_from_flags(closed, periodic));
}

bs2_curve_ptr bs2_curve_make_line(QELpar_pos const& start, QELpar_pos const& end) {
  double const length = (end - start).len();
  // Using the length as the range makes the parameter measure distance: from (0, 0) to (3, 4) it
  // runs from 0 to 5. Coincident ends would give an empty range, so they get 0 to 1.
  return bs2_curve_make_line(start, end, QELinterval(0.0, length > spline_knot_tolerance ? length : 1.0));
}

bs2_curve_ptr bs2_curve_make_line(QELpar_pos const& start, QELpar_pos const& end, QELinterval const& range) {
  return line_between<bs2_curve_def>(start, end, range);
}

bs2_curve_ptr bs2_curve_make_rho_conic(QELpar_pos const& start, QELpar_pos const& apex, QELpar_pos const& end,
                                       double rho) {
  return rho_conic<bs2_curve_def>(start, apex, end, rho);
}

bs2_curve_ptr bs2_curve_interp(std::span<QELpar_pos const> points, QELpar_vec const& start, QELpar_vec const& end) {
  return chord_length_cubic<bs2_curve_def>(points, start, end, false);
}

bs2_curve_ptr bs2_curve_interp_knots(std::span<QELpar_pos const> points, std::span<double const> params,
                                     QELpar_vec const& start, QELpar_vec const& end) {
  return std::make_unique<bs2_curve_def>(
      interpolating_bspline(2, params, rows_of(points), rows_of(std::span(&start, 1)), rows_of(std::span(&end, 1))));
}

bs2_curve_ptr bs2_curve_hermite_interp(std::span<QELpar_pos const> points, std::span<QELpar_vec const> derivatives,
                                       std::span<double const> params) {
  return std::make_unique<bs2_curve_def>(hermite_bspline(2, params, rows_of(points), rows_of(derivatives)));
}

bs2_curve_ptr bs2_curve_copy(bs2_curve_def const* curve) { return copy_of(curve); }

double bs2_curve_knottol() { return spline_knot_tolerance; }
QELinterval bs2_curve_range(bs2_curve_def const* curve) { return required(curve).range(); }
std::vector<double> bs2_curve_knots(bs2_curve_def const* curve) { return required(curve).knots(); }
std::vector<QELpar_pos> bs2_curve_control_points(bs2_curve_def const* curve) {
  return required(curve).control_points();
}
std::vector<double> bs2_curve_weights(bs2_curve_def const* curve) { return required(curve).weights(); }
std::size_t bs2_curve_size(bs2_curve_def const* curve) { return size_of(curve); }

QELpar_pos bs2_curve_position(double t, bs2_curve_def const* curve) { return required(curve).position(t); }
QELpar_vec bs2_curve_deriv(double t, bs2_curve_def const* curve) { return required(curve).derivative(t); }

void bs2_curve_eval(double t, bs2_curve_def const* curve, QELpar_pos& position, QELpar_vec* first, QELpar_vec* second) {
  evaluate_into(curve, t, position, first, second);
}

QELpar_box bs2_curve_box(bs2_curve_def const* curve, double tol) {
  bspline spline = required(curve).spline();
  control_hull<2> hull = hull_of(spline);
  // Starts at twice the control point count and doubles: 5 points give 10, 20, 40, 80 and 160
  // spans, and 320 is over the limit. A tol of zero or less skips refinement and returns the plain
  // hull.
  for (int spans = 2 * spline.count(); tol > 0.0 && spans <= max_box_spans; spans *= 2) {
    refine_spans(spline, spans);
    control_hull<2> const looser = std::exchange(hull, hull_of(spline));
    // The furthest that a side moved inwards in this round. It estimates the slack left but
    // doesn't bound it, so the box may still stand off the curve by more than tol.
    double const gain = std::max({hull.low[0] - looser.low[0], hull.low[1] - looser.low[1],
                                  looser.high[0] - hull.high[0], looser.high[1] - hull.high[1]});
    if (gain <= tol) break;
  }
  return QELpar_box(QELinterval(hull.low[0], hull.high[0]), QELinterval(hull.low[1], hull.high[1]));
}

bool bs2_curve_constant_u(bs2_curve_def const* curve, double& u) { return constant_coordinate(curve, 0, u); }
bool bs2_curve_constant_v(bs2_curve_def const* curve, double& v) { return constant_coordinate(curve, 1, v); }

bool bs2_curve_same(bs2_curve_def const* a, bs2_curve_def const* b, double tol) {
  return a && b ? a->same(*b, tol) : a == b;
}

bool bs2_radius_is_zero(bs2_curve_def const* radius, double tol) {
  control_hull<2> const hull = hull_of(required(radius).spline());
  // Takes the first coordinate as the radius and ignores the second.
  return hull.low[0] >= -tol && hull.high[0] <= tol;
}

void bs2_curve_set_open(bs2_curve_def* curve) {
  if (curve) curve->set_form(OPEN);
}

void bs2_curve_set_closed(bs2_curve_def* curve) {
  if (curve) curve->set_form(CLOSED);
}

void bs2_curve_set_periodic(bs2_curve_def* curve) {
  if (curve) curve->set_form(PERIODIC);
}

void bs2_curve_set_ctrlpts(bs2_curve_def* curve, std::span<QELpar_pos const> points, std::span<double const> weights) {
  // Degree, knots and form are carried over, so the number of new points must suit the existing
  // knots.
  if (curve) *curve = bs2_curve_def(curve->degree(), points, weights, curve->knots(), curve->form());
}

void bs2_curve_reparam(double start, double end, bs2_curve_def* curve) {
  if (curve) curve->reparam(start, end);
}

void bs2_curve_reverse(bs2_curve_def* curve) {
  if (curve) curve->reverse();
}

void bs2_curve_compat(bs2_curve_def* a, bs2_curve_def* b) {
  if (!a || !b) return;
  bspline first = a->spline();
  bspline second = b->spline();
  // The first curve is moved onto the second's range: with a over 0 to 1 and b over 0 to 4, both
  // end up over 0 to 4. The work is done on copies, and the originals are replaced once both are
  // ready.
  first.reparam(second.start(), second.end());
  make_compatible(first, second);
  *a = bs2_curve_def(std::move(first), a->form());
  *b = bs2_curve_def(std::move(second), b->form());
}

bs2_curve_ptr bs2_curve_subset(bs2_curve_def const* curve, QELinterval const& range) {
  return curve ? std::make_unique<bs2_curve_def>(curve->subset(range)) : nullptr;
}

bs2_curve_ptr bs2_curve_split(bs2_curve_ptr& curve, double t) { return split_off_front(curve, t); }

bs2_curve_ptr bs2_curve_join(bs2_curve_ptr first, bs2_curve_ptr second) {
  return joined(std::move(first), std::move(second));
}

bs2_curve_ptr bs2_curve_connect(bs2_curve_ptr& first, bs2_curve_ptr& second) {
  if (first && second) {
    QELpar_vec const gap = first->control_point(first->count() - 1) - second->control_point(0);
    // The u gap must be within QELresabs, but a v gap of any size is closed by shifting second. If
    // first ends at (1, 0.2) and second starts at (1, 0.5), second moves by -0.3 in v. A refusal
    // returns before anything is changed, so the caller keeps both curves.
    if (std::abs(gap.du) > QELresabs) return nullptr;
    second->translate(QELpar_vec(0.0, gap.dv));
  }
  return joined(std::move(first), std::move(second));
}

void bs2_curve_debug(bs2_curve_def const* curve, char const* leader, FILE* file) {
  if (curve) debug_bspline(curve->spline(), curve->rational(), curve->form(), leader, file);
}

}  // namespace qel
