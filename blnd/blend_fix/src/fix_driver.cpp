#include "blnd/blend_fix/fix_driver.hpp"

#include <cmath>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1/entity_retry.hpp"
#include "blnd/blend_stage1/stage_one.hpp"
#include "blnd/blend_stage1_protoend_vblend/edge_end_sections.hpp"
#include "blnd/blend_stage2/stage_three.hpp"
#include "blnd/blend_stage2/stage_two.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_stage4/ridged_faces.hpp"
#include "blnd/blend_stage4/stage_four.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/base/messages/intersect.hpp"
#include "kernel/blend_surfaces/solved_slices.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

BODY* blank_of(ENTITY_LIST const& ents) {
  ENTITY const* first = ents.first();
  return is_EDGE(first) || is_VERTEX(first) || is_BODY(first) ? get_owning_body(first) : nullptr;
}

void enter_stage(int& stage, int next) {
  ORVOExceptionCheck();
  stage = std::max(stage, next);
}

ENTITY_LIST blend_attributes_of(ENTITY_LIST const& ents) {
  ENTITY_LIST attributes;
  for (ENTITY const* entity : ents) attributes.add(find<ATTRIB_BLEND>(entity));
  return attributes;
}

void dump_sheet(BODY* sheet) {
  orvo_printf("\n\nResult of blend_stage_one saved to blend_sheet.orx\n");
  api_save_entity_list_file("blend_sheet.orx", {sheet});
}

// `retry_code` gets the failure that stage one hands back for the entity-entity retry to overcome.
void run_stages(ENTITY_LIST const& ents, BODY* blank, int& stage, bool pre_process, double tol, int& retry_code) {
  tolerance_scope const resolution(QELresabs);
  enter_stage(stage, 0);
  init_attrib_efint_list();
  add_ffblend_mark(ents);
  ENTITY_LIST attributes = blend_attributes_of(ents);

  enter_stage(stage, 1);
  int n_failed = 0;
  BODY* sheet = blend_stage_one(attributes, pre_process, &n_failed);
  if (failure_behind(n_failed) && failed_retries_report_the_first_failure()) {
    retry_code = failure_behind(n_failed);
    QELresabs = resolution.saved();
  }
  bool past_tight_corner = false;
  if (bl_retry_allow.on()) {
    bool used_entent = false;
    sheet = blend_stage_one_entent(ents, attributes, sheet, n_failed, used_entent, resolution.saved());
    past_tight_corner = used_entent && has_tight_corner(ents);
  }
  if (n_failed != 0 || !sheet) sys_error(BL_UNFIN_SHEET);
  if (blending_module_header.at_least(30)) dump_sheet(sheet);

  enter_stage(stage, 2);
  BODY* wire = blend_stage_two(sheet, blank);
  ENTITY_LIST blend_faces(faces_of(sheet));

  enter_stage(stage, 3);
  blend_stage_three(wire, sheet, blank, attributes);
  bool const tolerance_changed = std::abs(QELresabs - resolution.saved()) > QELresnor;
  QELresabs = resolution.saved();

  enter_stage(stage, 4);
  blend_stage_four(blank, blend_faces, tolerance_changed, tol, past_tight_corner);
}

// Blends that are made take a few thousand slices each, and hardly ever more than this. One that ends where no ball
// fits can take a thousand times as many, since each point near that end is a long search, and what rests on it
// searches among such points.
long most_slices_for(ENTITY_LIST const& ents) {
  constexpr long for_any = 40000, for_each = 20000;
  return for_any + for_each * ents.count();
}

bool is_one_of(int code, std::initializer_list<int> codes) { return std::ranges::find(codes, code) != codes.end(); }

bool tolerant_handling_may_help(int code) {
  return is_one_of(code, {BL_UNFIN_SHEET, TVX_NO_GEOM_EE, TVX_NO_GEOM_EF, TVX_CVXTY_VIOLATION, TVX_GEOM_EDGE_STAT,
                          INTERSECT_CURVE_FAILED, BOOL_OPEN_RESULT, BOOL_INCONSISTENT_RELATIONS});
}

bool raised_tolerance_may_help(int code) {
  return tolerant_handling_may_help(code) ||
         is_one_of(code,
                   {BL_CAP_COMPLEX, BL_FOUR_ED_MXD, BL_MITRE_AWRY, TVX_NO_GEOM_FF, TVX_CAP_COMPLEX, TVX_INCONS_SEGMS,
                    VRBLN_NO_GEOMETRY, BOOL_INCONSISTENT_GRAPH, BOOL_BAD_LOOPS, BOOL_UNDECIDED});
}

