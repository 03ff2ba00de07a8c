#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"

#include "kernel/base/debug.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {

namespace {

subtype_registration const face_face("srfsrfblndsur", &srf_srf_v_bl_spl_sur::restore);
subtype_registration const edge_face("crvsrfblndsur", &crv_srf_v_bl_spl_sur::restore);
subtype_registration const edge_edge("crvcrvblndsur", &crv_crv_v_bl_spl_sur::restore);
subtype_registration const tangent_edge("srfcrvfreeblndsur", &sfcv_free_bl_spl_sur::restore);

}  // namespace

var_blend_spl_sur::var_blend_spl_sur(blend_support left, blend_support right, bool convex, curve const& defining,
                                     QELinterval const& v_range, std::unique_ptr<var_radius> left_radius,
                                     std::unique_ptr<var_radius> right_radius, var_cross_section const* section,
                                     curve const* loft)
    : blend_spl_sur(std::move(left), std::move(right), defining, v_range, CLOSURE_UNSET),
      convex_(convex),
      section_(section ? *section : var_cross_section()),
      own_range_(v_range) {
  if (loft) loft_ = std::make_shared<BOUNDED_CURVE>(loft, loft->param_range());
  set_radius(std::move(left_radius), std::move(right_radius));
  set_envelope(env_srf.on());
}

void var_blend_spl_sur::set_envelope(bool envelope) {
  envelope_ = envelope && is_circular();
  reset_approximations();
}

void var_blend_spl_sur::set_radius(std::unique_ptr<var_radius> left, std::unique_ptr<var_radius> right) {
  if (!left) sys_error(VRBLN_BAD_RADIUS);
  radii_[blend_left] = std::move(left);
  radii_[blend_right] = right ? std::shared_ptr<var_radius const>(std::move(right)) : radii_[blend_left];
  reset_approximations();
}

void var_blend_spl_sur::set_radius_bounds(QELinterval const&) { not_built_yet("set_radius_bounds"); }
void var_blend_spl_sur::set_cross_section(var_cross_section const& section) { section_ = section; }
void var_blend_spl_sur::calibrate_radius(double, double) { not_built_yet("calibrate_radius"); }
void var_blend_spl_sur::uncalibrate_radius() { not_built_yet("uncalibrate_radius"); }
double var_blend_spl_sur::radius(double, blend_surface_side) const { not_built_yet("var_blend_spl_sur::radius"); }
double var_blend_spl_sur::minimum_radius(QELinterval const&, blend_surface_side) const {
  not_built_yet("minimum_radius");
}
double var_blend_spl_sur::maximum_radius(QELinterval const&, blend_surface_side) const {
  not_built_yet("maximum_radius");
}
double var_blend_spl_sur::minimum_radius(QELinterval const&) const { not_built_yet("minimum_radius"); }
double var_blend_spl_sur::maximum_radius(QELinterval const&) const { not_built_yet("maximum_radius"); }
double var_blend_spl_sur::end_radius(bool) const { not_built_yet("end_radius"); }
double var_blend_spl_sur::end_rad_slope(bool) const { not_built_yet("end_rad_slope"); }
bool var_blend_spl_sur::zero_end_radius(bool at_start, double tol) const {
  return std::abs(end_radius(at_start)) < tol;
}
bool var_blend_spl_sur::zero_end_rad_slope(bool at_start, double tol) const {
  return std::abs(end_rad_slope(at_start)) < tol;
}
bool var_blend_spl_sur::is_circular() const { return section_.is_circular() && !two_radii(); }
v_bl_contacts var_blend_spl_sur::eval_springs(double, int, v_bl_contacts const*) const {
  not_built_yet("eval_springs");
}
bool var_blend_spl_sur::raise_level(v_bl_contacts&, int) const { not_built_yet("raise_level"); }
void var_blend_spl_sur::start_from(v_bl_contacts const&) { not_built_yet("start_from"); }
v_bl_contacts var_blend_spl_sur::int_spring_curve(blend_surface_side, curve const&, v_bl_contacts const*) const {
  not_built_yet("int_spring_curve");
}
bool var_blend_spl_sur::blend_too_big(v_bl_contacts const&) const { not_built_yet("blend_too_big"); }
bs3_curve_ptr var_blend_spl_sur::make_cross_curve(v_bl_contacts const&) const { not_built_yet("make_cross_curve"); }
ratBez_section var_blend_spl_sur::get_section(v_bl_contacts const&, int) const { not_built_yet("get_section"); }
void var_blend_spl_sur::extend_blend_support(blend_surface_side, QELinterval const&) {
  not_built_yet("extend_blend_support");
}
void var_blend_spl_sur::calculate_support_pcurves(list_of_contacts const&) {
  not_built_yet("calculate_support_pcurves");
}
std::size_t var_blend_spl_sur::size() const { return sizeof(*this) + blend_size(); }
void var_blend_spl_sur::transform(QELtransf const&) { not_built_yet("var_blend_spl_sur::transform"); }
void var_blend_spl_sur::save_data() const { not_built_yet("var_blend_spl_sur::save_data"); }
void var_blend_spl_sur::debug(char const* leader, FILE* file) const { blend_spl_sur::debug(leader, file); }
void var_blend_spl_sur::make_slice(v_bl_contacts&, int, v_bl_contacts const*) const { not_built_yet("make_slice"); }
void var_blend_spl_sur::restore_var_blend() { not_built_yet("restore_var_blend"); }

