/*
 * Builds the operations that curves of different kinds share on top of evaluate and foot_param:
 * directions, curvature, arc length and its inverse, point tests, limiting and splitting, saving
 * and restoring. The shared state is limits_, which limit and split set, param_range combines with
 * the natural range, and save_curve writes last for restore_curve to hand back to limit. Arc
 * length goes through length_within, which halves a stretch until its parts agree with the whole,
 * and length_param steps along the curve by it.
 */
#include "kernel/geometry/curve.hpp"

#include "kernel/base/quadrature.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/src/geometry_support.hpp"

namespace qel {

namespace {

constexpr int max_length_depth = 10;
constexpr int max_length_iterations = 30;
constexpr double length_accuracy = 1e-10;  // Relative.

std::unique_ptr<curve> restore_kind(std::string_view kind) {
  if (kind == "straight") return std::make_unique<straight>(straight::restore_data());
  if (kind == "ellipse") return std::make_unique<ellipse>(ellipse::restore_data());
  if (kind == "degenerate_curve") return std::make_unique<degenerate_curve>(read_position());
  if (kind == "intcurve") return std::make_unique<intcurve>(intcurve::restore_data());
  // There is no curve to return after this call, so restore_failed must not come back.
  restore_failed("unknown kind of curve");
}

// Only the excess of the length over the chord is integrated. It is small, and so is the harm done by the kinks that
// the speed of a marched curve has at every knot of its guide.
struct curve_stretch {
  curve_stretch(curve const& path, double from_t, QELposition const& start_point, double to_t,
                QELposition const& end_point)
      : from(from_t), to(to_t), start(start_point), end(end_point) {
    QELunit_vector const along = normalise(end - start);
    auto const excess = [&](double t) {
      QELvector const velocity = path.eval_deriv(t);
      return velocity.len() - dot(velocity, along);
    };
    // The velocity's part along the chord integrates exactly to the first term, leaving only the
    // excess to quadrature. For half a unit circle the chord gives 2 and the integral the other
    // 1.1416.
    length = dot(end - start, along) + gauss_integral(excess, from, to);
  }

