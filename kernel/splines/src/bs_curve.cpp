/*
 * Evaluates, searches, measures, cuts and joins curves in the plane or in space, held as a bspline
 * whose rows are the control points, with a weight column added when the curve is rational. Such
 * rows hold coordinates already multiplied by the weight, so code that reads or writes points must
 * divide or multiply by it. Evaluation wraps the parameter of a periodic curve and then divides
 * the weights out; derivatives, length and the nearest-point searches are built on it. Knots and
 * coefficients are worked on by bspline, while the curve keeps its closure form beside it.
 */
#include "kernel/splines/bs_curve.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "kernel/base/quadrature.hpp"
#include "kernel/splines/src/spline_rows.hpp"

namespace qel {

namespace {

constexpr int max_foot_iterations = 50;
constexpr int max_step_halvings = 12;
// Sizes the fixed arrays of the Bezier bound below, so that bound must not be asked for above this
// degree.
constexpr int max_bounded_degree = 5;
constexpr int max_length_depth = 14;
constexpr double length_accuracy = 1e-12;       // relative
constexpr double smooth_seam_tolerance = 1e-6;  // between unit tangents

// Rows with a weight column store weight times the point, so the offset is scaled by the weight as
// well: moving a point of weight 2 by 3 adds 6. An empty offset changes nothing.
void translate_rows(bspline& spline, std::span<double const> offset, double times) {
  int const dimension = static_cast<int>(offset.size());
  for (int i = 0; i < spline.count() && dimension > 0; ++i) {
    double const weight = spline.width() > dimension ? spline.row(i)[dimension] : 1.0;
    for (int c = 0; c < dimension; ++c) spline.row(i)[c] += times * weight * offset[c];
  }
}

// The Bezier points of a span of a polynomial spline.
template <int D>
void write_bezier_points(bspline const& spline, int span, double* points) {
  int const degree = spline.degree();
  double const* const knots = spline.knots().data();
  for (int j = 0; j <= degree; ++j) {
    double blend[(max_bounded_degree + 1) * D];
    std::copy_n(spline.row(span - degree), (degree + 1) * D, blend);
    // De Boor's scheme with its own parameter in each round: point j takes the span's end in j
    // rounds and its start in the rest. For a cubic, point 0 uses the start three times and point
    // 3 the end three times.
    for (int round = 1; round <= degree; ++round) {
      double const t = knots[round <= j ? span + 1 : span];
      for (int i = degree; i >= round; --i) {
        double const low = knots[span - degree + i];
        // The divisor covers at least the whole span, so it is positive as long as the span is not
        // empty; the caller skips empty ones.
        double const share = (t - low) / (knots[span + 1 + i - round] - low);
        for (int c = 0; c < D; ++c)
          blend[i * D + c] = (1.0 - share) * blend[(i - 1) * D + c] + share * blend[i * D + c];
      }
    }
    std::copy_n(blend + degree * D, D, points + j * D);
  }
}

// No point of the span is nearer than this, and where the distance hardly changes, it is nearly attained.
template <int D>
double least_distance_squared(bspline const& spline, int span, double const* target) {
  int const degree = spline.degree();
  double points[(max_bounded_degree + 1) * D];
  write_bezier_points<D>(spline, span, points);
  for (int i = 0; i <= degree; ++i) {
    // With the binomials folded in here, the coefficients of the squared distance become plain
    // sums of products over i and k - i.
    for (int c = 0; c < D; ++c) points[i * D + c] = binomials[degree][i] * (points[i * D + c] - target[c]);
  }
  // The Bezier coefficients of the squared distance.
  double least = std::numeric_limits<double>::max();
  // Runs through the binomials of twice the degree, which for a cubic are 1, 6, 15, 20, 15, 6, 1.
  double choices = 1.0;
  for (int k = 0; k <= 2 * degree; ++k) {
    double sum = 0.0;
    for (int i = std::max(0, k - degree); i <= std::min(k, degree); ++i) {
      for (int c = 0; c < D; ++c) sum += points[i * D + c] * points[(k - i) * D + c];
    }
    least = std::min(least, sum / choices);
    choices *= static_cast<double>(2 * degree - k) / (k + 1);
  }
  // A polynomial does not fall below its smallest Bezier coefficient on the span, so this is a
  // true lower bound. It can be negative although a squared distance cannot.
  return least;
}

}  // namespace

// Cuts a range that may lie turns away from the base range or run across the seam. With a base
// range of 0 to 10, asking for 28 to 33 gives two turns: the piece 8 to 10 moved by two steps of
// per_turn, then 0 to 3 moved by three.
bspline periodic_subset(bspline const& spline, double from, double to, std::span<double const> per_turn) {
  double const period = spline.end() - spline.start();
  to = std::min(to, from + period);
  // The tolerance counts a start just short of the seam as lying on it, which avoids a sliver
  // before the seam.
  double const turns = std::floor((from + spline_knot_tolerance - spline.start()) / period);
  double const local_to = to - turns * period;
  bspline part = spline.subset(from - turns * period, local_to);
  translate_rows(part, per_turn, turns);
  if (local_to > spline.end() + spline_knot_tolerance) {
    bspline rest = spline.subset(spline.start(), local_to - period);
    translate_rows(rest, per_turn, turns + 1.0);
    part.append(std::move(rest));
  }
  // The pieces still carry knots of the base range, so the parameters asked for are restored last.
  part.reparam(from, to);
  return part;
}

template <class P, class V, int D>
bs_curve<P, V, D>::bs_curve(int degree, std::span<const P> points, std::span<double const> weights,
                            std::span<double const> knots, closed_forms form)
    : bs_curve(bspline(degree, D + (weights.empty() ? 0 : 1), {knots.begin(), knots.end()}, rows_of(points, weights)),
               form) {}

template <class P, class V, int D>
bs_curve<P, V, D>::bs_curve(bspline spline, closed_forms form) : spline_(std::move(spline)) {
  if (spline_.width() != D && spline_.width() != D + 1) sys_error(SPLINE_BAD_COUNT);
  for (int i = 0; i < count(); ++i) {
    // Positive weights keep the curve within the hull of its control points, which nearest_param
    // relies on, and let evaluate divide by the weight.
    if (!(weight(i) > 0.0)) sys_error(SPLINE_BAD_WEIGHT);
  }
  set_form(form);
}

template <class P, class V, int D>
P bs_curve<P, V, D>::control_point(int i) const {
  return load<P>(spline_.row(i), 1.0 / weight(i));
}

template <class P, class V, int D>
std::vector<P> bs_curve<P, V, D>::control_points() const {
  std::vector<P> points;
  for (int i = 0; i < count(); ++i) points.push_back(control_point(i));
  return points;
}

// The list is empty for a polynomial curve, which is also how the constructor is told that there
// are no weights.
template <class P, class V, int D>
std::vector<double> bs_curve<P, V, D>::weights() const {
  std::vector<double> all;
  for (int i = 0; rational() && i < count(); ++i) all.push_back(weight(i));
  return all;
}

// The weight of the point is kept, so the new coordinates have to be multiplied by it before they
// match the rest of the row.
template <class P, class V, int D>
void bs_curve<P, V, D>::set_control_point(int i, P const& point) {
  store(point, spline_.row(i));
  for (int c = 0; c < D; ++c) spline_.row(i)[c] *= weight(i);
}

template <class P, class V, int D>
closed_forms bs_curve<P, V, D>::form_of_ends() const {
  if ((control_point(0) - control_point(count() - 1)).len() > QELresabs) return OPEN;
  V const leaving = derivative(spline_.start(), +1);
  V const arriving = derivative(spline_.end(), -1);
  // A vanishing tangent has no direction to compare, so smoothness across the seam cannot be
  // claimed.
  if (leaving.len() == 0.0 || arriving.len() == 0.0) return CLOSED;
  // For small angles the difference of two unit tangents is the angle between them in radians.
  double const turn = (leaving * (1.0 / leaving.len()) - arriving * (1.0 / arriving.len())).len();
  return turn <= smooth_seam_tolerance ? PERIODIC : CLOSED;
}

template <class P, class V, int D>
P bs_curve<P, V, D>::evaluate(double t, std::span<V> derivatives, int side) const {
  int const order = static_cast<int>(derivatives.size());
  if (order > max_spline_derivative) sys_error(SPLINE_BAD_DEGREE);
  double const turns = periodic() ? wrap_parameter(t, spline_.start(), spline_.end(), side) : 0.0;
  int const width = spline_.width();
  double rows[(max_spline_derivative + 1) * (D + 1)];
  spline_.evaluate(t, order, rows, side);
  // The quotient rule, lowest derivative first: row k needs the finished rows below it. For k = 1
  // it gives (A' - w' C) / w, where A and w are the weighted coordinates and the weight, and C is
  // the point from row 0.
  for (int k = 0; rational() && k <= order; ++k) {
    for (int c = 0; c < D; ++c) {
      double& value = rows[k * width + c];
      for (int i = 1; i <= k; ++i) value -= binomials[k][i] * rows[i * width + D] * rows[(k - i) * width + c];
      value /= rows[D];
    }
  }
  for (int k = 1; k <= order; ++k) derivatives[k - 1] = load<V>(rows + k * width);
  P const point = load<P>(rows);
  // In the plane the two ends of a periodic curve may lie apart, so each turn moves the point by
  // the step from the first to the last control point.
  return D == 2 && turns != 0.0 ? point + (control_point(count() - 1) - control_point(0)) * turns : point;
}

template <class P, class V, int D>
V bs_curve<P, V, D>::derivative(double t, int side) const {
  V first[1];
  evaluate(t, first, side);
  return first[0];
}

template <class P, class V, int D>
double bs_curve<P, V, D>::nearest_param(P const& point) const {
  double target[D];
  store(point, target);
  auto const distance_squared = [&](P const& at) { return (at - point) % (at - point); };
  int closest = 0;
  double least = distance_squared(control_point(0));
  for (int i = 1; i < count(); ++i) {
    if (double const distance = distance_squared(control_point(i)); distance < least) closest = i, least = distance;
  }
  // A good first answer matters because the spans below are discarded by comparing them with it.
  double best = nearest_param(point, spline_.greville(closest));
  double best_distance = distance_squared(position(best));
  // The Bezier bound squares plain coordinates, so it does not hold for rows multiplied by
  // weights.
  bool const bounded = !rational() && degree() <= max_bounded_degree;

  // Only a span whose control points come nearer than the best so far can better it.
  for (int span = degree(); span < count(); ++span) {
    double const from = knots()[span];
    double const to = knots()[span + 1];
    if (from == to) continue;
    control_hull<D> hull;
    for (int i = span - degree(); i <= span; ++i) hull.add(spline_.row(i), rational());
    if (hull.distance_squared(target) >= best_distance) continue;
    if (bounded && least_distance_squared<D>(spline_, span, target) >= best_distance) continue;
    int const steps = 2 * degree();
    double distances[2 * max_spline_degree + 1];
    for (int i = 0; i <= steps; ++i) distances[i] = distance_squared(position(from + (to - from) * i / steps));
    for (int i = 0; i <= steps; ++i) {
      // Refines from samples that are local minima, taking the first of equal neighbours:
      // distances 5, 2, 2, 4 give one start, at the second sample.
      if ((i > 0 && distances[i - 1] <= distances[i]) || (i < steps && distances[i + 1] < distances[i])) continue;
      double const t = nearest_param(point, from + (to - from) * i / steps);
      if (double const distance = distance_squared(position(t)); distance < best_distance) {
        best = t;
        best_distance = distance;
      }
    }
  }
  // Refinement on a periodic curve may step over the seam, so the answer is brought back into the
  // base range.
  if (periodic()) wrap_parameter(best, spline_.start(), spline_.end(), 0);
  return best;
}

// Newton's iteration on the condition that the gap to the point is perpendicular to the tangent.
// It finds a foot near the guess, not necessarily the nearest one; the search above supplies the
// guesses.
template <class P, class V, int D>
double bs_curve<P, V, D>::nearest_param(P const& point, double guess, bool beyond_ends) const {
  double const extent = spline_.end() - spline_.start();
  auto const admitted = [&](double t) {
    return periodic() || beyond_ends ? t : std::clamp(t, spline_.start(), spline_.end());
  };
  double t = admitted(guess);
  V d[2];
  V gap = evaluate(t, d) - point;
  for (int iteration = 0; iteration < max_foot_iterations; ++iteration) {
    double const speed_squared = d[0] % d[0];
    if (speed_squared == 0.0) break;
    // The exact slope can vanish or turn negative where the curve bends around the point. The
    // floor keeps it positive, so the step still heads towards smaller distance.
    double const stiffness = std::max(speed_squared + gap % d[1], 1e-3 * speed_squared);
    // Subtracting t after the clamp leaves the step that can really be taken. It is zero when an
    // end blocks the way, and the next test then stops the search there.
    double step = admitted(t + std::clamp(-(gap % d[0]) / stiffness, -0.25 * extent, 0.25 * extent)) - t;
    if (std::abs(step) * std::sqrt(speed_squared) < 1e-11) return t + step;
    double const allowed = gap.len() + 1e-11 + 1e-14 * (point - P()).len();  // rounding grows with the coordinates
    // Halves the step until the distance no longer grows, down to 1/4096 of its first size. On
    // success gap and d already belong to the new parameter, ready for the next iteration.
    for (int halvings = 0; (gap = evaluate(t + step, d) - point).len() > allowed; step *= 0.5) {
      if (++halvings > max_step_halvings) return t;
    }
    t += step;
  }
  return t;
}

// Integrates the speed piece by piece between knots, because derivatives may jump there and spoil
// the accuracy of the quadrature. A reversed range gives a negative length.
template <class P, class V, int D>
double bs_curve<P, V, D>::length(double from, double to) const {
  if (to < from) return -length(to, from);
  auto const speed = [this](double t) { return derivative(t).len(); };
  double total = 0.0;
  auto const advance_to = [&](double t) {
    total += adaptive_integral(speed, from, t, length_accuracy, max_length_depth);
    from = t;
  };
  double const shift = periodic() ? period() * std::floor((from - spline_.start()) / period()) : 0.0;
  // A range of up to one period can cross the seam, so the knots are visited a second time, one
  // period on.
  for (int turn = 0; turn < (periodic() ? 2 : 1); ++turn) {
    for (double const knot : knots()) {
      // Since advance_to moves from up to t, further copies of the same knot are passed over.
      if (double const t = knot + shift + turn * period(); t > from && t < to) advance_to(t);
    }
  }
  advance_to(to);
  return total;
}

// Finds the interior knots where the given derivative is the lowest one to jump; a knot where a
// lower one already jumps is not reported.
template <class P, class V, int D>
std::vector<double> bs_curve<P, V, D>::discontinuities(int order) const {
  std::vector<double> found;
  std::vector<double> const breaks = spline_.distinct_knots();
  order = std::clamp(order, 1, max_spline_derivative);
  for (std::size_t s = 1; s + 1 < breaks.size(); ++s) {
    // A knot held m times leaves degree - m derivatives continuous, so a single knot of a cubic
    // can be skipped for orders 1 and 2.
    if (degree() - spline_.multiplicity(breaks[s], 0.0) >= order) continue;
    V below[max_spline_derivative], above[max_spline_derivative];
    evaluate(breaks[s], std::span(below, order), -1);
    evaluate(breaks[s], std::span(above, order), +1);
    double const span = std::min(breaks[s] - breaks[s - 1], breaks[s + 1] - breaks[s]);
    int lowest = 1;
    while (lowest <= order &&
           !derivative_jumps((above[lowest - 1] - below[lowest - 1]).len(), above[0].len(), span, lowest))
      ++lowest;
    if (lowest == order) found.push_back(breaks[s]);
  }
  return found;
}

template <class P, class V, int D>
void bs_curve<P, V, D>::make_rational() {
  if (rational()) return;
  spline_ = bspline(degree(), D + 1, knots(), rows_of<P>(control_points(), std::vector<double>(count(), 1.0)));
}

template <class P, class V, int D>
void bs_curve<P, V, D>::translate(V const& offset) {
  double row[D];
  store(offset, row);
  translate_rows(spline_, row, 1.0);
}

template <class P, class V, int D>
QELinterval bs_curve<P, V, D>::extend(QELinterval const& wanted) {
  if (closed() || wanted.empty()) return range();
  if (wanted.bounded_below() && wanted.start_pt() < spline_.start())
    spline_.extend_to(wanted.start_pt(), D, rational());
  if (wanted.bounded_above() && wanted.end_pt() > spline_.end()) spline_.extend_to(wanted.end_pt(), D, rational());
  return range();
}

template <class P, class V, int D>
void bs_curve<P, V, D>::append(bs_curve next) {
  if (rational() || next.rational()) {
    make_rational();
    next.make_rational();
    // Scaling a whole row, weight included, leaves its point where it was. Making the weights
    // equal at the joint matters because the spline averages the two rows there: a last weight of
    // 2 and a first of 0.5 give a scale of 4.
    double const scale = weight(count() - 1) / next.weight(0);
    for (int i = 0; i < next.count(); ++i) {
      for (int c = 0; c <= D; ++c) next.spline_.row(i)[c] *= scale;
    }
  }
  spline_.append(std::move(next.spline_));
  form_ = OPEN;
}

template <class P, class V, int D>
bs_curve<P, V, D> bs_curve<P, V, D>::subset(QELinterval const& wanted) const {
  if (wanted.empty()) sys_error(SPLINE_EMPTY_RANGE);
  double const from = wanted.bounded_below() ? wanted.start_pt() : spline_.start();
  double const to = wanted.bounded_above() ? wanted.end_pt() : spline_.end();
  double gap[D];
  store(control_point(count() - 1) - control_point(0), gap);
  // In space the offset per turn is passed as empty, so pieces from other turns are not moved.
  bspline part =
      periodic() ? periodic_subset(spline_, from, to, std::span(gap, D == 2 ? D : 0)) : spline_.subset(from, to);
  // A piece covering the full range keeps the closure form; a shorter one is open.
  bool const whole = part.end() - part.start() >= spline_.end() - spline_.start() - spline_knot_tolerance;
  return bs_curve(std::move(part), whole ? form_ : OPEN);
}

template <class P, class V, int D>
bool bs_curve<P, V, D>::same(bs_curve const& other, double tol) const {
  if (degree() != other.degree() || count() != other.count() || !same_knots(knots(), other.knots())) return false;
  for (int i = 0; i < count(); ++i) {
    if ((control_point(i) - other.control_point(i)).len() > tol) return false;
    if (std::abs(weight(i) - other.weight(i)) > QELresnor) return false;
  }
  return true;
}

template <class P, class V, int D>
void bs_curve<P, V, D>::save() const {
  save_form(form_);
  save_bspline(spline_);
}

template <class P, class V, int D>
bs_curve<P, V, D> bs_curve<P, V, D>::restore() {
  // The form is read into a variable first because the order in which call arguments are evaluated
  // is not fixed, and save writes the form before the spline.
  closed_forms const form = restore_form();
  return bs_curve(restore_bspline(), form);
}

// The member templates are defined in this source file, so the instances that other sources link
// against must be listed here.
template class bs_curve<QELpar_pos, QELpar_vec, 2>;
template class bs_curve<QELposition, QELvector, 3>;

}  // namespace qel
