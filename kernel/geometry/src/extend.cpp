/*
 * Widens curves and surfaces towards a wanted range, and reports the range they have afterwards,
 * which may fall short of it. Each target comes from grown_range. Where it leaves the natural
 * range of an open procedural shape, the definition is extended first, and only then are the
 * limits of a subsetted shape moved. extend_spline turns a length in space into such a wanted
 * range and applies it to a copy.
 */
#include "kernel/geometry/extend.hpp"

#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/geometry/src/geometry_support.hpp"

namespace qel {

namespace {

// The present range joined with the wanted one. The growth at the two ends shares what is left of a period.
QELinterval grown_range(QELinterval const& own, QELinterval const& wanted, QELinterval const& natural, double period) {
  if (wanted.empty()) return own;
  // An unbounded wish moves an end only if the natural range is unbounded there too; otherwise
  // that end stays.
  double const low = wanted.bounded_below() || !natural.bounded_below() ? wanted.start_pt() : own.start_pt();
  double const high = wanted.bounded_above() || !natural.bounded_above() ? wanted.end_pt() : own.end_pt();
  QELinterval const joined(std::min(low, own.start_pt()), std::max(high, own.end_pt()));
  if (period == 0.0 || joined.length() <= period) return joined;
  if (own.length() >= period - QELresnor) return own;
  // With period 10, own [0, 6] and joined [-2, 12], the share is 4 / 8, which gives [-1, 9]. The
  // divisor is positive, since joined is longer than a period and own is shorter.
  double const share = (period - own.length()) / (joined.length() - own.length());
  double const start = std::lerp(own.start_pt(), joined.start_pt(), share);
  return {start, start + period};
}

double mean_speed_across_edge(surface const& shape, int direction, double value) {
  constexpr double fractions[] = {0.1, 0.5, 0.9};
  double sum = 0.0;
  for (double const fraction : fractions) {
    QELpar_pos uv;
    uv[direction] = value;
    uv[1 - direction] = shape.range(1 - direction).interpolate(fraction);
    sum += shape.eval_derivs(uv, 1).d[direction].len();
  }
  return sum / std::size(fractions);
}

}  // namespace

QELinterval extend_curve(curve& extended, QELinterval const& wanted) {
  if (extended.periodic() || extended.undefined()) return extended.param_range();
  QELinterval const natural = extended.natural_range();
  QELinterval const target = grown_range(extended.param_range(), wanted, natural, extended.natural_period());
  if (CUR_is_intcurve(extended) && extended.natural_form() == OPEN && !(natural >> target)) {
    auto& procedural = as<intcurve>(extended);
    // A reversed curve runs against its definition, whose range is therefore the negated one.
    procedural.own_int_cur().extend(procedural.reversed() ? -(natural | target) : natural | target);
  }
  if (extended.subsetted()) extended.limit(target);
  return extended.param_range();
}

QELpar_box extend_surface(surface& extended, QELpar_box const& wanted) {
  if (extended.undefined()) return extended.param_range();
  QELpar_box target, definition_target;
  bool outgrows = false;
  for (int const d : {u_direction, v_direction}) {
    QELinterval const natural = extended.natural_range(d);
    target.range(d) = grown_range(extended.range(d), wanted.range(d), natural, extended.natural_period(d));
    // A direction that is not open keeps its natural range in the definition; there only the
    // limits can grow.
    definition_target.range(d) = extended.natural_form(d) == OPEN ? natural | target.range(d) : natural;
    outgrows = outgrows || !(natural >> definition_target.range(d));
  }
  if (outgrows && extended.parametric()) as<spline>(extended).own_spl_sur().extend(definition_target);
  for (int const d : {u_direction, v_direction}) {
    if (extended.subsetted(d)) extended.limit(d, target.range(d));
  }
  return extended.param_range();
}

QELpar_box extend_spl_sur(spl_sur& extended, QELpar_box const& wanted) {
  QELpar_box target = extended.range();
  for (int const d : {u_direction, v_direction}) {
    // The present range also serves as the natural one, so an unbounded wish leaves a bounded end
    // alone.
    if (extended.form(d) == OPEN) target.range(d) = grown_range(target.range(d), wanted.range(d), target.range(d), 0.0);
  }
  if (!(extended.range() >> target)) extended.extend(target);
  return extended.range();
}

std::unique_ptr<spline> extend_spline(surface const& original, double length) {
  if (!SUR_is_spline(original) || original.undefined()) return nullptr;
  QELpar_box wanted = original.param_range();
  for (int const d : {u_direction, v_direction}) {
    if (original.closed(d)) continue;
    for (int const outward : {-1, 1}) {
      double const edge = outward < 0 ? original.range(d).start_pt() : original.range(d).end_pt();
      if (original.singular(d, edge)) continue;
      double const speed = mean_speed_across_edge(original, d, edge);
      // Length over speed gives the parameter step: 5 at speed 2 moves the edge by 2.5. As the
      // speed is a mean taken at the edge, the length gained is approximate.
      if (speed > 0.0) wanted.range(d) |= edge + outward * length / speed;
    }
  }
  auto extended = std::make_unique<spline>(as<spline>(original));
  extend_surface(*extended, wanted);
  return extended;
}

}  // namespace qel