// Up to five runs, each undone if it fails. A retry's failure replaces the first only where it is the more exact.
class retrying_fix {
 public:
  retrying_fix(ENTITY_LIST const& ents, int& stage, bool pre_process)
      : ents_(ents), blank_(blank_of(ents)), stage_(stage), pre_process_(pre_process) {}

  void run() {
    bool const sections_may_be_to_blame = try_quickly();
    if (reporting() && failed_with({BL_RETRY_BL_ENT_ENT_SUCCESS, BL_RETRY_DOMITRE_OLD_CURSSP, BL_RETRY_DOMITRE_CCI})) {
      check_outcome(result_);
    }
    if (sections_may_be_to_blame && allowance_.left()) retry_with_tried_sections();
    if (!result_.ok() && allowance_.left()) retry_with_exact_curves();
    if (!result_.ok() && allowance_.left()) retry_without_pre_processing();
    if (!result_.ok() && allowance_.left()) retry_tolerantly();
    check_outcome(result_);
  }

 private:
  static bool reporting() { return bl_feature::panel.detect_bl_retry_success(bl_feature::any_retry); }
  bool failed_with(std::initializer_list<int> codes) const { return is_one_of(result_.error_number(), codes); }

  outcome attempt(bool pre_process) {
    return bulletin_block([&] { fix_blends_internal(ents_, stage_, pre_process, QELresabs); });
  }

  bool try_quickly() {
    untried_sections_scope const untried;
    result_ = attempt(pre_process_);
    blend_error_info const* const known = blend_error_of(result_);
    return failed_with({BL_NO_VTX_GEOM}) && known && untried.used_at(known->entity0());
  }

  void take_if_success(outcome const& retry, int report) {
    if (!retry.ok()) return;
    if (reporting()) sys_error(report);
    result_ = retry;
  }

  void retry_with_exact_curves() {
    if (!QELblnd_approx_curves_used || failed_with({BL_BAD_LOOP})) return;
    QELblnd_use_approx_curves = QELblnd_approx_curves_used = false;
    result_ = attempt(pre_process_);
    take_if_success(result_, BL_RETRY_FIX_BL_INT1);
  }

  void retry_with_tried_sections() {
    if (outcome const retry = attempt(pre_process_); retry.ok()) result_ = retry;
  }

  void retry_without_pre_processing() {
    if (!pre_process_ || !failed_with({TVX_CVXTY_VIOLATION, VRBLN_NO_GEOMETRY, VRBLN_MARCH_FAILED, BL_BLEND_TOO_BIG}))
      return;
    ATTRIB_VAR_BLEND* blend = find_var_ffblend_attrib(ents_.first());
    if (blend && blend->radius_form() == functional && blend->def_curve()) {
      take_if_success(attempt(false), BL_RETRY_FIX_BL_INT2);
    }
  }

  void retry_tolerantly() {
    constexpr int undecided = -1;
    int const code = result_.error_number();
    if (bl_tol_hot.count() == undecided && tolerant_handling_may_help(code) && !is_tolerant(blank_)) {
      option_scope const tolerant(bl_tol_hot, 1);
      take_if_success(attempt(pre_process_), BL_RETRY_FIX_BL_INT3);
    } else if (QELresabs < QELresfit && raised_tolerance_may_help(code)) {
      option_scope const tolerant(bl_tol_hot, 1);
      take_if_success(bulletin_block([&] { run_at_raised_tolerance(); }), BL_RETRY_FIX_BL_INT4);
      if (result_.ok()) sys_warning(BOOL_TOLERANCE_RAISED);
    }
  }

  // Whatever misses the caller's resolution afterwards becomes tolerant.
  void run_at_raised_tolerance() {
    double const asked = QELresabs;
    {
      tolerance_scope const raised(QELresabs, raised_tolerance());
      fix_blends_internal(ents_, stage_, pre_process_, asked);
    }
    check_outcome(api_check_edge_errors(ENTITY_LIST(edges_of(blank_)), asked));
    check_outcome(api_check_vertex_errors(ENTITY_LIST(vertices_of(blank_)), asked));

    // What only touched at the raised resolution may cross at the caller's.
    reject_faulty_changes(blank_);
  }

