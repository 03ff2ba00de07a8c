#include "blnd/blend_stage1_protoend_mitring/src/crossing_cylinders.hpp"

#include <optional>

#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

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
  for (int i = 1; i < 3; ++i) {
    if (careful ? size(i) > size(chosen) : size(chosen) <= QELresmch) chosen = i;
  }
  if (size(chosen) <= (careful ? QELresnor : QELresmch)) return std::nullopt;

  QELposition const crossing =
      a.centre + skew(b.centre - a.centre, b.normal, chosen) / skew(a.normal, b.normal, chosen) * a.normal;
  if (careful && perpendicular_part(crossing - b.centre, b.normal).len() >= QELresabs) return std::nullopt;
  return crossing;
}

surf_surf_list record_of(ellipse const& whole, double from, double to) {
  auto record = std::make_unique<surf_surf_int>(whole.subset({from, to}));
  record->start_param = from;
  record->end_param = to;
  return record;
}

}  // namespace

bool cone_special_case(surface const* surf_a, surface const* surf_b) {
  if (!is_circular_cylinder(surf_a) || !is_circular_cylinder(surf_b)) return false;
  ellipse const &a = as<cone>(surf_a)->base, &b = as<cone>(surf_b)->base;
  if (std::fabs(dot(a.normal, b.normal)) >= 1.0 - QELresabs) return false;
  if (std::fabs(a.major_axis_length() - b.major_axis_length()) >= QELresabs) return false;
  QELvector const between = a.centre - b.centre;
  return between.is_zero() || std::fabs(dot(normalise(between), normalise(cross(a.normal, b.normal)))) < QELresnor;
}

surf_surf_list crossing_cylinder_arcs(cone const& a, cone const& b, QELposition const& start_pos,
                                      QELposition const& end_pos, int n_curves) {
  std::optional<QELposition> const centre = crossing_of_axes(a.base, b.base);
  if (!centre || biparallel(start_pos - *centre, end_pos - *centre)) return nullptr;
  QELunit_vector const normal = normalise(cross(start_pos - *centre, end_pos - *centre));
  QELunit_vector const minor = normalise(cross(normal, a.base.normal));
  double const ratio = std::fabs(dot(normal, a.base.normal)), radius = a.base.major_axis_length();
  if (ratio < QELresnor || minor.is_zero()) return nullptr;

  ellipse const whole(*centre, normal, radius / ratio * normalise(cross(normal, minor)), ratio);
  double const from = whole.param(start_pos);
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
    if (t <= from + QELresmch || t >= to - QELresmch) continue;
    arc = record_of(whole, from, t);
    arc->next = record_of(whole, t, to);
    arc->end_term = arc->next->start_term = make_handle<surf_surf_term>(touch);
    return arc;
  }
  arc->next = std::make_unique<surf_surf_int>(std::unique_ptr<curve>());
  return arc;
}

}  // namespace qel
