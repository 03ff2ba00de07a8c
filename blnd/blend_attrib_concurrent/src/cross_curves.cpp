/*
 * Makes the curve across a blend between its two contact points: a straight line for a chamfer,
 * otherwise an arc about the given centre. The result is null when a contact is missing, when both
 * coincide, or when no arc can be found.
 */
#include <cmath>
#include <numbers>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "kernel/geometry/analytic_curves.hpp"

namespace qel {

namespace {

std::unique_ptr<curve> chord(QELposition const& first, QELposition const& second) {
  return std::make_unique<straight>(interpolate(0.5, first, second), normalise(second - first));
}

std::unique_ptr<curve> shorter_arc(QELposition const& first, QELposition const& second, QELposition const& centre) {
  QELvector const from = first - centre;
  double const radius = from.len();
  // Both points must be equally far from the centre within QELresabs, or no circle passes through
  // them.
  if (radius <= QELresabs || std::fabs(radius - distance(second, centre)) >= QELresabs) return nullptr;
  QELvector const normal = from * (second - centre);
  QELvector const middle = interpolate(0.5, first, second) - centre;
  // Opposite points leave the plane of the arc undecided.
  if (normal.is_zero() || middle.is_zero()) return nullptr;
  // The major axis points at the middle of the arc, which puts parameter 0 there: a quarter arc
  // runs from -pi/4 to pi/4.
  auto arc = std::make_unique<ellipse>(centre, normalise(normal), radius * normalise(middle));
  double const start = arc->param(first);
  double end = arc->param(second);
  // Keeps the interval rising if the parameters wrap round between the two points.
  if (end < start) end += 2.0 * std::numbers::pi;
  arc->limit(QELinterval(start, end));
  return arc;
}

}  // namespace

std::unique_ptr<curve> ATTRIB_CONC_BLEND::find_ffblend_cross_curve(ffblend_geom*, opt_ref<plane const>,
                                                                   opt_ref<QELbox const>,
                                                                   opt_ref<QELposition const> left,
                                                                   opt_ref<QELposition const> right,
                                                                   opt_ref<QELposition const> centre) {
  if (!left || !right || distance(*left, *right) <= QELresabs) return nullptr;
  if (is_chamfer()) return chord(*left, *right);
  return centre ? shorter_arc(*left, *right, *centre) : nullptr;
}

}  // namespace qel