srf_srf_v_bl_spl_sur::srf_srf_v_bl_spl_sur(surface const& left, surface const& right, bool convex,
                                           curve const& defining, QELinterval const& v_range,
                                           std::unique_ptr<var_radius> left_radius,
                                           std::unique_ptr<var_radius> right_radius, var_cross_section const* section,
                                           curve const* loft)
    : var_blend_spl_sur(blend_support(left), blend_support(right), convex, defining, v_range, std::move(left_radius),
                        std::move(right_radius), section, loft) {}
use_handle<spl_sur> srf_srf_v_bl_spl_sur::copy() const { return new srf_srf_v_bl_spl_sur(*this); }
use_handle<subtype_object> srf_srf_v_bl_spl_sur::restore() { not_built_yet("srf_srf_v_bl_spl_sur::restore"); }

crv_srf_v_bl_spl_sur::crv_srf_v_bl_spl_sur(surface const&, curve const*, surface const&, curve const*, bool,
                                           curve const&, QELinterval const&, std::unique_ptr<var_radius>,
                                           std::unique_ptr<var_radius>, var_cross_section const*, curve const*) {
  not_built_yet("crv_srf_v_bl_spl_sur");
}
use_handle<spl_sur> crv_srf_v_bl_spl_sur::copy() const { return new crv_srf_v_bl_spl_sur(*this); }
use_handle<subtype_object> crv_srf_v_bl_spl_sur::restore() { not_built_yet("crv_srf_v_bl_spl_sur::restore"); }

crv_crv_v_bl_spl_sur::crv_crv_v_bl_spl_sur(surface const&, curve const*, surface const&, curve const*, bool,
                                           curve const&, QELinterval const&, std::unique_ptr<var_radius>,
                                           std::unique_ptr<var_radius>, var_cross_section const*, curve const*) {
  not_built_yet("crv_crv_v_bl_spl_sur");
}
use_handle<spl_sur> crv_crv_v_bl_spl_sur::copy() const { return new crv_crv_v_bl_spl_sur(*this); }
use_handle<subtype_object> crv_crv_v_bl_spl_sur::restore() { not_built_yet("crv_crv_v_bl_spl_sur::restore"); }

sfcv_free_bl_spl_sur::sfcv_free_bl_spl_sur(surface const&, curve const*, surface const&, curve const*, bool,
                                           curve const&, QELinterval const&, std::unique_ptr<var_radius>,
                                           std::unique_ptr<var_radius>, var_cross_section const*, curve const*) {
  not_built_yet("sfcv_free_bl_spl_sur");
}
use_handle<spl_sur> sfcv_free_bl_spl_sur::copy() const { return new sfcv_free_bl_spl_sur(*this); }
use_handle<subtype_object> sfcv_free_bl_spl_sur::restore() { not_built_yet("sfcv_free_bl_spl_sur::restore"); }

bool march(var_blend_spl_sur const&, double, list_of_contacts&) { not_built_yet("march"); }
std::unique_ptr<bs3_surf_def> cubic_bspline_srf(std::span<ratBez_section const>, std::span<double const>) {
  not_built_yet("cubic_bspline_srf");
}

}  // namespace qel