  double from, to;
  QELposition start, end;
  double length;
};

double refined_length(curve const& path, curve_stretch const& whole, double tol, int halvings) {
  double const t = 0.5 * (whole.from + whole.to);
  QELposition const middle = path.eval_position(t);
  curve_stretch const left(path, whole.from, whole.start, t, middle), right(path, t, middle, whole.to, whole.end);
  // Halving stops once both halves together agree with the whole, or when no halvings are left.
  // The middle point is passed on to both sides, so the ends of a stretch are not evaluated again.
  if (halvings == 0 || !(std::fabs(left.length + right.length - whole.length) > tol)) return left.length + right.length;
  return refined_length(path, left, tol, halvings - 1) + refined_length(path, right, tol, halvings - 1);
}

// The tolerance is a length.
double length_within(curve const& path, double from, double to, double tol) {
  if (from == to) return 0.0;
  if (to < from) return -length_within(path, to, from, tol);
  curve_stretch const whole(path, from, path.eval_position(from), to, path.eval_position(to));
  // The relative accuracy is a floor under the caller's tolerance, so a tolerance of 0 asks for
  // the finest result that is attempted.
  return refined_length(path, whole, std::max(tol, length_accuracy * whole.length), max_length_depth);
}

}  // namespace

curve& curve::negate() {
  reverse_shape();
  // Reversal changes the sign of the parameter, so the limits must follow: [2, 5] becomes [-5,
  // -2].
  limits_.negate();
  return *this;
}

void curve::eval(double t, opt_ref<QELposition> position, opt_ref<QELvector> first, opt_ref<QELvector> second,
                 int side) const {
  QELvector d[2];
  position.set(evaluate(t, std::span(d, second ? 2 : first ? 1 : 0), side));
  first.set(d[0]);
  second.set(d[1]);
}

QELvector curve::eval_deriv(double t, int side) const {
  QELvector d[1];
  evaluate(t, d, side);
  return d[0];
}

QELunit_vector curve::eval_direction(double t, int side) const {
  QELvector const first = eval_deriv(t, side);
  if (!first.is_zero(QELresmch)) return normalise(first);
  // Where the curve comes to rest it arrives against its second derivative and leaves along it.
  QELvector d[2];
  evaluate(t, d, side);
  // With no side given, the end of the range counts as arriving, because the limited curve does
  // not go on from there.
  bool const arriving = side < 0 || (side == 0 && t >= param_range().end_pt());
  return normalise(d[1].is_zero(QELresmch) ? first : arriving ? -d[1] : d[1]);
}

QELvector curve::eval_curvature(double t, int side) const {
  QELvector d[2];
  evaluate(t, d, side);
  double const speed_sq = d[0].len_sq();
  // The result points to the centre of curvature with length 1 / radius. On a circle of radius 2
  // run at unit angular speed, both derivatives have length 2, which gives 2 / 4 = 0.5. A curve at
  // rest gives zero.
  return speed_sq > 0.0 ? perpendicular_part(d[1], normalise(d[0])) / speed_sq : QELvector();
}

double curve::length(double from, double to) const { return length_within(*this, from, to, 0.0); }

// Newton's method on the length still to go, which is negative when moving backwards. Steps are
// capped at a quarter of the range, and where the speed is zero a small fixed step gets the search
// moving again.
double curve::length_param(double from, double arc_length) const {
  double const longest_step = natural_range().finite() ? 0.25 * natural_range().length() : d3_large_value;
  bool const has_ends = natural_range().finite() && natural_period() == 0.0;
  double t = from, remaining = arc_length;
  for (int iteration = 0; iteration < max_length_iterations; ++iteration) {
    double const speed = eval_deriv_len(t, remaining < 0.0 ? -1 : 1);
    double const step = speed > 0.0 ? std::clamp(remaining / speed, -longest_step, longest_step)
                                    : std::copysign(1e-3 * longest_step, remaining);
    if (std::fabs(remaining) <= length_accuracy * std::fabs(arc_length)) break;
    // Far beyond its ends a procedural curve means nothing, so it is taken to go on at the speed that it has there.
    double const next = has_ends && natural_range().contains(t, 0.0) ? natural_range().clamp(t + step) : t + step;
    // The step was clamped away at an end, so the rest is extrapolated. On [0, 10] at speed 2,
    // length 10 from 8 reaches 10 with 6 to go and returns 10 + 6 / 2 = 13.
    if (next == t) return speed > 0.0 ? t + remaining / speed : t;
    // The last steps are short, and would be measured down to the noise of a procedural curve.
    remaining -= length_within(*this, t, next, length_accuracy * std::fabs(arc_length));
    t = next;
  }
  return t;
}

double curve::point_perp(QELposition const& point, opt_ref<QELposition> foot, opt_ref<QELunit_vector> tangent,
                         opt_ref<double const> guess, opt_ref<double> actual) const {
  double const t = foot_param(point, guess);
  if (foot || tangent) {
    QELvector d[1];
    foot.set(evaluate(t, std::span(d, tangent ? 1 : 0)));
    if (tangent) *tangent = d[0].is_zero(QELresmch) ? eval_direction(t) : normalise(d[0]);
  }
  actual.set(t);
  return t;
}

QELunit_vector curve::point_direction(QELposition const& point, opt_ref<double const> guess) const {
  return eval_direction(foot_param(point, guess));
}

bool curve::test_point_tol(QELposition const& point, double tol, opt_ref<double const> guess,
                           opt_ref<double> actual) const {
  double t = foot_param(point, guess);
  // A limited stretch of a periodic curve need not contain the foot's first turn, so whole periods
  // are added before clamping. With period 2 pi and limits [5, 7], a foot at 0.5 becomes 6.78 and
  // not 5.
  if (!periodic()) t = param_range().clamp(reduce_to_range(param_range(), natural_period(), t));
  bool const on = distance(eval_position(t), point) <= (tol > 0.0 ? tol : QELresabs);
  // A poor guess may have led to another foot.
  if (double found = 0.0; !on && guess && type() == intcurve_type && test_point_tol(point, tol, NULL_REF, found)) {
    // The second search has no guess, so it cannot repeat itself, and its answer is moved to the
    // turn nearest to the caller's guess.
    actual.set(nearest_periodic(found, param_period(), *guess));
    return true;
  }
  actual.set(t);
  return on;
}

QELinterval curve::param_range() const {
  return subsetted() ? limited_range(natural_range(), natural_form(), limits_) : natural_range();
}

QELinterval curve::param_range(QELbox const&) const { return param_range(); }

bool curve::whole() const { return !subsetted() || limits_keep_whole(natural_range(), natural_form(), limits_); }

void curve::limit(QELinterval const& range) {
  if (std::isnan(range.length())) sys_error(CURVE_BAD_RANGE);
  // An empty range leaves the present limits alone; unlimit is the way to remove them.
  if (!range.empty()) limits_ = admitted_limits(range, natural_period());
}

std::unique_ptr<curve> curve::subset(QELinterval const& range) const {
  auto part = make_copy();
  part->limit(range);
  return part;
}

std::unique_ptr<curve> curve::unsubset() const {
  auto all = make_copy();
  all->unlimit();
  return all;
}

// Null covers two outcomes: a periodic curve has been opened at t into one full turn, or t lies at
// or beyond an end and nothing has changed. Otherwise the part before t is returned and this curve
// keeps the part after it.
std::unique_ptr<curve> curve::split(double t) {
  if (periodic()) {
    limit({t, t + natural_period()});
    return nullptr;
  }
  QELinterval const range = param_range();
  t = reduce_to_range(range, natural_period(), t);
  if (!range.contains(t, -QELresnor)) return nullptr;
  auto front = subset({range.start_pt(), t});
  limit({t, range.end_pt()});
  return front;
}

QELbox curve::bound(QELinterval const& range, QELtransf const& transf) const {
  if (transf.identity()) return bound(range);
  if (type() == intcurve_type) return as<intcurve>(*this).turned_bound(range, transf);
  // The curve is transformed and not its box, since the box of a turned box would be larger than
  // needed.
  return (*make_copy() *= transf).bound(range);
}

std::unique_ptr<pcurve> curve::pcur(int, bool) const { return nullptr; }

double curve::choose_turn(double t, opt_ref<double const> guess) const {
  // A guess wins over the limits: with period 2 pi, t = 0.1 and a guess of 6.2 give 6.38, even if
  // that lies outside param_range.
  return guess ? nearest_periodic(t, natural_period(), *guess) : reduce_to_range(param_range(), natural_period(), t);
}

void curve::debug_limits(char const* leader, FILE* file) const {
  if (subsetted()) debug_line(leader, "limited to", limits_, file);
}

void curve::save_curve() const {
  // The word must be one that restore_kind knows, whatever type_name gives for an intcurve.
  write_word(type() == intcurve_type ? "intcurve" : type_name());
  save_data();
  write_interval(limits_);
}

void save_curve(curve const* saved) {
  if (saved) {
    saved->save_curve();
  } else {
    write_word("null_curve");
  }
}

std::unique_ptr<curve> restore_curve() {
  restore_nesting const nesting;
  std::string_view const kind = read_word();
  // A null curve is saved as this word alone, so no limits may be read after it.
  if (kind == "null_curve") return nullptr;
  auto restored = restore_kind(kind);
  restored->limit(read_interval());
  return restored;
}

}  // namespace qel
