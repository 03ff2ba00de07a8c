/*
 * Builds the intersection of two equal cylinders directly from their axes and two given end
 * points. crossing_cylinder_arcs makes exact arcs of an ellipse for axes that cross, and
 * nearly_crossing_cylinder_arc fits a curve through samples that passing_cylinders computes for
 * axes that just miss. Neither compares the radii, and both read the radius from the first
 * cylinder, so are_equal_cylinders_askew or cone_special_case has to hold beforehand.
 */
#include "blnd/blend_stage1_protoend_mitring/src/crossing_cylinders.hpp"

#include <optional>

#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/surf_int_cur.hpp"

namespace qel {

namespace {

bool is_circular_cylinder(surface const* shape) { return is_cylinder(shape) && as<cone>(shape)->circular(); }

// Solved in the plane of two coordinates.
std::optional<QELposition> crossing_of_axes(ellipse const& a, ellipse const& b) {
  bool const careful = axes_cross_where_they_are_best_told();
  auto const skew = [](QELvector const& p, QELvector const& q, int i) {
    return p[i] * q[(i + 1) % 3] - p[(i + 1) % 3] * q[i];
  };
  auto const size = [&](int i) { return std::fabs(skew(a.normal, b.normal, i)); };
  int chosen = 0;
  // The careful way takes the pair of coordinates in which the axes are least parallel. The other
  // keeps the first pair that is not degenerate.
  for (int i = 1; i < 3; ++i) {
    if (careful ? size(i) > size(chosen) : size(chosen) <= QELresmch) chosen = i;
  }
  if (size(chosen) <= (careful ? QELresnor : QELresmch)) return std::nullopt;

  QELposition const crossing =
      a.centre + skew(b.centre - a.centre, b.normal, chosen) / skew(a.normal, b.normal, chosen) * a.normal;
  // Two coordinates say nothing of the third. The x axis and a line along y through (3, 0, 5) give
  // (3, 0, 0), which is 5 away from that line and is refused here.
  if (careful && perpendicular_part(crossing - b.centre, b.normal).len() >= QELresabs) return std::nullopt;
  return crossing;
}

// Two cylinders of one radius whose axes nearly cross, seen along the line on which the axes are nearest to each other.
class passing_cylinders {
 public:
  passing_cylinders(ellipse const& a, ellipse const& b)
      : radius_(a.major_axis_length()), up_(normalise(cross(a.normal, b.normal))), axes_{a.normal, b.normal} {
    for (int const i : {0, 1}) sideways_[i] = cross(up_, axes_[i]);
    QELvector const between = b.centre - a.centre;
    // Signed: positive if the second axis lies on the up_ side. centre_ is halfway between the
    // axes, so they lie at heights of minus and plus half the gap.
    gap_ = dot(between, up_);
    centre_ = a.centre + dot(between, sideways_[1]) / dot(axes_[0], sideways_[1]) * axes_[0] + 0.5 * gap_ * up_;
  }

  double gap() const { return std::fabs(gap_); }
  // How far the branches are from where the cylinders would touch. It is not 0 where one passes beside the ellipses.
  double clearance() const { return std::sqrt(2.0 * radius_ * gap()); }

  // False if the points are not on one branch.
  bool choose_branch(QELposition const& start, QELposition const& end) {
    double const height = dot(start - centre_, up_) + dot(end - centre_, up_);
    above_ = height < 0.0 ? -1.0 : 1.0;
    // The branch passes over the axis that is farther from that side.
    under_ = above_ * gap_ > 0.0 ? 0 : 1;
    double const asides[] = {aside(start, 1 - under_), aside(end, 1 - under_)};
    beside_ = asides[0] + asides[1] < 0.0 ? -1.0 : 1.0;
    // Both points must come back from their angles unchanged. This catches points on different
    // branches as well as points off the cylinders.
    return same_point(point_at(angle_of(start)), start) && same_point(point_at(angle_of(end)), end);
  }

  // On those, a point is as far to the side of one axis as of the other.
  bool is_beside_ellipses(QELposition const& point) const {
    return std::fabs(std::fabs(aside(point, 0)) - std::fabs(aside(point, 1))) > QELresabs;
  }

  // Round the axis that the branch passes over, from there.
  double angle_of(QELposition const& point) const {
    return std::atan2(aside(point, under_), above_ * dot(point - centre_, up_) + 0.5 * gap());
  }
  QELposition point_at(double angle) const {
    // `sunk` is the depth below the top of the other cylinder. The squared half-angle sine stands
    // for 1 - cos, which would lose its digits at small angles.
    double const half = std::sin(0.5 * angle), sunk = 2.0 * radius_ * half * half + gap();
    double aside[2];
    aside[under_] = radius_ * std::sin(angle);
    aside[1 - under_] = beside_ * std::sqrt(std::max(0.0, sunk * (2.0 * radius_ - sunk)));
    // Moving along one axis leaves the distance from that axis alone, so each sideways distance is
    // reached by moving along the other axis.
    return centre_ + above_ * (radius_ + 0.5 * gap() - sunk) * up_ + aside[1] / dot(axes_[0], sideways_[1]) * axes_[0] +
           aside[0] / dot(axes_[1], sideways_[0]) * axes_[1];
  }

 private:
  double aside(QELposition const& point, int axis) const { return dot(point - centre_, sideways_[axis]); }

