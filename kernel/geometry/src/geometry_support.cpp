/*
 * Bounds arcs and swept boxes, and settles how limited, periodic or extended parameter ranges are
 * kept. Boxes are built one axis at a time: an arc's coordinate is a sinusoid about its centre,
 * and a sweep over an unbounded range is a finite sweep carried on to the large value. Nothing
 * here keeps state between calls.
 */
#include "kernel/geometry/src/geometry_support.hpp"

namespace qel {

QELinterval sinusoid_range(double a, double b, QELinterval const& angles) {
  double const amplitude = std::sqrt(a * a + b * b);
  if (angles.length() >= QEL_TWO_PI) return {-amplitude, amplitude};
  phase const start(angles.start_pt()), end(angles.end_pt());
  QELinterval values(a * start.cos + b * start.sin, a * end.cos + b * end.sin);
  // The sum equals amplitude * cos(t - crest), so between the ends only the crest, or the trough
  // half a turn on, can widen the range. Over less than a turn, only the copy nearest the middle
  // can lie inside. For a = 1, b = 0 over [-1, 2] the ends give 0.54 and -0.42, and the crest at 0
  // raises the top to 1.
  double const crest = std::atan2(b, a);
  if (angles.contains(nearest_periodic(crest, QEL_TWO_PI, angles.mid_pt()), 0.0)) values |= amplitude;
  if (angles.contains(nearest_periodic(crest + QEL_PI, QEL_TWO_PI, angles.mid_pt()), 0.0)) values |= -amplitude;
  return values;
}

QELbox arc_box(QELposition const& centre, QELvector const& major, QELvector const& minor, QELinterval const& angles) {
  if (angles.empty()) return {};
  auto const along = [&](int axis) { return sinusoid_range(major[axis], minor[axis], angles) + centre[axis]; };
  return {along(0), along(1), along(2)};
}

QELbox sweep_box(QELbox const& box, QELbox const& directions) {
  // Keeps a rounding error in one component from making the box endless along that axis.
  double const noise =
      QELresmch * std::max(directions.low().from_origin().len(), directions.high().from_origin().len());
  auto const along = [&](int axis) {
    return QELinterval(directions.range(axis).start_pt() < -noise ? -d3_large_value : box.range(axis).start_pt(),
                       directions.range(axis).end_pt() > noise ? d3_large_value : box.range(axis).end_pt());
  };
  return {along(0), along(1), along(2)};
}

QELbox sweep_box(QELbox const& box, QELvector const& step, QELinterval const& range) {
  if (range.empty() || box.empty()) return {};
  // Takes the place of an unbounded end, so that the first box is finite: [2, inf) gives 2 at both
  // ends.
  double const inside = range.clamp(0.0);
  QELbox swept = (box + (range.bounded_below() ? range.start_pt() : inside) * step) |
                 (box + (range.bounded_above() ? range.end_pt() : inside) * step);
  if (!range.bounded_below()) swept = sweep_box(swept, QELbox(QELposition(-step)));
  if (!range.bounded_above()) swept = sweep_box(swept, QELbox(QELposition(step)));
  return swept;
}

QELinterval extent_along(QELbox const& box, QELposition const& origin, QELvector const& direction) {
  double reach = 0.0;
  for (int axis = 0; axis < 3; ++axis) reach += 0.5 * box.range(axis).length() * std::fabs(direction[axis]);
  double const middle = dot(box.mid() - origin, direction);
  return {middle - reach, middle + reach};
}

QELinterval admitted_limits(QELinterval const& range, double period) {
  if (period == 0.0 || range.infinite() || range.length() <= period) return range;
  return range.bounded_below() ? QELinterval(range.start_pt(), range.start_pt() + period)
                               : QELinterval(range.end_pt() - period, range.end_pt());
}

QELinterval limited_range(QELinterval const& natural, closed_forms form, QELinterval const& limits) {
  if (limits.infinite()) return natural;
  // Periodic limits may cross the seam, where an intersection would cut them: [5, 8] on a natural
  // [0, 6] would shrink to [5, 6].
  return form == PERIODIC && limits.finite() ? limits : natural & limits;
}

bool limits_keep_whole(QELinterval const& natural, closed_forms form, QELinterval const& limits) {
  if (limits.infinite()) return true;
  return form == PERIODIC ? limits.length() >= natural.length() - QELresnor : limits >> natural;
}

double wrap_into(QELinterval const& period, double t, int side) {
  double const start = period.start_pt(), end = period.end_pt();
  // Whole periods are taken off, also below the start: on [0, 6], -1 has floor -1 and becomes 5.
  if (t < start || t > end) t -= period.length() * std::floor((t - start) / period.length());
  if (side < 0 && t <= start + spline_knot_tolerance) return end;
  if (side > 0 && t >= end - spline_knot_tolerance) return start;
  return t;
}

QELinterval short_of_closing(QELinterval const& wanted, QELinterval const& own, moving_end const& start,
                             moving_end const& end) {
  constexpr double least_cosine = 0.7, share = 0.45;
  QELvector const gap = start.point - end.point;
  auto const leads_across = [&](QELvector const& along) {
    return dot(along, gap) > least_cosine * along.len() * gap.len();
  };
  // Only ends that head for each other, within about 45 degrees of the gap, are held back. Each
  // may then cover 0.45 of the gap at its present speed, leaving a tenth open: a gap of 10 at
  // speed 2 allows 2.25. The strict comparison also turns away a zero gap or velocity, so the
  // divisions below are sound.
  if (!leads_across(start.velocity) || !leads_across(end.velocity)) return wanted;
  return wanted & QELinterval(own.start_pt() - share * gap.len() / start.velocity.len(),
                              own.end_pt() + share * gap.len() / end.velocity.len());
}

}  // namespace qel
