/*
 * Projects the part of an interpolated curve that falls within an interval onto a target surface.
 * The interval is first cut down to the curve's own range, then the feet are interpolated as a new
 * curve, and a cross surface is built along it. Curve, cross surface and any pcurve on the target
 * are returned together.
 */
#include "blnd/blend_stage1_geom/src/interpolated_projection.hpp"

#include "blnd/blend_stage1_geom/curve_intervals.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/curve_interp.hpp"

namespace qel {

QELinterval interval_overlap(QELinterval a, QELinterval b, curve const& cur) {
  QEL_TRACE_ITEMS(blending_module_header, 40, "\n\tinterval_overlap: a ", a, " and ", b, "\n");
  if (a.empty() || b.empty()) return {};

  // Stays in force when the common part is not a finite interval.
  QELinterval result = a;
  curve_interval const common = curve_interval(a, &cur) & curve_interval(b, &cur);
  if (common.kind() == ci_finite) {
    double start = common.start_pt(), end = common.end_pt();
    // On a periodic curve the common part may run across the seam. With period 6.28, start 5 and
    // end 1, the result is 5 to 7.28 if b contains 5, and -1.28 to 1 otherwise.
    if (cur.periodic() && end < start) b >> start ? end += cur.param_period() : start -= cur.param_period();
    result = {start, end};
  }
  QEL_TRACE_ITEMS(blending_module_header, 40, "\n\tresult: ", result);
  return result;
}

namespace {

// Null if the surface equals neither of the two that the curve carries.
std::unique_ptr<pcurve> pcurve_on(surface const& sf, intcurve const& cur) {
  if (cur.surf1() && sf == *cur.surf1()) return cur.pcur(1);
  return cur.surf2() && sf == *cur.surf2() ? cur.pcur(2) : nullptr;
}

}  // namespace

point_cur_surf project_intcurve_to_surface(intcurve const& cur, surface const& target, opt_ref<surface const> reference,
                                           double offset, QELinterval const& interval, double fit_tol) {
  QELinterval const range = interval_overlap(cur.param_range(), interval, cur);
  std::unique_ptr<pcurve> const guide = reference && target.parametric() ? pcurve_on(*reference, cur) : nullptr;
  QEL_TRACE_ITEMS(blending_module_header, 30, "\nproject_intcurve_to_surface: tol ", fit_tol, "\n\ton_parametric ",
                  target.parametric(), " ", cur.reversed() ? "kerngeom/curve revd" : "", " offset ", offset, " range ",
                  range, "\n\tin interval: ", "\n\t\t", interval, "\n\tpcur is ", or_null(guide));
  // No overlap gives a default result, before any projection is tried.
  if (range.empty()) return {};

  std::optional<QELpar_pos> first_foot;
  // The pcurve's position at the start of the range serves as the first foot, so it is taken at
  // the same parameter where the projection begins.
  if (guide) first_foot = guide->eval_position(range.start_pt());
  proj_int_interp projection(cur, range, target,
                             opt_ref<QELpar_pos const>::from_pointer(first_foot ? &*first_foot : nullptr));
  intcurve const feet(projection);

  // A pcurve is asked of the projected curve only if a guide was found on the reference surface.
  std::unique_ptr<pcurve> const on_target = guide ? feet.pcur(1) : nullptr;
  auto const other_pcur = opt_ref<pcurve const>::from_pointer(on_target.get());
  std::unique_ptr<surface> const aux = cross_surface(feet, target, other_pcur);
  QEL_TRACE_ITEMS(blending_module_header, 30, "\n\tother_pcur ", on_target.get(), "\n\taux_surf ", aux.get());
  return point_cur_surf(
      point_cur(feet, interval, opt_ref<surface const>::from_pointer(aux.get()), NULL_REF, NULL_REF, other_pcur));
}

}  // namespace qel
