// The surface, spine and springs of a variable-radius blend whose slices have been marched.
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom/blend_geometry.hpp"
#include "kernel/blend_surfaces/list_of_contacts.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

// A point where the ball turns on the spot.
point_cur make_point_cur(spline const& whole, var_blend_spl_sur const& swept, blend_surface_side side) {
  double const u = side == blend_left ? 0.0 : 1.0;
  QELinterval const range = swept.v_range();
  std::unique_ptr<curve> const spring = whole.v_param_line(u);
  if (!spring) return point_cur(whole.eval_position({u, range.start_pt()}), range.start_pt());

  blend_support const& support = swept.support(side);
  pcurve const on_support(bs2_curve_copy(support.get_bs2_curve()), QELresfit, *support.get_surface());
  opt_ref<pcurve const> const known = on_support.undefined() ? NULL_REF : opt_ref(on_support);
  return point_cur(*spring, range, stripc(*spring, *support.get_surface(), known), *support.get_surface());
}

}  // namespace

ffblend_geom_ptr ATTRIB_VAR_BLEND::construct_geom() {
  if (cached_geom()) return cached_geom();
  var_blend_spl_sur& swept = *blend_splsur();
  QELinterval const range(contacts().first()->v, contacts().end()->v);
  swept.set_v_range(range.start_pt(), range.end_pt());
  if (!swept.make_approximating_surface(range, swept.v_closure() == PERIODIC ? range.start_pt() : range.mid_pt())) {
    return nullptr;
  }
  spline const whole{use_handle<spl_sur>(&swept)};
  point_cur left = make_point_cur(whole, swept, blend_left);
  left.negate();
  ffblend_geom_ptr const geom = make_handle<ffblend_geom>(std::move(left), make_point_cur(whole, swept, blend_right),
                                                          point_cur(swept.def_curve(), swept.v_range()), &whole);
  set_cached_geom(geom.get());
  return geom;
}

}  // namespace qel