  double radius_, gap_;
  QELunit_vector up_, axes_[2];
  QELvector sideways_[2];
  QELposition centre_;
  double above_ = 1.0, beside_ = 1.0;
  int under_ = 0;
};

surf_surf_list record_of(ellipse const& whole, double from, double to) {
  auto record = std::make_unique<surf_surf_int>(whole.subset({from, to}));
  record->start_param = from;
  record->end_param = to;
  return record;
}

}  // namespace

bool are_equal_cylinders_askew(surface const* surf_a, surface const* surf_b) {
  if (!is_circular_cylinder(surf_a) || !is_circular_cylinder(surf_b)) return false;
  ellipse const &a = as<cone>(surf_a)->base, &b = as<cone>(surf_b)->base;
  return std::fabs(dot(a.normal, b.normal)) < 1.0 - QELresabs &&
         std::fabs(a.major_axis_length() - b.major_axis_length()) < QELresabs;
}

bool cone_special_case(surface const* surf_a, surface const* surf_b) {
  if (!are_equal_cylinders_askew(surf_a, surf_b)) return false;
  ellipse const &a = as<cone>(surf_a)->base, &b = as<cone>(surf_b)->base;
  QELvector const between = a.centre - b.centre;
  // Axes in one plane have no offset along their common normal. Equal centres are a crossing
  // already, and have no direction to normalise.
  return between.is_zero() || std::fabs(dot(normalise(between), normalise(cross(a.normal, b.normal)))) < QELresnor;
}

surf_surf_list crossing_cylinder_arcs(cone const& a, cone const& b, QELposition const& start_pos,
                                      QELposition const& end_pos, int n_curves) {
  std::optional<QELposition> const centre = crossing_of_axes(a.base, b.base);
  if (!centre || biparallel(start_pos - *centre, end_pos - *centre)) return nullptr;
  QELunit_vector const normal = normalise(cross(start_pos - *centre, end_pos - *centre));
  QELunit_vector const minor = normalise(cross(normal, a.base.normal));
  double const ratio = std::fabs(dot(normal, a.base.normal)), radius = a.base.major_axis_length();
  // A ratio near zero means a plane along the axis, which cuts no ellipse. With a plane square to
  // the axis the cut is a circle and `minor` has no direction.
  if (ratio < QELresnor || minor.is_zero()) return nullptr;

  ellipse const whole(*centre, normal, radius / ratio * normalise(cross(normal, minor)), ratio);
  double const from = whole.param(start_pos);
  // The normal comes from start cross end, so the end lies less than half a turn ahead. Starting
  // the interval at `from` makes `to` the larger parameter.
  QELinterval const turn(from, from + QEL_TWO_PI);
  double const to = map_param_into_interval(turn, whole.param(end_pos));
  QELposition const touches[] = {*centre + radius * minor, *centre - radius * minor};

  surf_surf_list arc = record_of(whole, from, to);
  if (n_curves == 1) {
    for (QELposition const& touch : touches) {
      if (touch == start_pos) arc->start_term = make_handle<surf_surf_term>(start_pos);
      if (touch == end_pos) arc->end_term = make_handle<surf_surf_term>(end_pos);
    }
    return arc;
  }
  for (QELposition const& touch : touches) {
    double const t = map_param_into_interval(turn, whole.param(touch));
    // A touch at either end would leave an empty piece. The two touches are half a turn apart, so
    // at most one lies inside the arc.
    if (t <= from + QELresmch || t >= to - QELresmch) continue;
    arc = record_of(whole, from, t);
    arc->next = record_of(whole, t, to);
    arc->end_term = arc->next->start_term = make_handle<surf_surf_term>(touch);
    return arc;
  }
  arc->next = std::make_unique<surf_surf_int>(std::unique_ptr<curve>());
  return arc;
}

surf_surf_list nearly_crossing_cylinder_arc(cone const& a, cone const& b, QELposition const& start_pos,
                                            QELposition const& end_pos) {
  constexpr double step = 0.3;
  passing_cylinders pair(a.base, b.base);
  // At least one end must be off the ellipses. A gap of zero would also make `corner` zero, by
  // which the angles are divided below.
  if (!(pair.is_beside_ellipses(start_pos) || pair.is_beside_ellipses(end_pos)) || pair.gap() > 10.0 * QELresabs ||
      !pair.choose_branch(start_pos, end_pos))
    return nullptr;

  // The closer to the corner, the shorter the steps.
  double const corner = pair.clearance() / a.base.major_axis_length();
  // Even steps in asinh are fine near angle 0 and grow with the angle. With radius 5 and gap
  // 0.00001 the corner is 0.002; angles from -1 to 1 then give -6.9 to 6.9 and 47 steps, the
  // smallest about 0.0006.
  double const first = std::asinh(pair.angle_of(start_pos) / corner);
  double const last = std::asinh(pair.angle_of(end_pos) / corner);
  int const count = 1 + static_cast<int>(std::fabs(last - first) / step);
  std::vector<intersection_sample> samples{{start_pos, {}, {}}};
  for (int i = 1; i < count; ++i) {
    double const at = first + (last - first) * i / count;
    samples.push_back({pair.point_at(corner * std::sinh(at)), {}, {}});
  }
  // The given ends are used as they are, so the fitted curve is not shifted there by rounding in
  // point_at.
  samples.push_back({end_pos, {}, {}});
  auto arc = std::make_unique<surf_surf_int>(make_intersection_curve(samples, a, b));
  QELinterval const range = arc->cur->param_range();
  arc->start_param = range.start_pt();
  arc->end_param = range.end_pt();
  return arc;
}

}  // namespace qel
