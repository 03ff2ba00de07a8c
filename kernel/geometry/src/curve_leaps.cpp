#include "kernel/geometry/curve_leaps.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/int_cur.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

// Of a chord from the mean of the tangents at its ends, beyond what these differ by. On a smooth span it is next to
// nothing.
constexpr double most_swerve = 0.1;
// A leap that is far shorter than the span shows no more than this.
constexpr double first_sign = 0.01;

struct curve_point {
  double t = 0.0;
  QELposition position;
  QELunit_vector tangent;
  double speed = 0.0;
};

template <class Shape>
curve_point point_at(Shape const& shape, double t, int side) {
  QELvector velocity[1];
  QELposition const position = shape.evaluate(t, velocity, side);
  return {t, position, normalise(velocity[0]), velocity[0].len()};
}

double swerve(curve_point const& from, curve_point const& to) {
  QELvector const chord = to.position - from.position;
  if (chord.is_zero(QELresabs) || from.tangent.is_zero() || to.tangent.is_zero()) return 0.0;
  return (normalise(chord) - normalise(from.tangent + to.tangent)).len() - 0.6 * (to.tangent - from.tangent).len();
}

// Whether a span of a fit spans a gap, far longer than what the speeds at its ends would cover. Its points were of two
// branches then, though which one is found may change.
bool spans_gap(curve_point const& from, curve_point const& to) {
  constexpr double clear_gap = 100.0, most_haste = 1e3;
  double const chord = distance(from.position, to.position);
  return chord > clear_gap * QELresabs && chord > most_haste * (to.t - from.t) * std::max(from.speed, to.speed);
}

// A bend that the span resolves poorly is smooth when looked at closely. A leap never is.
std::optional<QELposition> leap_between(int_cur const& shape, curve_point from, curve_point to) {
  constexpr int halvings = 16;
  double worst = 0.0;
  for (int i = 0; i < halvings; ++i) {
    curve_point const middle = point_at(shape, 0.5 * (from.t + to.t), 0);
    double const before = swerve(from, middle), after = swerve(middle, to);
    worst = std::max(before, after);
    if (worst < first_sign) return std::nullopt;
    (before > after ? to : from) = middle;
  }
  return worst < most_swerve ? std::nullopt : std::optional(from.position);
}

// The search may also have strayed along the other branch in the middle of a span, and back.
std::optional<QELposition> stray_between(int_cur const& shape, curve_point const& from, curve_point const& to) {
  constexpr double most_detour = 4.0;  // More than that of three quarters of a circle.
  double const allowed = most_detour * distance(from.position, to.position) + 10.0 * QELresabs;
  for (double const share : {0.5, 0.25, 0.75}) {
    QELposition const point = shape.evaluate(std::lerp(from.t, to.t, share), {}, 0);
    if (distance(from.position, point) + distance(point, to.position) > allowed) return point;
  }
  return std::nullopt;
}

}  // namespace

double most_departure(double fitol) { return 4.0 * fitol + QELresabs; }

std::optional<QELposition> find_leap(int_cur const& shape, QELinterval const& range) {
  if (shape.fitol() == 0.0) return std::nullopt;
  bs3_curve_def const& fit = shape.approximation();
  std::vector<double> const knots = fit.spline().distinct_knots();
  std::optional<curve_point> last;
  auto const leap_before = [&](double t) -> std::optional<QELposition> {
    if (last && t <= last->t) return std::nullopt;
    std::optional<QELposition> leap;
    if (last && spans_gap(*last, point_at(fit, t, -1))) return last->position;
    if (last && swerve(*last, point_at(fit, t, -1)) > first_sign) {
      curve_point const from = point_at(shape, last->t, 1), to = point_at(shape, t, -1);
      leap = leap_between(shape, from, to);
      if (!leap) leap = stray_between(shape, from, to);
    }
    last = point_at(fit, t, 1);
    return leap;
  };
  double const period = shape.period();
  double shift = period > 0.0 ? period * std::floor((range.start_pt() - knots.front()) / period) : 0.0;
  do {
    for (double const knot : knots) {
      if (auto const leap = leap_before(range.clamp(knot + shift))) return leap;
    }
    shift += period;
  } while (period > 0.0 && knots.front() + shift < range.end_pt());
  return std::nullopt;
}

}  // namespace qel
