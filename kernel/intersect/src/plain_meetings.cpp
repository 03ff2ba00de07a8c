/*
 * Solves the meetings of lines and circles in closed form and gives up whenever the answer is not
 * beyond doubt. plain_meetings sorts the pair by kind and hands it to one of three solvers, which
 * return an empty list for curves that are clearly apart and nullopt for a doubtful case. Points
 * that are found go through a meeting_list, which fits their parameters into both ranges; a single
 * doubtful one turns the whole result into nullopt.
 */
#include "kernel/intersect/src/plain_meetings.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/intersect/linear.hpp"

namespace qel {

namespace {

using meetings = std::optional<std::vector<plain_meeting>>;

// About 2.9 degrees. Below it a small error across the curves becomes a large one along them.
constexpr double least_sine = 0.05;  // of a plain crossing

// What is smaller is only rounding.
double rounding() { return 1e-3 * QELresabs; }

// A meeting outside either range is dropped by itself, while an unsure one spoils the whole
// answer.
enum class placement { within, outside, unsure };

// A curve, the part of it that counts and the distance that a unit of its parameter stands for.
struct bounded_curve {
  curve const& shape;
  QELinterval const& range;
  double speed;

  bool whole_circle() const { return shape.natural_period() > 0.0 && range.length() > QEL_TWO_PI - QELresnor; }

  // Where a parameter lies, which is brought into the range. It is only plainly outside if it is so by the margin.
  placement place(double& t, double margin) const {
    // On a line of speed 1 with a range of 0 to 10 and a margin of 0.004, 10.01 is outside, 10.002
    // is unsure, and an excess of mere rounding is moved to 10 and counts as within.
    t = reduce_to_range(range, shape.natural_period(), t);
    double const nearest = range.clamp(t), off = std::fabs(t - nearest) * speed;
    if (off > margin) return placement::outside;
    // At the seam it would have to be said which of the two ends is meant.
    double const to_end = std::min(t - range.start_pt(), range.end_pt() - t) * speed;
    if (off > rounding() || (whole_circle() && to_end < margin)) return placement::unsure;
    t = nearest;
    return placement::within;
  }
};

class meeting_list {
 public:
  meeting_list(bounded_curve const& first, bounded_curve const& second) : first_(first), second_(second) {}

  // Two points that are one but for rounding. The curves have parted beyond doubt at the margin from it.
  void add(double t1, double t2, double margin, bool tangent) {
    // The parameters are changed in place, so what is stored below is already brought into the
    // ranges.
    placement const on_first = first_.place(t1, margin), on_second = second_.place(t2, margin);
    if (on_first == placement::outside || on_second == placement::outside) return;
    if (on_first == placement::unsure || on_second == placement::unsure) sure_ = false;
    found_.push_back({t1, t2, tangent});
  }

  meetings in_order() && {
    if (!sure_) return std::nullopt;
    std::ranges::sort(found_, {}, &plain_meeting::t1);
    return std::move(found_);
  }