  double raised_tolerance() const {
    if (is_tolerant(blank_)) return std::max(QELresfit, largest_tolerance());
    ATTRIB_CONST_ROUND const* round = find<ATTRIB_CONST_ROUND>(ents_.first());
    bool const tiny = round && round->radius() < QELresfit && retry_is_finer_than_a_tiny_round();
    return tiny ? 0.5 * round->radius() : QELresfit;
  }

  double largest_tolerance() const {
    double largest = QELresabs, found = 0.0;
    for (ENTITY const* entity : ents_) {
      EDGE const* edge = entity_cast<EDGE>(entity);
      edge ? walk_connected_find_max_tolerance(edge, found) : find_max_tolerance(entity, found);
      largest = std::max(largest, found);
    }
    return largest;
  }

  ENTITY_LIST const& ents_;
  BODY* const blank_;
  int& stage_;
  bool const pre_process_;
  retry_allowance const allowance_;
  outcome result_;
};

// The setters store these untested.
void reject_non_finite_ends(ENTITY_LIST const& ents) {
  for (ENTITY const* entity : ents) {
    ATTRIB_FFBLEND const* const blend = find<ATTRIB_FFBLEND>(entity);
    if (!blend) continue;
    for (blend_end const which_end : {at_start, at_end}) {
      ffblend_end const& end = blend->end_data(which_end);
      if (!std::isfinite(end.setback + end.stop_angle + (end.setback_diff_set ? end.setback_diff : 0.0)))
        bl_sys_error(API_OUT_OF_RANGE, entity);
    }
  }
}

ENTITY_LIST split_where_convexity_changes(ENTITY_LIST const& ents) {
  ENTITY_LIST work;
  work.add(ents);
  for (ENTITY* entity : ents) {
    EDGE* edge = entity_cast<EDGE>(entity);
    if (edge && edge->get_convexity() == edge_cvty_mixed && is_ATTRIB_FFBLEND(find<ATTRIB_BLEND>(edge))) {
      sg_split_edge_at_convexity(edge, work);
    }
  }
  return work;
}

}  // namespace

void fix_blends(ENTITY_LIST const& ents, int& stage, bool no_retry, bool pre_process) {
  reject_non_finite_ends(ents);
  ENTITY_LIST const work = split_where_convexity_changes(ents);
  stage = -1;
  QELblnd_use_approx_curves = bl_3curve_evaluator.on();
  QELblnd_approx_curves_used = false;
  slice_limit const limit(most_slices_for(work));
  if (no_retry || !may_retry()) {
    fix_blends_internal(work, stage, pre_process, QELresabs);
  } else {
    retrying_fix(work, stage, pre_process).run();
  }
  if (limit.reached()) sys_error(VRBLN_BAD_SLICE);
}

void fix_blends_internal(ENTITY_LIST const& ents, int& stage, bool pre_process, double tol) {
  BODY* blank = blank_of(ents);
  int retry_code = 0;
  outcome const result = trap_errors([&] { run_stages(ents, blank, stage, pre_process, tol, retry_code); });
  if (result.ok()) return remove_ffblend_mark(blank);

  // What stage one gave up on says more than how the retry went wrong.
  bool const reported = result.error_number() == BL_RETRY_BL_ENT_ENT_SUCCESS &&
                        bl_feature::panel.detect_bl_retry_success(bl_feature::any_retry);
  sys_error(retry_code != 0 && !reported ? retry_code : result.error_number(), result.get_error_info());
}

BODY* make_blend_sheet(ENTITY_LIST& attribs) {
  init_attrib_efint_list();
  int n_failed = 0;
  BODY* sheet = blend_stage_one(attribs, true, &n_failed);
  if (int const code = failure_behind(n_failed)) sys_error(code);
  if (n_failed > 0 || !sheet) sys_error(BL_UNFIN_SHEET);
  init_attrib_efint_list();
  return sheet;
}

BODY* make_blend_wire(BODY* sheet, BODY* blank) {
  init_attrib_efint_list();
  return blend_stage_two(sheet, blank);
}

bool complete_blends(BODY* wire, BODY* sheet, BODY* blank) {
  ENTITY_LIST blend_faces(faces_of(sheet));
  if (!blend_stage_three(wire, sheet, blank, NULL_REF)) return false;
  split_at_ridges(blend_faces);
  reject_faulty_changes(blank);
  return true;
}

}  // namespace qel
