/*
 * Implements three curves with closed formulas: a line, an ellipse with the circle as its special
 * case, and a single point. The constructors bring their input into a normal form, with a positive
 * line scale and a major axis square to the normal, and evaluate and foot_param count on it to
 * turn parameters into points and back. For an ellipse that is not a circle, foot_param passes the
 * point, in the ellipse's own axes, to ellipse_distance, which brackets a minimum of the distance
 * and closes in on it.
 */
#include "kernel/geometry/analytic_curves.hpp"

#include <array>

#include "kernel/geometry/src/geometry_support.hpp"

namespace qel {

namespace {

// The distance from (x, y) to the points of an ellipse with semi-axes a and b.
struct ellipse_distance {
  double a, b, x, y;

  // Half the derivative of the distance squared.
  double slope(phase const& at) const { return (b * b - a * a) * at.sin * at.cos + a * x * at.sin - b * y * at.cos; }

  // The minimum between an angle where the distance falls and one where it rises.
  double minimum_between(double low, double high, double start) const {
    constexpr int max_iterations = 80;
    constexpr double settled = 1e-15;
    double angle = start;
    // Newton steps kept inside a bracket: the slope is negative at low and not negative at high,
    // and each pass moves one of them to the current angle, so the minimum stays between.
    for (int iteration = 0; iteration < max_iterations && high - low > settled; ++iteration) {
      phase const at(angle);
      double const value = slope(at);
      double const rate = (b * b - a * a) * (at.cos * at.cos - at.sin * at.sin) + a * x * at.cos + b * y * at.sin;
      if (rate > 0.0 && std::fabs(value) <= 1e3 * settled * rate) return angle - value / rate;
      (value < 0.0 ? low : high) = angle;
      // Where the rate is not positive, Newton would head for a maximum. Setting next to low fails
      // the test below and so forces a bisection.
      double const next = rate > 0.0 ? angle - value / rate : low;
      angle = next > low && next < high ? next : 0.5 * (low + high);
    }
    return angle;
  }

  double nearest() const {
    // By symmetry the first quadrant is enough. There the slope is -b * y at 0 and a * x at a
    // right angle, so the bracket holds from the start.
    ellipse_distance const quadrant{a, b, std::fabs(x), std::fabs(y)};
    double const start = std::atan2(a * quadrant.y, b * quadrant.x);
    double const angle = quadrant.minimum_between(0.0, QEL_HALF_PI, two_minima() ? 0.5 * QEL_HALF_PI : start);
    // Mirrors the angle back: with x and y both negative, 0.3 becomes 0.3 - pi, about -2.84.
    return (y < 0.0 ? -1.0 : 1.0) * (x < 0.0 ? QEL_PI - angle : angle);
  }

  // Whether the point is inside the evolute.
  bool two_minima() const {
    // With a = 2 and b = 1, a point on the major axis is inside while |x| < 1.5. For a circle
    // focal is zero and the answer is false.
    double const focal = a * a - b * b;
    return std::cbrt(a * a * x * x) + std::cbrt(b * b * y * y) < std::cbrt(focal * focal);
  }

  // The other way round.
  double direction_of_normal(double angle) const {
    phase const at(angle);
    // The atan2 gives only the difference of the two angles. Its second argument is positive, so
    // the difference stays below a right angle and the result runs on smoothly over several turns.
    return angle + std::atan2((a - b) * at.sin * at.cos, b * at.cos * at.cos + a * at.sin * at.sin);
  }

  // Where the normal has this direction. Both count on together.
  double angle_of_normal(double direction) const {
    phase const at(direction);
    return direction + std::atan2((b - a) * at.sin * at.cos, a * at.cos * at.cos + b * at.sin * at.sin);
  }

