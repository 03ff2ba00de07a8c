// How a variable-radius blend finds its geometry.
#include "blnd/blend_attrib/var_blend.hpp"
#include "kernel/base/errors.hpp"

namespace qel {

// Defines the geometry methods of a variable-radius blend as placeholders: each passes a text to
// not_built_yet and computes nothing. Those with a result have no return statement, so they rely
// on that call not to return.
int ATTRIB_VAR_BLEND::set_for_blending() { not_built_yet("set_for_blending"); }
std::vector<v_bl_contacts> ATTRIB_VAR_BLEND::get_end_slice(bool, segend*) { not_built_yet("get_end_slice"); }
std::optional<v_bl_contacts> ATTRIB_VAR_BLEND::get_vert_blend_slice(bool) { not_built_yet("get_vert_blend_slice"); }
std::vector<v_bl_contacts> ATTRIB_VAR_BLEND::get_extreme_slice(bool, segend*) { not_built_yet("get_extreme_slice"); }
// Takes plain flags for the ends and sides, and reports before it looks at any argument, so the
// other slice is left untouched.
std::optional<v_bl_contacts> ATTRIB_VAR_BLEND::int_spring_crvs(bool, bool, ATTRIB_FFBLEND*, bool, bool,
                                                               std::optional<v_bl_contacts>*) {
  not_built_yet("int_spring_crvs");
}
bool ATTRIB_VAR_BLEND::march(double) { not_built_yet("march"); }
QELinterval ATTRIB_VAR_BLEND::march_range() const { not_built_yet("march_range"); }
std::optional<double> ATTRIB_VAR_BLEND::march_step(v_bl_contacts const*, bool, double) { not_built_yet("march_step"); }
ffblend_geom_ptr ATTRIB_VAR_BLEND::construct_geom() { not_built_yet("construct_geom"); }
ffblend_geom_ptr ATTRIB_VAR_BLEND::construct_geom_old() { not_built_yet("construct_geom_old"); }
// Reports a description of the task instead of the method's name, unlike the rest.
ffblend_geom_ptr ATTRIB_VAR_BLEND::find_ffblend_geometry(bool, bool, segend*, segend*, opt_ref<QELbox const>,
                                                         opt_ref<double>) {
  not_built_yet("variable-radius geometry");
}

}  // namespace qel
