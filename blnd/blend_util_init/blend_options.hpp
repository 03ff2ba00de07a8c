// Every run-time option of blending, and the panel of feature switches.
//
// Read an option at each use: `on()`, `count()`, `value()` or `string()`. Change one for a while with `option_scope`.
#pragma once

#include "kernel/base/options.hpp"
#include "kernel/base/version.hpp"

namespace qel {

// The fix driver and its retries.
extern option_header blend_mix_convexity;
extern option_header bl_split_miter_seq;
extern option_header bl_3curve_evaluator;
extern option_header bl_tol_hot;  // -1 until the tolerant attempt makes it 1, so `on()` is true by default
extern option_header bl_retry_allow;
extern option_header bl_retry_detect_success;
extern option_header blend_make_simple;

// Stage one and the blend graph.
extern option_header bl_new_technology;
extern option_header add_bl_atts_opt;
extern option_header new_blngraph;
extern option_header blnd_process_graphs;
extern option_header new_ee_ents;
extern option_header blend_concurrent;
extern option_header bl_smooth_check;
extern option_header remote_ints;
extern option_header sheet_endcap_fraction;

// Spines and blend surfaces.
extern option_header bl_spine_check;
extern option_header rb_replace_pipe;
extern option_header bl_analytic_spine;
extern option_header new_start_pt;
extern option_header output_tvk_vr_blend_geom;

// Capping.
extern option_header bl_new_capping;
extern option_header bl_cap_box_factor;
extern option_header cap_spcl_case;
extern option_header cap_preference;
extern option_header bl_consistent_cap;
extern option_header force_capping;

// Mitring.
extern option_header new_mitre;
extern option_header new_mitre_cross;
extern option_header bl_cap_mitre;

// Vertex blends.
extern option_header v_blend_opt;
extern option_header v_blend_opt_rb;
extern option_header vbl_check;
extern option_header vbl_quick_check;
extern option_header vtx_blnd_simple;
extern option_header vtx_blnd_simple_1;

// Preview.
extern option_header bl_preview_tightness;
extern option_header bl_preview_approx_sf;

// Defining curves of variable-radius blends.
extern option_header bl_new_def;
extern option_header drive_curve_c2;
extern option_header bl_drive_close_c2;
extern option_header bl_drive_npts;
extern option_header bl_drive_spread;

// Entity-entity blends.
extern option_header tvx_off_xcurves;
extern option_header tvx_caps;
extern option_header tvx_require_on_support;
extern option_header tvx_remote_ints;
extern option_header bl_new_mate;

// Re-blending.
extern option_header new_unstable_vertex_checks;
extern option_header heal_check_bl_atts;
extern option_header heal_rem_mergeable_x_edges;

void blend_options_FORCE_LINK();

class bl_feature {
 public:
  static bl_feature const panel;

  bool multiple_miter_version() const;
  // Is told the BL_RETRY_ code of a second method that has succeeded. Nobody listens yet, so the answer is always
  // false.
  bool detect_bl_retry_success(int code) const;

  OrvoVersion version_15_0_0{15, 0, 0};
  OrvoVersion version_14_0_0{14, 0, 0};
  OrvoVersion version_13_0_1{13, 0, 1};
  OrvoVersion version_11_0_0{11, 0, 0};
};

}  // namespace qel