  // The steps turn evenly, so that none leads past the tip of a narrow ellipse to its other leg. The first are short,
  // as the two minima may be close together.
  double downhill_from(double angle) const {
    constexpr double longest = QEL_TWO_PI / 64, shortest = longest / 1024;
    double direction = direction_of_normal(angle);
    // The walk keeps to the sense in which the distance falls until the slope changes sign, which
    // puts the minimum between the last two angles. So a guess leads to its own minimum, even if
    // the other is nearer.
    double const sense = slope(phase(angle)) < 0.0 ? 1.0 : -1.0;
    double turned = 0.0;
    for (double step = shortest; turned < QEL_TWO_PI; step = std::min(2.0 * step, longest)) {
      double const next = angle_of_normal(direction += sense * step);
      if (slope(phase(next)) * sense >= 0.0) {
        return minimum_between(std::min(angle, next), std::max(angle, next), 0.5 * (angle + next));
      }
      angle = next;
      turned += step;
    }
    return nearest();
  }
};

}  // namespace

// ---- straight

straight::straight(QELposition const& root, QELvector const& along, double scale)
    : root_point(root), direction(along), param_scale(std::fabs(scale)) {
  if (!is_finite(root) || !is_direction(scale * along)) sys_error(CURVE_BAD_DATA);
  // The sign moves into the direction: a scale of -2 along x is kept as 2 along -x.
  if (scale < 0.0) direction = -direction;
}

straight straight::operator-() const {
  straight negated = *this;
  negated.negate();
  return negated;
}

std::unique_ptr<curve> straight::make_copy() const { return std::make_unique<straight>(*this); }

straight& straight::operator*=(QELtransf const& transf) {
  root_point *= transf;
  direction = direction * transf;
  param_scale *= transf.scaling();
  return *this;
}

QELposition straight::evaluate(double t, std::span<QELvector> derivatives, int) const {
  std::ranges::fill(derivatives, QELvector());
  if (!derivatives.empty()) derivatives[0] = param_scale * direction;
  return root_point + (t * param_scale) * direction;
}

double straight::foot_param(QELposition const& point, opt_ref<double const>) const {
  // This inverts evaluate only because direction has unit length.
  return dot(point - root_point, direction) / param_scale;
}

// Cuts the range with one slab of the box per axis. With the root at x = 0 and a speed of 2 along
// x, a box from 2 to 6 leaves about 1 to 3. An empty box sets no limit.
QELinterval straight::param_range(QELbox const& box) const {
  QELinterval range = param_range();
  if (box.empty()) return range;
  for (int axis = 0; axis < 3; ++axis) {
    QELinterval const slab = enlarge_interval(box.range(axis), QELresabs) - root_point[axis];
    if (std::fabs(direction[axis]) > QELresmch) {
      range &= slab * (1.0 / (param_scale * direction[axis]));
    } else if (!slab.contains(0.0, 0.0)) {
      return {};
    }
  }
  return range;
}

QELbox straight::bound(QELinterval const& range) const {
  return sweep_box(QELbox(root_point), param_scale * direction, range);
}

bool straight::same_shape(curve const& other) const {
  auto const& line = as<straight>(other);
  if (undefined() || line.undefined()) return undefined() == line.undefined();
  return parallel(direction, line.direction, angle_tolerance(QELresabs)) &&
         perpendicular_part(line.root_point - root_point, direction).is_zero();
}

void straight::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, "straight");
  debug_line(leader, "root", root_point, file);
  debug_line(leader, "direction", direction, file);
  debug_line(leader, "scale", param_scale, file);
  debug_limits(leader, file);
}

void straight::save_data() const {
  write_position(root_point);
  write_vector(direction);
  write_real(param_scale);
}

straight straight::restore_data() {
  straight line;
  line.root_point = read_position();
  line.direction = read_unit_vector();
  line.param_scale = read_real();
  // The checks of the constructor do not run here, and foot_param divides by the scale.
  if (line.param_scale == 0.0) restore_failed("line has no scale");
  return line;
}

// ---- ellipse

ellipse::ellipse(QELposition const& middle, QELvector const& axis, QELvector const& major, double ratio, double offset)
    : centre(middle),
      normal(axis),
      major_axis(major),
      radius_ratio(std::fabs(ratio - 1.0) <= QELresnor ? 1.0 : ratio),
      param_off(offset) {
  // A NaN or infinity in either ratio or offset spoils their sum, so one test covers both. A zero
  // major axis is let through, but not one along the normal, which would leave nothing in the
  // plane.
  if (!is_finite(middle) || !is_direction(axis) || !is_finite(major) || !std::isfinite(ratio + offset) ||
      ratio <= 0.0 || (!major.is_zero() && biparallel(axis, major))) {
    sys_error(CURVE_BAD_DATA);
  }
  // Tilts the axis into the plane at its full length: with the normal along z, (3, 0, 4) becomes
  // (5, 0, 0).
  if (dot(major, normal) != 0.0) major_axis = major.len() * normalise(perpendicular_part(major, normal));
}

ellipse ellipse::operator-() const {
  ellipse negated = *this;
  negated.negate();
  return negated;
}

// The reversed curve at t is the old one at -t. Turning the normal turns the minor axis with it,
// and the offset changes sign because cos(-t - off) = cos(t + off). Subtracting from 0.0 keeps a
// zero offset from becoming -0.0.
void ellipse::reverse_shape() {
  normal = -normal;
  param_off = 0.0 - param_off;
}