 private:
  bounded_curve const& first_;
  bounded_curve const& second_;
  std::vector<plain_meeting> found_;
  bool sure_ = true;
};

// An empty list says that the curves do not meet, whereas nullopt leaves the question open.
meetings none() { return std::vector<plain_meeting>(); }

meetings line_and_line(bounded_curve const& first, bounded_curve const& second, double tolerance) {
  auto const &a = as<straight>(first.shape), &b = as<straight>(second.shape);
  double const sine = cross(a.direction, b.direction).len();
  if (sine < QELresnor) {
    // Parallel lines that are closer than this may overlap, which a list of points cannot express.
    bool const apart = perpendicular_part(b.root_point - a.root_point, a.direction).len() > 2.0 * tolerance;
    return apart ? none() : std::nullopt;
  }
  if (sine < least_sine) return std::nullopt;
  double along_a = 0.0, along_b = 0.0;
  int_2_lines_3d(a.root_point, a.direction, b.root_point, b.direction, along_a, along_b);
  double const gap = distance(a.root_point + along_a * a.direction, b.root_point + along_b * b.direction);
  if (gap > 2.0 * tolerance) return none();
  // Between rounding and twice the tolerance it is a matter of judgement whether the lines meet.
  if (gap > rounding()) return std::nullopt;
  meeting_list found(first, second);
  // Dividing by the speed turns lengths into parameters. At the margin the lines are four
  // tolerances apart: with a tolerance of 0.001 and a sine of 0.5 it is 0.008, and 0.008 * 0.5 =
  // 0.004.
  found.add(along_a / first.speed, along_b / second.speed, 4.0 * tolerance / sine, false);
  return std::move(found).in_order();
}

meetings line_and_circle(bounded_curve const& first, bounded_curve const& second, double tolerance) {
  bool const line_first = CUR_is_straight(first.shape);
  auto const& line = as<straight>(line_first ? first.shape : second.shape);
  auto const& circle = as<ellipse>(line_first ? second.shape : first.shape);
  double const radius = circle.major_axis_length();
  double const rise = dot(line.direction, circle.normal), height = dot(line.root_point - circle.centre, circle.normal);
  meeting_list found(first, second);
  // Parameters are taken from the curves in the order of the call, so it makes no difference here
  // which of them is the line.
  auto const add = [&](QELposition const& point, double margin, bool tangent) {
    found.add(first.shape.foot_param(point), second.shape.foot_param(point), margin, tangent);
  };

  if (std::fabs(rise) > least_sine) {
    // The only point of the line in the circle's plane. The division is sound because the rise
    // exceeds least_sine.
    QELposition const point = line.root_point - (height / rise) * line.direction;
    double const gap = std::fabs(distance(point, circle.centre) - radius);
    if (gap * std::fabs(rise) > 2.0 * tolerance) return none();
    if (gap > rounding()) return std::nullopt;
    add(point, 4.0 * tolerance / std::fabs(rise), false);
    return std::move(found).in_order();
  }
  // From here on the line runs parallel to the circle's plane, and its height over that plane is
  // the same everywhere.
  if (std::fabs(rise) > QELresnor) return std::nullopt;
  if (std::fabs(height) > 2.0 * tolerance) return none();
  if (std::fabs(height) > rounding()) return std::nullopt;

  QELposition const nearest = line.root_point + dot(circle.centre - line.root_point, line.direction) * line.direction;
  double const off = distance(nearest, circle.centre);
  if (off > radius + 2.0 * tolerance) return none();
  // For a radius of 100 and a tolerance of 0.01 the margin is 2, where the circle has left its
  // tangent by 2 * 2 / 200 = 0.02.
  if (std::fabs(off - radius) < rounding()) {
    // That is as far as a tangent stays within twice the tolerance.
    add(nearest, 2.0 * std::sqrt(radius * tolerance), true);
    return std::move(found).in_order();
  }
  // The sine of the angle between line and circle is also half the chord over the radius. A radius
  // of 5 and a distance of 3 give 0.8, so the points lie 4 to either side of the nearest one.
  double const sine = std::sqrt(std::max(0.0, 1.0 - (off * off) / (radius * radius)));
  if (sine < least_sine) return std::nullopt;
  for (double const side : {-1.0, 1.0})
    add(nearest + side * sine * radius * line.direction, 4.0 * tolerance / sine, false);
  return std::move(found).in_order();
}

// Only whether they keep clear of each other.
meetings circle_and_circle(bounded_curve const& first, bounded_curve const& second, double tolerance) {
  auto const &a = as<ellipse>(first.shape), &b = as<ellipse>(second.shape);
  if (!biparallel(a.normal, b.normal)) return std::nullopt;
  QELvector const between = b.centre - a.centre;
  double const height = dot(between, a.normal), off = perpendicular_part(between, a.normal).len();
  double const r = a.major_axis_length(), s = b.major_axis_length();
  // The first term counts for circles beside each other, the second for one inside the other, and
  // zero for those that cross when seen along the axis. Radii of 5 and 2 with centres 1 apart give
  // a gap of 2.
  double const gap = std::max({off - r - s, std::fabs(r - s) - off, 0.0});
  return std::hypot(gap, height) > 2.0 * tolerance ? none() : std::nullopt;
}

enum class shape_kind { line, circle, other };

shape_kind shape_kind_of(curve const& shape) {
  if (CUR_is_straight(shape)) return shape_kind::line;
  return CUR_is_ellipse(shape) && as<ellipse>(shape).circular() ? shape_kind::circle : shape_kind::other;
}

double speed_of(curve const& shape) {
  // Whatever is not a line is taken for an ellipse, so the kind has to be checked before this is
  // called.
  return CUR_is_straight(shape) ? as<straight>(shape).param_scale : as<ellipse>(shape).major_axis_length();
}

}  // namespace

std::optional<std::vector<plain_meeting>> plain_meetings(curve const& first, QELinterval const& first_range,
                                                         curve const& second, QELinterval const& second_range,
                                                         double tolerance) {
  shape_kind const a = shape_kind_of(first), b = shape_kind_of(second);
  if (a == shape_kind::other || b == shape_kind::other || !first_range.finite() || !second_range.finite())
    return std::nullopt;
  bounded_curve const one{first, first_range, speed_of(first)}, other{second, second_range, speed_of(second)};
  if (a == shape_kind::line && b == shape_kind::line) return line_and_line(one, other, tolerance);
  // Two lines have already returned, so equal kinds are two circles here.
  return a == b ? circle_and_circle(one, other, tolerance) : line_and_circle(one, other, tolerance);
}

}  // namespace qel
