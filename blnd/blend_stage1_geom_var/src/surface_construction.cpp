// The surface, spine and springs of a variable-radius blend whose slices have been marched.
#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "kernel/blend_surfaces/list_of_contacts.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {

namespace {

// A point where the ball turns on the spot.
point_cur make_point_cur(spline const& whole, var_blend_spl_sur const& swept, blend_surface_side side) {
  double const u = side == blend_left ? 0.0 : 1.0;
  QELinterval const range = swept.v_range();
  std::unique_ptr<curve> const spring = whole.v_param_line(u);
  if (!spring) return point_cur(whole.eval_position({u, range.start_pt()}), range.start_pt());

  blend_support const& support = swept.support(side);
  if (support.type() != blend_support_surface) return point_cur(*spring, range);
  pcurve const on_support(bs2_curve_copy(support.get_bs2_curve()), QELresfit, *support.get_surface());
  opt_ref<pcurve const> const known = on_support.undefined() ? NULL_REF : opt_ref(on_support);
  return point_cur(*spring, range, stripc(*spring, *support.get_surface(), known), *support.get_surface());
}

ffblend_geom_ptr geometry_on(var_blend_spl_sur& swept) {
  spline const whole{use_handle<spl_sur>(&swept)};
  point_cur left = make_point_cur(whole, swept, blend_left);
  left.negate();
  return make_handle<ffblend_geom>(std::move(left), make_point_cur(whole, swept, blend_right),
                                   point_cur(swept.def_curve(), swept.v_range()), &whole);
}

// Settles the surface's range between the first and the last slice.
bool span_slices(var_blend_spl_sur& swept, list_of_contacts const& slices) {
  QELinterval const range(slices.first()->v, slices.end()->v);
  swept.calculate_support_pcurves(slices);
  double const start = swept.v_closure() == PERIODIC ? range.start_pt() : range.mid_pt();
  return swept.make_approximating_surface(range, start);
}

// How far a B-spline strays from the surface between slices.
double strays_by(bs3_surf_def const& fitted, var_blend_spl_sur const& swept, std::span<double const> params) {
  constexpr int samples = 5;
  double worst = 10.0 * QELresabs;
  for (std::size_t i = 1; i < params.size(); ++i) {
    for (int k = 1; k <= samples; ++k) {
      double const v = std::lerp(params[i - 1], params[i], static_cast<double>(k) / (samples + 1));
      for (double const u : {0.0, 0.5, 1.0}) {
        QELposition const exact = swept.evaluate({u, v}, 0, nullptr);
        worst = std::max(worst, distance(exact, fitted.evaluate({u, v}, 0, nullptr)));
      }
    }
  }
  return worst;
}

}  // namespace

ffblend_geom_ptr ATTRIB_VAR_BLEND::construct_geom() {
  if (cached_geom()) return cached_geom();
  if (!blend_splsur()->fits_itself()) return construct_geom_old();
  if (!span_slices(*blend_splsur(), contacts())) return nullptr;
  ffblend_geom_ptr const geom = geometry_on(*blend_splsur());
  set_cached_geom(geom.get());
  return geom;
}

// For a surface that leaves its B-spline to the caller: one through the sections of the slices.
ffblend_geom_ptr ATTRIB_VAR_BLEND::construct_geom_old() {
  var_blend_spl_sur& swept = *blend_splsur();
  if (contacts().count() < 2 || !span_slices(swept, contacts())) return nullptr;
  std::vector<ratBez_section> sections;
  std::vector<double> params;
  for (v_bl_contacts const& slice : contacts().slices()) {
    sections.push_back(swept.get_section(slice));
    params.push_back(slice.v);
    if (sections.back().size() == 0) return nullptr;
  }
  std::unique_ptr<bs3_surf_def> fitted = cubic_bspline_srf(sections, params);
  if (!fitted) return nullptr;
  double const tolerance = strays_by(*fitted, swept, params);
  swept.set_sur(std::move(fitted));
  swept.set_fitol(tolerance);
  ffblend_geom_ptr const geom = geometry_on(swept);
  set_cached_geom(geom.get());
  return geom;
}

}  // namespace qel