std::unique_ptr<curve> ellipse::make_copy() const { return std::make_unique<ellipse>(*this); }

ellipse& ellipse::operator*=(QELtransf const& transf) {
  centre *= transf;
  major_axis = major_axis * transf;
  // A reflection reverses cross products, and the minor axis comes from one, so the normal is
  // turned back to let that axis follow its image.
  normal = transf.reflect() ? -(normal * transf) : normal * transf;
  return *this;
}

QELposition ellipse::evaluate(double t, std::span<QELvector> derivatives, int) const {
  phase const at(t - param_off);
  QELvector const minor = minor_axis();
  int order = 0;
  for (QELvector& derivative : derivatives) derivative = at.derivative(++order).combine(major_axis, minor);
  return centre + at.combine(major_axis, minor);
}

double ellipse::length(double from, double to) const {
  return circular() ? (to - from) * major_axis.len() : curve::length(from, to);
}

double ellipse::foot_param(QELposition const& point, opt_ref<double const> guess) const {
  double const a = major_axis.len();
  QELvector const offset = point - centre;
  // Both carry an extra factor a from the major axis. So does noise, so the test below in effect
  // compares the distance from the centre with QELresmch.
  double const x = dot(offset, major_axis), y = dot(offset, cross(normal, major_axis));
  double const noise = QELresmch * a;
  // From the centre of a circle, or for an ellipse shrunk to a point, every parameter is equally
  // near, so a guess is handed back unchanged.
  if (a == 0.0 || (circular() && x * x + y * y <= noise * noise)) return guess ? *guess : choose_turn(param_off, guess);
  if (circular()) return choose_turn(param_off + std::atan2(y, x), guess);
  ellipse_distance const to_point{a, a * radius_ratio, x / a, y / a};
  bool const local = guess && to_point.two_minima();
  return choose_turn(param_off + (local ? to_point.downhill_from(*guess - param_off) : to_point.nearest()), guess);
}

QELinterval ellipse::natural_range() const { return {param_off - QEL_PI, param_off + QEL_PI}; }

QELbox ellipse::bound(QELinterval const& range) const {
  return arc_box(centre, major_axis, minor_axis(), range - param_off);
}

bool ellipse::same_shape(curve const& other) const {
  auto const& arc = as<ellipse>(other);
  if (undefined() || arc.undefined()) return undefined() == arc.undefined();
  // The sense of travel counts, but major axis and offset may differ: the points of the other
  // curve are compared with their own feet on this one.
  if (centre != arc.centre || dot(normal, arc.normal) <= 0.0) return false;
  // Three points fix an ellipse about a given centre.
  return std::ranges::all_of(std::array{0.0, 1.0, 2.0}, [&](double t) {
    QELposition const point = arc.eval_position(t);
    return eval_position(foot_param(point)) == point;
  });
}

void ellipse::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, circular() ? "circle" : "ellipse");
  debug_line(leader, "centre", centre, file);
  debug_line(leader, "normal", normal, file);
  debug_line(leader, "major axis", major_axis, file);
  if (!circular()) debug_line(leader, "radius ratio", radius_ratio, file);
  if (param_off != 0.0) debug_line(leader, "parameter offset", param_off, file);
  debug_limits(leader, file);
}

void ellipse::save_data() const {
  write_position(centre);
  write_vector(normal);
  write_vector(major_axis);
  write_real(radius_ratio);
  write_real(param_off);
}

ellipse ellipse::restore_data() {
  ellipse arc;
  arc.centre = read_position();
  arc.normal = read_unit_vector();
  arc.major_axis = read_vector();
  arc.radius_ratio = read_real();
  arc.param_off = read_real();
  if (arc.radius_ratio <= 0.0) restore_failed("ellipse has no minor axis");
  return arc;
}

// ---- degenerate_curve

std::unique_ptr<curve> degenerate_curve::make_copy() const { return std::make_unique<degenerate_curve>(*this); }

degenerate_curve& degenerate_curve::operator*=(QELtransf const& transf) {
  root_point *= transf;
  return *this;
}

// A point that stands still has the same position for any parameter and no derivatives.
QELposition degenerate_curve::evaluate(double, std::span<QELvector> derivatives, int) const {
  std::ranges::fill(derivatives, QELvector());
  return root_point;
}

bool degenerate_curve::same_shape(curve const& other) const {
  return root_point == as<degenerate_curve>(other).root_point;
}

void degenerate_curve::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, "degenerate curve");
  debug_line(leader, "point", root_point, file);
}

void degenerate_curve::save_data() const { write_position(root_point); }

}  // namespace qel
