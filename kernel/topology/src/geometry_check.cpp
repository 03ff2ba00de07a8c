/*
 * Picks out of the wanted statuses those that the geometry shows. Kinks and creases are sought by
 * comparing directions on both sides of each place where a first derivative may jump. Every other
 * status rests on the one general check, so a failure there reports all of those together. Curves
 * other than intcurves, and surfaces that are not parametric, give an empty list.
 */
#include "kernel/topology/geometry_check.hpp"

#include <algorithm>

#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

namespace {

constexpr double crease_angle = 1e-5;
constexpr int samples_along_crease = 8;

bool has_kink(curve const& geometry) {
  return std::ranges::any_of(geometry.discontinuities(1), [&](double t) {
    // A mere jump in speed leaves the two directions parallel, and so is no kink.
    return !parallel(geometry.eval_direction(t, -1), geometry.eval_direction(t, 1), crease_angle);
  });
}

bool has_crease(surface const& geometry) {
  for (int direction : {u_direction, v_direction}) {
    for (double const value : geometry.discontinuities(direction, 1)) {
      for (int i = 0; i < samples_along_crease; ++i) {
        QELpar_pos uv(value, value);
        // The samples lie at 1/16, 3/16 and so on to 15/16 of the other range, clear of its ends,
        // where a pole would leave no normal.
        uv[1 - direction] = geometry.range(1 - direction).interpolate((i + 0.5) / samples_along_crease);
        surface_derivs const below = geometry.eval_derivs(uv, 1, quadrant_below_below);
        surface_derivs const above = geometry.eval_derivs(uv, 1, quadrant_above_above);
        // A jump of Su or Sv within the tangent plane leaves the normal as it was, and passes.
        if (!parallel(cross(below.Su(), below.Sv()), cross(above.Su(), above.Sv()), crease_angle)) return true;
      }
    }
  }
  return false;
}

}  // namespace

check_status_list d3_cu_check(curve const& geometry, check_status_list const& wanted) {
  check_status_list found;
  if (!CUR_is_intcurve(geometry)) return found;
  std::ranges::copy_if(wanted, std::back_inserter(found), [&](check_status status) {
    return status == check_non_G1 ? has_kink(geometry) : !check_curve_ok(geometry);
  });
  return found;
}

check_status_list d3_sf_check(surface const& geometry, check_status_list const& wanted) {
  check_status_list found;
  if (!geometry.parametric()) return found;
  std::ranges::copy_if(wanted, std::back_inserter(found), [&](check_status status) {
    return status == check_non_G1 ? has_crease(geometry) : !check_surface_ok(geometry);
  });
  return found;
}

}  // namespace qel
