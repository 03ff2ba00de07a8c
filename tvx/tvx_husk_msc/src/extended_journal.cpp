#include "tvx/tvx_husk_msc/extended_journal.hpp"

#include "kernel/base/errors.hpp"

namespace qel {

void J_api_make_radius_constant(double, OrvoOptions*) { not_built_yet("J_api_make_radius_constant"); }
void J_api_make_radius_fixed_width(double, OrvoOptions*) { not_built_yet("J_api_make_radius_fixed_width"); }
void J_api_make_radius_two_ends(double, double, OrvoOptions*) { not_built_yet("J_api_make_radius_two_ends"); }
void J_api_make_radius_rnd_chamfer(double, double, double, double, OrvoOptions*) {
  not_built_yet("J_api_make_radius_rnd_chamfer");
}
void J_api_make_radius_rot_ellipse(double, double, double, double, double, double, bool, OrvoOptions*) {
  not_built_yet("J_api_make_radius_rot_ellipse");
}
void J_api_make_radius_param_rads(std::span<double const>, std::span<double const>, OrvoOptions*) {
  not_built_yet("J_api_make_radius_param_rads");
}
void J_api_make_radius_param_rads_tan(std::span<double const>, std::span<double const>, radius_end_slopes const&,
                                      OrvoOptions*) {
  not_built_yet("J_api_make_radius_param_rads_tan");
}
void J_api_make_radius_pos_rads(ENTITY const*, std::span<QELposition const>, std::span<double const>,
                                radius_end_slopes const&, OrvoOptions*) {
  not_built_yet("J_api_make_radius_pos_rads");
}
void J_api_make_radius_spline_rad(bs3_curve_def const*, OrvoOptions*) { not_built_yet("J_api_make_radius_spline_rad"); }
void J_api_make_radius_holdline(ENTITY const*, OrvoOptions*) { not_built_yet("J_api_make_radius_holdline"); }
void J_api_set_tvk_blends(ENTITY_LIST const&, var_cross_section const*, CURVE const*, EDGE const*, EDGE const*,
                          ENTITY const*, ENTITY const*, bool, bool, double, double, EDGE const*, OrvoOptions*) {
  not_built_yet("J_api_set_tvk_blends");
}
void J_api_tvk_chamfer_edges(ENTITY_LIST const&, double, double, double, double, double, double, OrvoOptions*) {
  not_built_yet("J_api_tvk_chamfer_edges");
}

void J_api_blend_holdline(ENTITY_LIST const&, ENTITY_LIST const&, bool, bool, OrvoOptions*) {
  not_built_yet("J_api_blend_holdline");
}
void J_api_blend_holdline_face_face(FACE const*, FACE const*, ENTITY_LIST const&, bool, opt_ref<QELposition const>, int,
                                    OrvoOptions*) {
  not_built_yet("J_api_blend_holdline_face_face");
}
void J_api_blend_edges_pos_rad(ENTITY_LIST const&, std::span<QELposition const>, std::span<double const>,
                               radius_end_slopes const&, OrvoOptions*) {
  not_built_yet("J_api_blend_edges_pos_rad");
}
void J_api_tvk_vblend(EDGE const*, double, double, OrvoOptions*) { not_built_yet("J_api_tvk_vblend"); }
void J_api_tvk_vblend(ENTITY_LIST const&, double, double, OrvoOptions*) { not_built_yet("J_api_tvk_vblend"); }
void J_api_tvk_slice(BODY const*, BODY const*, OrvoOptions*) { not_built_yet("J_api_tvk_slice"); }
void J_api_tvk_imprint(BODY const*, ENTITY_LIST const&, OrvoOptions*) { not_built_yet("J_api_tvk_imprint"); }

}  // namespace qel
