/*
 * Defines the options that steer blending, each with its text and its default, and the answers of
 * bl_feature, one of which rests on an option. Defaults are integers, reals or text, and the type
 * of the literal matters to the constructor: 8.0 is passed as a real, while 8 would be passed as
 * an integer.
 */
#include "blnd/blend_util_init/blend_options.hpp"

namespace qel {

option_header blend_mix_convexity("blend_mix_convexity", 1);
option_header bl_split_miter_seq("bl_split_miter_seq", 0);
option_header bl_3curve_evaluator("bl_3curve_eval#uator", 1);
// Variable and text differ here, and the # within the text hides it from a search for
// bl_tolerant_hot.
option_header bl_tol_hot("bl_tolerant_h#ot", -1);
option_header bl_retry_allow("bl_retry_a#llow", 1);
option_header bl_retry_detect_success("bl_retry_d#etect_success", 1);
option_header blend_make_simple("blend_make_s#imple", 1);

option_header bl_new_technology("bl_new_t#echnology", 3);
option_header add_bl_atts_opt("add_bl_atts", 0);
option_header new_blngraph("new_blng#raph", 1);
option_header blnd_process_graphs("blnd_process_graphs", 0);
option_header new_ee_ents("new_ee_ents", 1);
option_header blend_concurrent("blend_concurrent", 0);
option_header bl_smooth_check("bl_smooth_check", 1);
option_header remote_ints("bl_rem#ote_ints", 0);
option_header sheet_endcap_fraction("sheet_endcap_frac#tion", 0.25);

option_header bl_spine_check("bl_spine_check", 0);
option_header rb_replace_pipe("rb_repl#ace_pipe", 1);
option_header bl_analytic_spine("bl_ana#lytic_spine", 1);
option_header new_start_pt("new_start_pt", 0);
option_header output_tvk_vr_blend_geom("output_tvk#_vr_blend_geom", 0);

option_header bl_new_capping("bl_new_c#apping", 1);
option_header bl_cap_box_factor("bl_cap_box#_factor", 2.0);
option_header cap_spcl_case("cap_spcl#_case", 2);
// The only option here whose default is a text.
option_header cap_preference("cap_pref#erence", "old");
option_header bl_consistent_cap("bl_consistent_cap", 1);
option_header force_capping("force_cap#ping", 0);

option_header new_mitre("new_mitre", 1);
option_header new_mitre_cross("new_mitre_cross", 1);
option_header bl_cap_mitre("bl_cap_mitre", 0);

option_header v_blend_opt("v_blend_nsurf", 1);
option_header v_blend_opt_rb("v_blend_rb", 1);
option_header vbl_check("vbl_check", 0);
option_header vbl_quick_check("vbl_q#uick_check", 0);
option_header vtx_blnd_simple("vtx_blnd_simple", 1);
option_header vtx_blnd_simple_1("vtx_blnd_simple_1", 1);

option_header bl_preview_tightness("bl_pre#view_tightness", 8.0);
option_header bl_preview_approx_sf("bl_preview_app#rox_sf", 1);

option_header bl_new_def("bl_new_def#_curve", 2);
option_header drive_curve_c2("drive#_curve_c2", 0);
option_header bl_drive_close_c2("bl_drive_c#lose_c2", 0);
option_header bl_drive_npts("bl_drive_n#pts", 5);
option_header bl_drive_spread("bl_drive_s#pread", 0.01);

option_header tvx_off_xcurves("tvx_off_x#curves", 0);
option_header tvx_caps("tvx_c#aps", 1);
option_header tvx_require_on_support("tvx_require_on#_support", 1);
option_header tvx_remote_ints("tvx_rem#ote_ints", 0);
option_header bl_new_mate("bl_new_mate", 0);

option_header new_unstable_vertex_checks("new_unstable_vertex_checks", 1);
option_header heal_check_bl_atts("heal_check_bl_atts", 1);
option_header heal_rem_mergeable_x_edges("heal_rem_mergeable_x_edges", 0);

// Empty, but a reference to it makes the linker take this object file out of a static library, and
// the options above with it.
void blend_options_FORCE_LINK() {}

// This object is ready before any static initialiser runs. The option bl_cap_mitre, which
// multiple_miter_version reads, is not declared constinit, so that method should not be called
// from static initialisers of other files.
constinit bl_feature const bl_feature::panel;

// Needs both the option, whose default is 0, and version 15.0.0 or later: at 14.0.7 the answer is
// false even with the option on. The version is asked for only if the option is on.
bool bl_feature::multiple_miter_version() const {
  return bl_cap_mitre.on() && GET_ALGORITHMIC_VERSION() >= version_15_0_0;
}

// The answer is false whatever the code, which is why the parameter has no name.
bool bl_feature::detect_bl_retry_success(int /*code*/) const { return false; }

}  // namespace qel
