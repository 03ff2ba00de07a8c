/*
 * Builds, queries and edits three-dimensional spline curves through free functions on curve
 * pointers. Lines, conics, interpolation and fitting end in a new curve object, and arcs are
 * assembled here as rational quadratics. Offsetting samples the source curve and passes the
 * samples to the fitter, whereas projection and transformation move control points directly and
 * need no fitting. Operations that can alter the closure set the form to CLOSURE_UNSET afterwards,
 * so that it is worked out again from the new shape.
 */
#include "kernel/splines/bs3_curve.hpp"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <utility>

#include "kernel/base/transf.hpp"
#include "kernel/splines/src/curve_operations.hpp"

namespace qel {

namespace {

constexpr int box_spans = 12;

// Reading the ends from the control points relies on clamped end knots, which make the curve pass
// through its first and last control points.
QELposition start_of(bs3_curve_def const& curve) { return curve.control_point(0); }
QELposition end_of(bs3_curve_def const& curve) { return curve.control_point(curve.count() - 1); }

// The spline is taken by value because refinement changes it. More spans pull the control points
// closer to the curve and so tighten the box without letting the curve out of it.
QELbox box_of(bspline spline) {
  if (spline.count() < box_spans) refine_spans(spline, box_spans);
  control_hull<3> hull;
  for (int i = 0; i < spline.count(); ++i) hull.add(spline.row(i), spline.width() > 3);
  return QELbox(load<QELposition>(hull.low), load<QELposition>(hull.high));
}

}  // namespace

bs3_curve_ptr bs3_curve_from_ctrlpts(int degree, bool closed, bool periodic, std::span<QELposition const> points,
                                     std::span<double const> weights, std::span<double const> knots) {
  return std::make_unique<bs3_curve_def>(degree, points, weights, knots, form_from_flags(closed, periodic));
}

bs3_curve_ptr bs3_curve_make_line(QELposition const& start, QELposition const& end, QELinterval const& range) {
  return line_between<bs3_curve_def>(start, end, range);
}

bs3_curve_ptr bs3_curve_make_arc(QELposition const& centre, QELvector const& major, QELvector const& minor,
                                 QELinterval const& angles) {
  double const sweep = angles.end_pt() - angles.start_pt();
  // Written as a negated test so that a NaN sweep is refused too. Up to two full turns are
  // allowed.
  if (!(sweep > 0.0 && sweep <= 4.0 * std::numbers::pi)) sys_error(SPLINE_EMPTY_RANGE);
  // One span covers at most a quarter turn, so a sweep of 1.5 pi takes 3 spans and 7 control
  // points. The small subtraction stops a quarter turn with rounding error, such as pi/2 + 1e-12,
  // from taking a second span.
  int const spans = std::max(1, static_cast<int>(std::ceil(sweep / (0.5 * std::numbers::pi) - 1e-9)));
  double const half_step = 0.5 * sweep / spans;
  std::vector<QELposition> points;
  std::vector<double> weights, knots;
  for (int i = 0; i <= 2 * spans; ++i) {
    // The last angle is copied from the range, not summed, so the final knot equals the requested
    // end exactly.
    double const angle = i == 2 * spans ? angles.end_pt() : angles.start_pt() + i * half_step;
    bool const on_curve = i % 2 == 0;
    // Even points lie on the arc with weight 1. Odd points sit where the tangents at their
    // neighbours meet, which is 1/cos(half_step) times as far from the centre. For a quarter turn,
    // half_step is pi/4, so the weight is about 0.7071 and the distance factor about 1.4142.
    weights.push_back(on_curve ? 1.0 : std::cos(half_step));
    points.push_back(centre + (major * std::cos(angle) + minor * std::sin(angle)) * (1.0 / weights.back()));
    // The angles serve as knots, so the parameter equals the angle where spans meet. Elsewhere in
    // a span the two can differ slightly.
    if (on_curve) knots.insert(knots.end(), 2, angle);
  }
  return std::make_unique<bs3_curve_def>(2, points, weights, knots, CLOSURE_UNSET);
}

bs3_curve_ptr bs3_curve_make_rho_conic(QELposition const& start, QELposition const& apex, QELposition const& end,
                                       double rho) {
  return rho_conic<bs3_curve_def>(start, apex, end, rho);
}

bs3_curve_ptr bs3_curve_interp(std::span<QELposition const> points, QELvector const& start_direction,
                               QELvector const& end_direction, bool periodic) {
  // Normalising means that just the direction of the end vectors counts, not their length.
  return chord_length_cubic<bs3_curve_def>(points, QELvector(normalise(start_direction)),
                                           QELvector(normalise(end_direction)), periodic);
}

bs3_curve_ptr bs3_curve_interp_knots(std::span<QELposition const> points, std::span<double const> params,
                                     QELvector const* start_derivative, QELvector const* end_derivative) {
  if (points.size() < 2 || params.size() < points.size()) return nullptr;
  // Surplus parameters are dropped. The search below looks for a neighbour that fails to increase,
  // so 0, 1, 1 is refused as well as 0, 2, 1.
  params = params.first(points.size());
  if (std::adjacent_find(params.begin(), params.end(), std::greater_equal()) != params.end()) return nullptr;
  // A null derivative becomes an empty list of rows, which leaves that end without a condition.
  auto const row = [](QELvector const* given) { return rows_of(std::span(given, given ? 1 : 0)); };
  return std::make_unique<bs3_curve_def>(
      interpolating_bspline(3, params, rows_of(points), row(start_derivative), row(end_derivative)), CLOSURE_UNSET);
}

bs3_curve_ptr bs3_curve_hermite_interp(std::span<QELposition const> points, std::span<QELvector const> derivatives,
                                       std::span<double const> params) {
  return bs3_curve_hermite_interp(points, derivatives, {}, params);
}

bs3_curve_ptr bs3_curve_hermite_interp(std::span<QELposition const> points, std::span<QELvector const> first,
                                       std::span<QELvector const> second, std::span<double const> params) {
  return std::make_unique<bs3_curve_def>(hermite_bspline(3, params, rows_of(points), rows_of(first), rows_of(second)));
}

bs3_curve_ptr bs3_curve_fit(bs3_curve_sampler const& sample, QELinterval const& range, double tol,
                            std::span<double const> breaks, double* achieved) {
  bs3_curve_ptr fit = fitted_cubic<bs3_curve_def>(sample, range, tol, breaks, achieved);
  fit->set_form(CLOSURE_UNSET);
  return fit;
}

bs3_curve_ptr bs3_curve_project(bs3_curve_def const* curve, QELvector const& along, QELposition const& root,
                                QELvector const& normal) {
  double const steepness = dot(along, normal);
  // Scaling by both lengths makes this a test of the angle, whatever the size of the vectors. It
  // refuses a direction that runs along the plane, and a zero vector as well, before the division
  // by steepness.
  if (std::abs(steepness) <= QELresnor * along.len() * normal.len()) return nullptr;
  bs3_curve_ptr projected = copy_of(&required(curve));
  for (int i = 0; i < projected->count(); ++i) {
    QELposition const point = projected->control_point(i);
    // Slides the point along the given direction until it lies in the plane through root. With
    // along (0, 0, 2), normal (0, 0, 1), root at the origin and point (1, 1, 6), steepness is 2,
    // the factor is 3 and the result is (1, 1, 0). A parallel projection is affine, so moving the
    // control points projects the whole curve exactly.
    projected->set_control_point(i, point - (dot(point - root, normal) / steepness) * along);
  }
  return projected;
}

bs3_curve_ptr bs3_curve_offset_by_dist(bs3_curve_def const* curve, double distance, bs3_curve_side side,
                                       QELvector const& normal) {
  constexpr int samples_per_span = 8;
  constexpr double share_of_tolerance = 0.1;  // of QELresabs
  bs3_curve_def const& shape = required(curve);
  QELunit_vector const up = normalise(normal);
  // Left is the side that cross(up, tangent) points to, as used in the sampler below.
  double const lift = side == bs3_curve_left ? distance : -distance;
  // The tangent is scaled by this, which is negative inside a bend that is tighter than the distance.
  auto const stretch_at = [&](double t, int from, QELvector(&d)[2]) {
    shape.evaluate(t, d, from);
    // One minus lift times the signed curvature. On an anticlockwise circle of radius 5 seen from
    // up, a lift of 2 gives 1 - 2 * 0.2 = 0.6, which matches the inner circle of radius 3. The
    // call also leaves the first and second derivatives in d for the caller.
    return 1.0 - lift * triple_product(up, d[0], d[1]) / (d[0].len_sq() * d[0].len());
  };
  std::vector<double> const knots = bs3_curve_unique_knots(curve);
  // Checks nine parameters per span before any fitting. Span ends are evaluated from inside the
  // span, because the second derivative may jump at a knot. The negated comparison also refuses a
  // NaN, which a vanishing tangent would produce.
  for (std::size_t span = 1; span < knots.size(); ++span) {
    for (int i = 0; i <= samples_per_span; ++i) {
      QELvector d[2];
      double const t = QELinterval(knots[span - 1], knots[span]).interpolate(double(i) / samples_per_span);
      if (!(stretch_at(t, i == 0 ? 1 : -1, d) > QELresnor)) return nullptr;
    }
  }
  auto const sample = [&](double t, int from, QELposition& point, QELvector& rate) {
    QELvector d[2];
    double const stretch = stretch_at(t, from, d);
    point = shape.position(t) + lift * normalise(cross(up, d[0]));
    rate = stretch * d[0];
  };
  // The offset's rate contains the source's second derivative through the stretch, so a jump in
  // that derivative becomes a tangent break that the fit has to be told about.
  return bs3_curve_fit(sample, shape.range(), share_of_tolerance * QELresabs, shape.discontinuities(2));
}

double bs3_curve_set_fitol(std::span<QELposition const> points, double requested) {
  if (requested > 0.0) return requested;
  double length = 0.0;
  for (std::size_t i = 1; i < points.size(); ++i) length += (points[i] - points[i - 1]).len();
  // Takes a thousandth of the polygon's length, capped at QELresfit. The outer max makes QELresabs
  // the floor, which is also the result for an empty or single-point list.
  return std::max<double>(QELresabs, std::min<double>(1e-3 * length, QELresfit));
}

bs3_curve_ptr bs3_curve_copy(bs3_curve_def const* curve) { return copy_of(curve); }

double bs3_curve_knottol() { return spline_knot_tolerance; }
QELinterval bs3_curve_range(bs3_curve_def const* curve) { return required(curve).range(); }
int bs3_curve_degree(bs3_curve_def const* curve) { return required(curve).degree(); }
// Repeated knots bound no span, so knots 0, 0, 1, 3, 3 count as 2 spans.
int bs3_curve_nspans(bs3_curve_def const* curve) { return static_cast<int>(bs3_curve_unique_knots(curve).size()) - 1; }

std::vector<double> bs3_curve_unique_knots(bs3_curve_def const* curve, std::vector<int>* multiplicities) {
  std::vector<double> knots = required(curve).spline().distinct_knots();
  if (multiplicities) {
    multiplicities->clear();
    for (double const knot : knots) multiplicities->push_back(bs3_curve_knot_mult(curve, knot, 0.0));
  }
  return knots;
}

int bs3_curve_knot_mult(bs3_curve_def const* curve, double t, double tol) {
  // Capped at the degree, so a cubic's end knot that is stored four times is reported as 3.
  return std::min(required(curve).spline().multiplicity(t, tol), bs3_curve_degree(curve));
}

std::vector<QELposition> bs3_curve_control_points(bs3_curve_def const* curve) {
  return required(curve).control_points();
}
std::vector<double> bs3_curve_weights(bs3_curve_def const* curve) { return required(curve).weights(); }
std::size_t bs3_curve_size(bs3_curve_def const* curve) { return size_of(curve); }

QELposition bs3_curve_position(double t, bs3_curve_def const* curve) { return required(curve).position(t); }

void bs3_curve_eval(double t, bs3_curve_def const* curve, QELposition& position, QELvector* first, QELvector* second) {
  evaluate_into(curve, t, position, first, second);
}

double bs3_curve_perp(QELposition const& point, bs3_curve_def const* curve, double const* guess, QELposition* foot) {
  // A guess starts the search near a known parameter, which matters when several places on the
  // curve are about equally near. The call to required also covers the plain use of curve on the
  // next line.
  double const t = guess ? required(curve).nearest_param(point, *guess) : required(curve).nearest_param(point);
  if (foot) *foot = curve->position(t);
  return t;
}

double bs3_curve_estimate_param(QELposition const& point, bs3_curve_def const* curve) {
  return required(curve).nearest_param(point);
}

double bs3_curve_length(bs3_curve_def const* curve) {
  QELinterval const range = bs3_curve_range(curve);
  return curve->length(range.start_pt(), range.end_pt());
}

QELbox bs3_curve_box(bs3_curve_def const* curve) { return box_of(required(curve).spline()); }

QELbox bs3_curve_box(bs3_curve_def const* curve, QELinterval const& range) {
  if (range.empty()) return QELbox();
  QELinterval const own = bs3_curve_range(curve);
  double const from = range.bounded_below() ? range.start_pt() : own.start_pt();
  double const to = range.bounded_above() ? range.end_pt() : own.end_pt();
  // On a curve over 0 to 10, asking for 8 to 15 leaves an overlap of 2, while 12 to 15 gives -2. A
  // periodic curve has no ends to clip against, so the length asked for is used.
  double const overlap = curve->periodic() ? to - from : std::min(to, own.end_pt()) - std::max(from, own.start_pt());
  // Starting from the two end positions gives a range that is a point, or that misses the curve, a
  // box as well. The subset is cut only when enough overlap remains.
  QELbox box(curve->position(from), curve->position(to));
  if (overlap > spline_knot_tolerance) box |= box_of(curve->subset(range).spline());
  return box;
}

void bs3_curve_set_open(bs3_curve_def* curve) {
  if (curve) curve->set_form(OPEN);
}

void bs3_curve_set_closed(bs3_curve_def* curve) {
  if (curve) curve->set_form(CLOSED);
}

void bs3_curve_set_periodic(bs3_curve_def* curve) {
  if (curve) curve->set_form(PERIODIC);
}

void bs3_curve_set_form(bs3_curve_def* curve) {
  if (curve) curve->set_form(CLOSURE_UNSET);
}

closed_forms bs3_curve_determine_form(bs3_curve_def* curve) {
  bs3_curve_set_form(curve);
  return curve ? curve->form() : OPEN;
}

void bs3_curve_reparam(double start, double end, bs3_curve_def* curve) {
  if (curve) curve->reparam(start, end);
}

void bs3_curve_reverse(bs3_curve_def* curve) {
  if (curve) curve->reverse();
}

void bs3_curve_trans(bs3_curve_def* curve, QELtransf const& transf) {
  for (int i = 0; curve && i < curve->count(); ++i) curve->set_control_point(i, curve->control_point(i) * transf);
}

void bs3_curve_rem_extra_knots(bs3_curve_def* curve, double tol) {
  if (curve) curve->remove_knots(tol);
}

// The least movement of the span's control points that meets the conditions, which are linear in them.
void bs3_curve_modify(bs3_curve_def* curve, double t, QELposition const& point, QELvector const& direction) {
  if (!curve) return;
  int const degree = curve->degree();
  // Asks for values and first derivatives of the degree + 1 basis functions that are non-zero at
  // t. Control points outside that group have no effect there and stay put.
  spline_basis const basis(curve->knots(), degree, t, 1, 0);
  double weight = 0.0, weight_slope = 0.0;
  for (int j = 0; j <= degree; ++j) {
    weight += basis.value[0][j] * curve->weight(basis.first + j);
    weight_slope += basis.value[1][j] * curve->weight(basis.first + j);
  }
  double value[max_spline_degree + 1], slope[max_spline_degree + 1];
  double vv = 0.0, vs = 0.0, ss = 0.0;
  for (int j = 0; j <= degree; ++j) {
    double const own = curve->weight(basis.first + j);
    // Turns the plain basis into the rational one, with slopes from the quotient rule. When the
    // weights are all 1, weight is 1 and weight_slope is 0, so the plain functions come back.
    value[j] = basis.value[0][j] * own / weight;
    slope[j] = (basis.value[1][j] * own - value[j] * weight_slope) / weight;
    vv += value[j] * value[j];
    vs += value[j] * slope[j];
    ss += slope[j] * slope[j];
  }
  QELvector const derivative = curve->derivative(t);
  QELvector const move = point - curve->position(t);
  // The new tangent takes the given direction but keeps the present speed. A zero direction gives
  // a zero turn, so the derivative at t is preserved.
  QELvector const turn = direction.len() > 0.0 ? normalise(direction) * derivative.len() - derivative : direction;
  // Solves a two by two system whose solution moves the points as little as possible. Halfway
  // along a degree 1 span from 0 to 1 the values are 0.5 and 0.5 and the slopes -1 and 1, so vv =
  // 0.5, vs = 0 and ss = 2. Both points then shift by the full move, and by minus and plus half
  // the turn.
  double const inverse = 1.0 / (vv * ss - vs * vs);
  QELvector const by_value = (move * ss - turn * vs) * inverse;
  QELvector const by_slope = (turn * vv - move * vs) * inverse;
  for (int j = 0; j <= degree; ++j) {
    int const i = basis.first + j;
    curve->set_control_point(i, curve->control_point(i) + by_value * value[j] + by_slope * slope[j]);
  }
}

bs3_curve_ptr bs3_curve_subset(bs3_curve_def const* curve, QELinterval const& range) {
  return curve ? std::make_unique<bs3_curve_def>(curve->subset(range)) : nullptr;
}

bs3_curve_ptr bs3_curve_split(bs3_curve_ptr& curve, double t) { return split_off_front(curve, t); }

bs3_curve_ptr bs3_curve_join(bs3_curve_ptr first, bs3_curve_ptr second) {
  return joined(std::move(first), std::move(second));
}

bs3_curve_ptr bs3_curve_connect(bs3_curve_ptr& first, bs3_curve_ptr& second) {
  // With a null on either side there are no ends to compare, so joined settles the result.
  if (!first || !second) return joined(std::move(first), std::move(second));
  auto const meet = [](QELposition const& a, QELposition const& b) { return (a - b).len() <= QELresabs; };
  if (meet(end_of(*first), start_of(*second))) {
    first->append(std::move(*second));
  } else if (meet(end_of(*first), end_of(*second))) {
    second->reverse();
    first->append(std::move(*second));
  } else if (meet(start_of(*first), start_of(*second)) || meet(start_of(*first), end_of(*second))) {
    // The join is at the start of first, so second is turned if needed to begin there. Then first
    // is reversed, extended and reversed back, which keeps its original direction in the result.
    if (!meet(start_of(*first), start_of(*second))) second->reverse();
    first->reverse();
    first->append(std::move(*second));
    first->reverse();
  } else {
    // No ends meet, so both curves are left unchanged with the caller.
    return nullptr;
  }
  // The contents of second were moved into first, so the emptied object is dropped and the caller
  // sees null. The form is then worked out afresh because the added piece may have closed the
  // curve.
  second.reset();
  first->set_form(CLOSURE_UNSET);
  return std::move(first);
}

void bs3_curve_debug(bs3_curve_def const* curve, char const* leader, FILE* file) {
  if (curve) debug_bspline(curve->spline(), curve->rational(), curve->form(), leader, file);
}

}  // namespace qel
