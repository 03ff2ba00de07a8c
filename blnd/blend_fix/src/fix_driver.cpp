/*
 * Takes marked edges and vertices through four stages and, when a run fails, goes down a table of
 * other ways to make the same fix. fix_blends checks and splits the input, sets limits on the
 * work, and hands a one_fix to try_ways inside run_unless_it_has_failed. The ways of one_fix come
 * down to fix_blends_internal under different scopes, and that calls run_stages. The first way
 * notes what happened in it, and the conditions of later ones read those notes and the failure
 * told. The resolution QELresabs and the flags for approximated curves are globals that the runs
 * change, so the order of steps matters.
 */
#include "blnd/blend_fix/fix_driver.hpp"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <optional>
#include <string_view>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_fix/resolutions.hpp"
#include "blnd/blend_fix/src/failed_fixes.hpp"
#include "blnd/blend_stage1/entity_retry.hpp"
#include "blnd/blend_stage1/far_corner_rests.hpp"
#include "blnd/blend_stage1/far_edge_chains.hpp"
#include "blnd/blend_stage1/far_edge_starts.hpp"
#include "blnd/blend_stage1/passed_edges.hpp"
#include "blnd/blend_stage1/ridge_caps.hpp"
#include "blnd/blend_stage1/stage_one.hpp"
#include "blnd/blend_stage1_geom/spines_from_afar.hpp"
#include "blnd/blend_stage1_geom/tight_turn_stops.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_proto/chamfer_follow_ons.hpp"
#include "blnd/blend_stage1_proto/far_edge_follow_ons.hpp"
#include "blnd/blend_stage1_proto/open_end_caps.hpp"
#include "blnd/blend_stage1_proto/tight_round_caps.hpp"
#include "blnd/blend_stage1_protoend_vblend/edge_end_sections.hpp"
#include "blnd/blend_stage2/stage_three.hpp"
#include "blnd/blend_stage2/stage_two.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_stage4/ridged_faces.hpp"
#include "blnd/blend_stage4/stage_four.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/filled_round_passes.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/request_start.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/base/messages/intersect.hpp"
#include "kernel/blend_surfaces/solved_slices.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/boolean/known_meetings.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The first entity speaks for the list, so the others have to belong to the same body. Null when
// it is neither an edge, a vertex nor a body.
BODY* blank_of(ENTITY_LIST const& ents) {
  ENTITY const* first = ents.first();
  return is_EDGE(first) || is_VERTEX(first) || is_BODY(first) ? get_owning_body(first) : nullptr;
}

// Keeps the furthest stage over several runs: after a run that got to stage 3, a retry that enters
// stage 1 leaves it at 3. fix_blends sets it to -1 first, so that the first run can put in 0.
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

// The sheet of blend faces, which can be made in the ways listed below. One with open ends may do.
class one_sheet {
 public:
  // `first_code` gets the failure that stage one hands back for the second way to overcome.
  one_sheet(ENTITY_LIST const& ents, bool pre_process, double tol, int& first_code)
      : attributes(blend_attributes_of(ents)), ents_(ents), pre_process_(pre_process), tol_(tol), code_(first_code) {}

  static constexpr char const* title = "a sheet";
  failed_runs tried;

  BODY* body = nullptr;
  ENTITY_LIST attributes;  // Of the blends that are in it.
  bool is_one_blend = false;

  run_record run_edge_by_edge() {
    body = blend_stage_one(attributes, pre_process_, &n_failed_);
    // Stage one may report no failure although the sheet will not do. Where balls between entities
    // were used for marked edges, or where part of a rim is left over, the count is set to 1 so
    // that the sheet counts as unfinished and the second way is considered.
    bool const balls_stand_in = std::ranges::any_of(attributes, is_ATT_BL_ENT) && std::ranges::none_of(ents_, is_BODY);
    if (body && n_failed_ == 0 &&
        ((balls_stand_in && ball_has_turned_off(ents_, body)) || leaves_part_of_rim(ents_, body)))
      n_failed_ = 1;
    // The code goes out through the constructor's reference, and fix_blends_internal raises it in
    // place of whatever the second way or a later stage fails on. The resolution goes back to what
    // it was when run_stages began.
    if (failure_behind(n_failed_) && failed_retries_report_the_first_failure()) {
      code_ = failure_behind(n_failed_);
      QELresabs = tol_;
    }
    run_record made = record();
    made.is_provisional = true;
    return made;
  }

  bool may_be_one_blend() const {
    return bl_retry_allow.on() && !ends_at_smooth_edges::any() &&
           one_entity_blend_may_help(ents_, attributes, body, n_failed_);
  }
  // A complete first sheet can still lead here, when may_be_one_blend finds that one blend would
  // do better. The record then says that caps were missed, since no failure tells of it.
  run_record run_between_entities() {
    if (body && n_failed_ == 0) note_in_record(&run_record::caps_missed);
    body = blend_stage_one_entent(ents_, attributes, body, n_failed_, is_one_blend, tol_);
    return record();
  }

 private:
  run_record record() const { return {n_failed_ != 0 || !body ? BL_UNFIN_SHEET : 0}; }

  ENTITY_LIST const& ents_;
  bool const pre_process_;
  double const tol_;
  int& code_;
  int n_failed_ = 0;
};

// Tried from the top. The second way starts from the body and the count of failures that the first
// one has left in one_sheet, so they cannot change places.
constexpr way<one_sheet> ways_to_make_a_sheet[] = {
    {"edge by edge", always, &one_sheet::run_edge_by_edge, tells_its_error},
    {"as one blend between two entities", &one_sheet::may_be_one_blend, &one_sheet::run_between_entities,
     tells_its_error, at_any_cost},
};

// `retry_code` gets the failure that any later one gives way to.
void run_stages(ENTITY_LIST const& ents, BODY* blank, int& stage, bool pre_process, double tol, int& retry_code) {
  // saved() is the resolution on entry to this run, which a coarser way may already have raised.
  // `tol` is the one that the caller of fix_blends asked for. Stages one to three go by the
  // former, and stage four is given the latter as well.
  tolerance_scope const resolution(QELresabs);
  enter_stage(stage, 0);
  init_attrib_efint_list();
  add_ffblend_mark(ents);
  one_sheet made(ents, pre_process, resolution.saved(), retry_code);

  enter_stage(stage, 1);
  check_outcome(try_ways(ways_to_make_a_sheet, made));
  // A sheet that was made is still refused when the ball has passed marked edges. The run then
  // fails as unfinished, and the way without those edges gets its turn.
  if (passed_edges::any()) sys_error(BL_UNFIN_SHEET);
  BODY* const sheet = made.body;
  bool const past_tight_corner = made.is_one_blend && has_tight_corner(ents);
  if (blending_module_header.at_least(30)) dump_sheet(sheet);

  enter_stage(stage, 2);
  BODY* wire = blend_stage_two(sheet, blank);
  // Listed while the sheet is still a body of its own. Stage three unites it with the blank, and
  // stage four needs to know which faces came from it.
  ENTITY_LIST blend_faces(faces_of(sheet));

  enter_stage(stage, 3);
  blend_stage_three(wire, sheet, blank, made.attributes, ents);
  // Compared before the resolution is put back, since afterwards there would be nothing left to
  // see. Stage four thus runs at the resolution of entry, but knows that an earlier stage has
  // changed it.
  bool const tolerance_changed = std::abs(QELresabs - resolution.saved()) > QELresnor;
  QELresabs = resolution.saved();

  enter_stage(stage, 4);
  blend_stage_four(blank, blend_faces, tolerance_changed, tol, past_tight_corner);
}

// Blends that are made take a few thousand slices each, and hardly ever more than this. One that ends where no ball
// fits can take a thousand times as many, since each point near that end is a long search, and what rests on it
// searches among such points.
long most_slices_for(ENTITY_LIST const& ents) {
  // Three marked edges may take 40000 + 3 * 20000 = 100000 slices. The limit is set once in
  // fix_blends, so all the ways that are tried draw on the same amount.
  constexpr long for_any = 40000, for_each = 20000;
  return for_any + for_each * ents.count();
}

// As seen from some points of the first edge.
double least_distance(EDGE const* from, EDGE const* to) {
  constexpr int samples = 16;
  double least = std::numeric_limits<double>::infinity();
  // Seventeen places, both ends included, at sixteenths of the parameter range. The nearest place
  // may lie between two of them, so the result can be too large but not too small. Swapping the
  // edges can change it.
  for (int i = 0; i <= samples; ++i) {
    QELposition const place = edge_param_pos(from, from->param_range().interpolate(1.0 * i / samples));
    least = std::min(least, closest_point_on_edge(to, place).distance);
  }
  return least;
}

// Fixes that succeed hardly ever take a third of that.
long most_points_for(ENTITY_LIST const& ents) {
  // For three edges this gives 1000000 + 3 * 50000 = 1150000 points.
  constexpr long for_any = 1000000, for_each = 50000;
  return for_any + for_each * ents.count();
}

bool is_one_of(int code, std::initializer_list<int> codes) { return std::ranges::find(codes, code) != codes.end(); }

bool tolerant_handling_may_help(int code) {
  return is_one_of(code, {BL_UNFIN_SHEET, TVX_NO_GEOM_EE, TVX_NO_GEOM_EF, TVX_CVXTY_VIOLATION, TVX_GEOM_EDGE_STAT,
                          INTERSECT_CURVE_FAILED, BOOL_OPEN_RESULT, BOOL_INCONSISTENT_RELATIONS});
}

// Takes in all that tolerant handling may help with, and adds failures where things lie too close
// together to be told apart. wide_gaps_may_be_to_blame relies on the difference between the two
// lists.
bool raised_tolerance_may_help(int code) {
  return tolerant_handling_may_help(code) ||
         is_one_of(code,
                   {BL_CAP_COMPLEX, BL_FOUR_ED_MXD, BL_MITRE_AWRY, TVX_NO_GEOM_FF, TVX_CAP_COMPLEX, TVX_INCONS_SEGMS,
                    VRBLN_NO_GEOMETRY, BOOL_INCONSISTENT_GRAPH, BOOL_BAD_LOOPS, BOOL_UNDECIDED});
}

// One fix, which can be made in the ways listed below.
class one_fix {
 public:
  one_fix(ENTITY_LIST const& ents, int& stage, bool pre_process)
      : ents_(ents), blank_(blank_of(ents)), stage_(stage), pre_process_(pre_process) {}

  static constexpr char const* title = "a fix";
  failed_runs tried;

  // Notes with what each way begins.
  run_record run_or_recall(way<one_fix> const& each) {
    // What has been spent since the request was made, up to the start of this way. When the way is
    // taken first another time, this is charged for the ways that are skipped.
    latest_ = {each.name, retry_allowance::spent_so_far() - spent_before_,
               exact_fixes::held_back() - held_back_before_};
    // To be taken first, a way must not lean on what earlier ones left behind. The two excluded by
    // name need far_edges_ or passed_, which run_quickly fills in. Once run_with_exact_curves has
    // turned approximation off against the option, the ways after it depend on that too, which the
    // last comparison finds.
    could_come_first_ = each.applies && each.run != &one_fix::run_from_each_far_edge &&
                        each.run != &one_fix::run_without_passed_edges && !has_followed_far_edge_ &&
                        QELblnd_use_approx_curves == bl_3curve_evaluator.on();
    return std::invoke(each.run, *this);
  }
  // The way that was tried last, if it needs nothing that those before it have found out.
  later_way latest() const { return could_come_first_ ? latest_ : later_way(); }

  run_record run_quickly() {
    untried_sections_scope const untried;
    passed_edges::watch passed;
    // The results of these calls are dropped on purpose: reading a note also clears it. So the
    // reads after the run tell of this run and not of an earlier one. A new note of this kind has
    // to be read in both places.
    far_edge_chains::any_made();
    far_edge_start::most_missed();
    arcs_on_far_edges::any_missed();
    far_edge_follow_ons::any_made();
    far_corner_rests::any_made();
    ridge_caps::any_made();
    tight_round_caps::any_made();
    filled_round_passes::any_made();
    spines_from_afar::any_made();
    tight_turn_stops::any_made();
    open_end_caps::any_made();
    chamfer_follow_ons::any_made();
    run_record made = run_held_to_far_edges();
    has_chain_on_far_edge_ = far_edge_chains::any_made();
    far_edges_ = far_edge_start::most_missed();
    has_arc_with_far_edges_ = arcs_on_far_edges::any_missed();
    has_followed_far_edge_ = far_edge_follow_ons::any_made();
    if (has_followed_far_edge_) note_in_record(&run_record::edge_followed);
    if (is_one_of(made.code(), {BL_CAP_COMPLEX, TVX_CAP_COMPLEX})) note_in_record(&run_record::caps_missed);
    rests_across_from_far_corner_ = far_corner_rests::any_made();
    stops_at_ridge_ = ridge_caps::any_made();
    stops_at_tight_round_ = tight_round_caps::any_made();
    passes_filled_round_ = filled_round_passes::any_made();
    has_spine_from_afar_ = spines_from_afar::any_made();
    stops_at_tight_turn_ = tight_turn_stops::any_made();
    has_caps_at_open_ends_ = open_end_caps::any_made();
    carries_chamfer_on_ = chamfer_follow_ons::any_made();
    passed_ = passed.found;
    blend_error_info const* const known = blend_error_of(made.result);
    // Another choice of sections is worth a run only if the corner that failed is one where some
    // were left untried, so the entity of the error is looked up among those.
    made.sections_untried = made.code() == BL_NO_VTX_GEOM && known && untried.used_at(known->entity0());
    return made;
  }

  bool has_untried_sections() const { return tried.latest.sections_untried; }
  run_record run_with_tried_sections() { return run_stages_with(pre_process_); }

  // With three marked edges of which one was passed, the other two are fixed. If all three were
  // passed there would be nothing left to blend, so the way does not apply.
  bool has_passed_edges() const { return passed_.count() > 0 && passed_.count() < ents_.count(); }
  run_record run_without_passed_edges() {
    ENTITY_LIST others;
    for (ENTITY* entity : ents_) {
      if (!passed_.contains(entity)) others.add(entity);
    }
    return record_run([&] { fix_blends_internal(others, stage_, pre_process_, QELresabs); });
  }

  bool has_spine_from_afar() const { return has_spine_from_afar_ && spines_may_start_beside_their_edge(); }
  run_record run_from_beside_edges() {
    // While this object lives, the means that the first way made use of is forbidden. Most of the
    // ways below work like this. The object must outlive the run, so it has to keep a name: an
    // unnamed temporary would be gone before the run starts.
    spines_from_afar const none;
    return run_stages_with(pre_process_);
  }

  bool stops_at_tight_turn() const { return stops_at_tight_turn_ && balls_may_turn_in_creases(); }
  run_record run_with_creases() {
    tight_turn_stops const none;
    return run_stages_with(pre_process_);
  }

  bool has_misplaced_chain() const {
    return has_chain_on_far_edge_ &&
           is_one_of(tried.told.code(), {BOOL_INCONSISTENT_RELATIONS, TVX_CAP_COMPLEX, TVX_CVXTY_VIOLATION,
                                         TVX_NO_GEOM_EF, BL_UNFIN_SHEET});
  }
  run_record run_with_own_balls() {
    far_edge_chains const none;
    run_record const made = run_stages_with(pre_process_);
    // What has kept the chain's ball from its edge says more.
    return made.cut_at_far_edge && !made.result.ok() ? tried.told : made;
  }

  // What the ball takes away past the end of one far edge it leaves where it sets out on the next one.
  bool has_missed_far_edge() const {
    // The results of the separate starts are united, which suits convex edges alone. A blend there
    // takes material away, and the union puts back what one start took too much of. On a concave
    // edge a blend adds material, and the union would keep the surplus of every start.
    return far_edges_ > 1 && tried.told.code() == BL_BLEND_TOO_BIG && is_solid_body(blank_) &&
           std::ranges::all_of(ents_, [](ENTITY* entity) {
             return is_EDGE(entity) && blend_edge_convexity(static_cast<EDGE*>(entity)) == convex_edge_class;
           });
  }
  bool has_missed_far_edge_of_arc() const { return has_arc_with_far_edges_ && has_missed_far_edge(); }
  run_record run_from_each_far_edge() {
    return record_run([&] {
      known_meetings const remembered;
      fix_from_far_edges(blank_, ents_, 0);
      reject_faulty_changes(blank_);
    });
  }
  bool has_arc_with_far_edges() const { return has_arc_with_far_edges_; }
  // run_quickly holds arcs to all their far edges. This is the same run without that hold.
  run_record run_from_one_far_edge() { return run_stages_with(pre_process_); }

  // Another blend may be what leaves the ball no room. Then it rolls on as it would alone if the two are made in turn,
  // or so that they meet in ridges.
  bool has_followed_far_edge() const {
    return has_followed_far_edge_ && balls_round_a_ring_may_be_capped() && !lie_beside_other_blends();
  }
  run_record run_straight_on() {
    far_edge_follow_ons const none;
    return run_stages_with(pre_process_);
  }

  bool rests_across_from_far_corner() const { return rests_across_from_far_corner_; }
  run_record run_resting_as_in_the_middle() {
    far_corner_rests const none;
    return run_stages_with(pre_process_);
  }

  bool stops_at_ridge() const { return stops_at_ridge_; }
  run_record run_along_ridges() {
    ridge_caps const none;
    return run_stages_with(pre_process_);
  }

  bool stops_at_tight_round() const { return stops_at_tight_round_; }
  run_record run_on_to_tight_rounds() {
    tight_round_caps const none;
    return run_stages_with(pre_process_);
  }

  bool passes_filled_round() const { return passes_filled_round_; }
  run_record run_up_to_filled_rounds() {
    filled_round_passes const none;
    return run_stages_with(pre_process_);
  }

  bool carries_chamfer_on() const { return carries_chamfer_on_; }
  run_record run_with_chamfers_cut_off() {
    chamfer_follow_ons const none;
    return run_stages_with(pre_process_);
  }

  bool has_approximated_curves() const { return QELblnd_approx_curves_used && tried.told.code() != BL_BAD_LOOP; }
  run_record run_with_exact_curves() {
    // These are globals and are not put back here, so the ways after this one go on with exact
    // curves as well. fix_blends sets them afresh for the next request.
    QELblnd_use_approx_curves = QELblnd_approx_curves_used = false;
    return run_stages_with(pre_process_);
  }

  bool preparing_may_be_to_blame() const {
    // Without preparation in the first run there is nothing to leave out. Otherwise the way is
    // meant for a radius given as a function along a defining curve, as told by the first entity.
    if (!pre_process_ ||
        !is_one_of(tried.told.code(), {TVX_CVXTY_VIOLATION, VRBLN_NO_GEOMETRY, VRBLN_MARCH_FAILED, BL_BLEND_TOO_BIG}))
      return false;
    ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(ents_.first());
    return blend && blend->radius_form() == functional && blend->def_curve();
  }
  run_record run_unprepared() { return run_stages_with(false); }

  bool may_have_just_passed() const { return finer_resolution_may_help(tried, {blank_}); }
  run_record run_finely() {
    return run_at_resolution(fine_resolution, {blank_},
                             [&] { fix_blends_internal(ents_, stage_, pre_process_, QELresabs); });
  }

  // As before a short arc in which the edge goes on, and which bends away from the blend.
  bool may_run_out() const { return tried.told.code() == BL_END_TOO_CMPLX && blends_may_run_out_at_smooth_edges(); }
  run_record run_up_to_smooth_edges() {
    ends_at_smooth_edges const any;
    return run_stages_with(pre_process_);
  }

  // A ball that rolls on from the chain over an older round, across its end, may find no cap there.
  bool may_lack_a_cap() const {
    return tried.told.code() == TVX_CAP_COMPLEX && balls_know_where_their_chain_goes_on() && ents_.count() > 1;
  }
  run_record run_with_one_ball() {
    one_ball_for_uncapped_chains const one;
    return run_stages_with(pre_process_);
  }

  bool gaps_may_be_to_blame() const {
    constexpr int undecided = -1;
    // A count of -1 means that nobody has set the option. A caller who has set it either way is
    // not overruled. A body that is tolerant already gains nothing from turning it on.
    return bl_tol_hot.count() == undecided && tolerant_handling_may_help(tried.told.code()) && !is_tolerant(blank_);
  }
  run_record run_tolerantly() {
    option_scope const tolerant(bl_tol_hot, 1);
    return run_stages_with(pre_process_);
  }

  bool wide_gaps_may_be_to_blame() const {
    // This leaves bodies that are tolerant already, callers who have set the option, and failures
    // such as BL_CAP_COMPLEX that tolerant handling does not cover. hold_back has to come last: it
    // counts how often a coarser resolution was wanted, so it may be asked only when everything
    // else speaks for one.
    return !gaps_may_be_to_blame() && QELresabs < QELresfit && raised_tolerance_may_help(tried.told.code()) &&
           !exact_fixes::hold_back(tried);
  }
  run_record run_coarsely() { return run_at(raised_tolerance()); }

  // A ball that only just passes the foot of a wall stays that close to its face for some way, where no cap has room.
  bool may_graze_a_foot() const {
    return tried.told.code() == TVX_CAP_COMPLEX && !is_tolerant(blank_) && grazing_width() > raised_tolerance() &&
           !exact_fixes::hold_back(tried);
  }
  run_record run_as_if_grazing() { return run_at(grazing_width()); }

  // Those of both ends may run into each other.
  bool may_roll_from_end_to_end() const {
    return has_caps_at_open_ends_ && ents_.count() > 1 && tried.told.code() == BOOL_INCONSISTENT_RELATIONS &&
           balls_may_roll_from_end_to_end();
  }
  run_record run_from_end_to_end() {
    open_end_caps const none;
    return run_stages_with(pre_process_);
  }

 private:
  // As on the other mouth of a hole in a wall that is as thick as both are wide.
  static bool comes_just_to_older_round(EDGE const* edge, COEDGE const* border) {
    // With a reach of 2 on both mouths of a hole through a wall 4 thick, the border of the older
    // round lies 2 from this edge, just where the new blend will end. The rough test for distance
    // comes first and spares the closer one, which searches from seventeen places.
    FACE const* const beyond = face_across(border);
    double const reach = reach_of_blend(edge);
    return mouths_may_be_rounded_in_turn() && beyond && bl_edge_mid_smooth(border->edge()) && beyond->geometry() &&
           !is_PLANE(beyond->geometry()) && blend_surface_radius(beyond->geometry()->equation()) != 0.0 &&
           !plainly_further_apart(edge, border->edge(), reach + QELresfit) &&
           std::fabs(least_distance(edge, border->edge()) - reach) < QELresfit;
  }

  // Whether blends of other networks lie near these on a face between them, or have been made there already, and that
  // has room for all. The faces of those are newer than the marks. On a copy of the body there is no telling.
  bool lie_beside_other_blends() const {
    // The faces of a body copied during the request are all newer than the marks, so they would
    // all look like fresh blends. On a copy, then, nothing counts as made already.
    bool const is_copy = blank_->serial_number() > first_serial_of_request;
    bool are_near = false;
    for (ENTITY* entity : ents_) {
      EDGE* const edge = entity_cast<EDGE>(entity);
      ATTRIB_BLEND const* const mark = edge ? find<ATTRIB_BLEND>(edge) : nullptr;
      if (!mark) continue;
      double const reach = reach_of_blend(edge);
      ENTITY_LIST network;
      find_blend_graph(edge, network, false, ents_);
      for (FACE* face : faces_of(edge)) {
        for (COEDGE const* side : coedges_of(face)) {
          EDGE* const other = side->edge();
          FACE const* const beyond = side->partner() ? side->partner()->face() : nullptr;
          bool const is_made = !is_copy && beyond && beyond->serial_number() > mark->serial_number();
          bool const is_marked = ents_.contains(other) && !network.contains(other);
          if (other == edge) continue;
          if (!is_made && !is_marked) {
            are_near = are_near || comes_just_to_older_round(edge, side);
            continue;
          }
          // With a reach of 2 here and 3 on a marked neighbour, the two need 5. At a distance of 4
          // there is no room, and the answer is false at once, whatever else lies near. At 6 the
          // neighbour counts as near. Beyond 5 + 2 = 7 it is passed over.
          double const width = is_marked ? reach + reach_of_blend(other) : reach;
          // Where the other face bends away, the ball touches this one farther from the edge.
          if (plainly_further_apart(edge, other, width + reach)) continue;
          if (least_distance(edge, other) < width - QELresfit) return false;
          are_near = true;
        }
      }
    }
    return are_near;
  }

  run_record run_held_to_far_edges() {
    arcs_on_far_edges const all;
    return run_stages_with(pre_process_);
  }

  // From that one on.
  void fix_from_far_edges(BODY* body, ENTITY_LIST const& ents, std::size_t which) {
    BODY* next = nullptr;
    ENTITY_LIST moved;
    if (which + 1 < far_edges_) {
      // The copy has to be taken before the fix below, since each start needs the body as it was
      // without the blend.
      ENTITY_LIST originals{body}, copies;
      copy_entities(originals, copies);
      next = static_cast<BODY*>(copies.first());
      for (ENTITY const* entity : ents) moved.add(copies[originals.lookup(entity)]);
      for (ENTITY* entity : copies) {
        // On the copy, marks stay just on what is being fixed now, so that uniting it does not
        // bring along marks for blends still to be made.
        if (!moved.contains(entity) && (is_EDGE(entity) || is_VERTEX(entity))) lose_attribs<ATTRIB_BLEND>(entity);
      }
    }
    {
      // Held for this one fix. The call further down sets a start of its own.
      far_edge_start const start(which);
      fix_blends_internal(ents, stage_, pre_process_, QELresabs);
    }
    if (!next) return;
    fix_from_far_edges(next, moved, which + 1);
    check_outcome(api_unite(next, body));
  }

  run_record run_stages_with(bool pre_process) {
    return record_run([&] { fix_blends_internal(ents_, stage_, pre_process, QELresabs); });
  }

  run_record run_at(double tolerance) {
    option_scope const tolerant(bl_tol_hot, 1);
    run_record const made = record_run([&] { run_at_raised_tolerance(tolerance); });
    if (made.result.ok()) sys_warning(BOOL_TOLERANCE_RAISED);
    return made;
  }

  void run_at_raised_tolerance(double tolerance) {
    // Read before the scope below raises it, as stage four must know what was really asked for.
    // The scope has to close before the misfits are sought: at the raised resolution they would
    // still seem to fit.
    double const asked = QELresabs;
    {
      tolerance_scope const raised(QELresabs, tolerance);
      fix_blends_internal(ents_, stage_, pre_process_, asked);
    }
    make_misfits_tolerant(blank_);

    // What only touched at the raised resolution may cross at the caller's.
    reject_faulty_changes(blank_);
  }

  double raised_tolerance() const {
    // A body that is tolerant already needs at least its largest tolerance near the blend. A round
    // smaller than QELresfit would vanish at that resolution, so half its radius may be used: with
    // QELresfit at 0.001, a radius of 0.0004 gives 0.0002.
    if (is_tolerant(blank_)) return std::max(QELresfit, largest_tolerance());
    ATTRIB_CONST_ROUND const* round = find<ATTRIB_CONST_ROUND>(ents_.first());
    bool const tiny = round && round->radius() < QELresfit && retry_is_finer_than_a_tiny_round();
    return tiny ? 0.5 * round->radius() : QELresfit;
  }

  // How far from where it touches a plane a ball is still within the resolution of it.
  double grazing_width() const {
    constexpr double margin = 1.1;
    ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(ents_.first());
    // At a distance d from where it touches, a ball of radius r has risen from the plane by about
    // d * d / (2 * r). That reaches the resolution at d = sqrt(2 * r * QELresabs). For r = 10 and
    // 0.000001 it is about 0.00447, and 0.0049 with the margin. The zero without a constant round
    // keeps may_graze_a_foot from applying.
    return round ? margin * std::sqrt(2.0 * round->radius() * QELresabs) : 0.0;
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
  retry_allowance::cost const spent_before_ = retry_allowance::spent_so_far();
  long const held_back_before_ = exact_fixes::held_back();
  later_way latest_;
  bool could_come_first_ = false;
  ENTITY_LIST passed_;
  bool has_chain_on_far_edge_ = false;
  std::size_t far_edges_ = 0;  // Of a chain whose ball has missed one.
  bool has_arc_with_far_edges_ = false;
  bool has_followed_far_edge_ = false;
  bool rests_across_from_far_corner_ = false;
  bool stops_at_ridge_ = false;
  bool stops_at_tight_round_ = false;
  bool passes_filled_round_ = false;
  bool has_spine_from_afar_ = false;
  bool stops_at_tight_turn_ = false;
  bool has_caps_at_open_ends_ = false;
  bool carries_chamfer_on_ = false;
};

// Tried in this order. The first way has to stay first, since it fills in the notes that many
// conditions read. Names must differ, because fix_as_before finds a way by its name. Starting from
// each far edge stands here twice: early for arcs, and at the end for other chains.
constexpr way<one_fix> ways_to_fix[] = {
    {"as asked", always, &one_fix::run_quickly, tells_its_error},
    {"from each far edge of an arc", &one_fix::has_missed_far_edge_of_arc, &one_fix::run_from_each_far_edge},
    {"from one far edge of an arc", &one_fix::has_arc_with_far_edges, &one_fix::run_from_one_far_edge, tells_its_error},
    {"without edges that are passed", &one_fix::has_passed_edges, &one_fix::run_without_passed_edges},
    {"with sections that leave room", &one_fix::has_untried_sections, &one_fix::run_with_tried_sections},
    {"from beside the edges", &one_fix::has_spine_from_afar, &one_fix::run_from_beside_edges},
    {"with a ball for each edge", &one_fix::has_misplaced_chain, &one_fix::run_with_own_balls, tells_its_error},
    {"with creases in tight turns", &one_fix::stops_at_tight_turn, &one_fix::run_with_creases},
    {"straight on, not along an edge", &one_fix::has_followed_far_edge, &one_fix::run_straight_on},
    {"resting as in the middle", &one_fix::rests_across_from_far_corner, &one_fix::run_resting_as_in_the_middle},
    {"along ridges before older rounds", &one_fix::stops_at_ridge, &one_fix::run_along_ridges},
    {"on to tight rounds", &one_fix::stops_at_tight_round, &one_fix::run_on_to_tight_rounds},
    {"up to rounds that are filled", &one_fix::passes_filled_round, &one_fix::run_up_to_filled_rounds},
    {"with chamfers cut off", &one_fix::carries_chamfer_on, &one_fix::run_with_chamfers_cut_off},
    {"with exact curves", &one_fix::has_approximated_curves, &one_fix::run_with_exact_curves, tells_its_error},
    {"without preparing the sequence", &one_fix::preparing_may_be_to_blame, &one_fix::run_unprepared},
    {"at a finer resolution", &one_fix::may_have_just_passed, &one_fix::run_finely},
    {"up to smooth edges", &one_fix::may_run_out, &one_fix::run_up_to_smooth_edges},
    {"with one ball along the chain", &one_fix::may_lack_a_cap, &one_fix::run_with_one_ball},
    {"with tolerant edges and vertices", &one_fix::gaps_may_be_to_blame, &one_fix::run_tolerantly},
    {"at a coarser resolution", &one_fix::wide_gaps_may_be_to_blame, &one_fix::run_coarsely},
    {"as if grazing a foot", &one_fix::may_graze_a_foot, &one_fix::run_as_if_grazing},
    {"from end to end", &one_fix::may_roll_from_end_to_end, &one_fix::run_from_end_to_end},
    {"from each far edge", &one_fix::has_missed_far_edge, &one_fix::run_from_each_far_edge},
};
// What is left where these were held back before.
constexpr auto way_that_runs = [](auto run) { return *std::ranges::find(ways_to_fix, run, &way<one_fix>::run); };
// Taken from the table above, so that conditions and flags cannot drift apart. If one of these
// ways were dropped there, the search would run off its end and this would not compile.
constexpr way<one_fix> coarser_ways[] = {way_that_runs(&one_fix::run_coarsely),
                                         way_that_runs(&one_fix::run_as_if_grazing)};

// Takes the way that has served the same fix before. Nothing if there is none, or if it does not serve again.
std::optional<outcome> fix_as_before(later_way const& known, one_fix& request) {
  // The skipped ways are charged as if they had been run, so the allowance must cover them first.
  // The way is then run without asking for its condition, which would read notes that no first run
  // has made. If it fails, fix_blends goes through the whole table.
  if (!known.name || !request.tried.allowance.left(known.cost_before)) return std::nullopt;
  QEL_TRACE(blending_module_header, 10, "\na fix, %s, as before", known.name);
  retry_allowance::spend(known.cost_before);
  exact_fixes::hold_back_again(known.held_back_before);
  auto const* const again = std::ranges::find(ways_to_fix, std::string_view(known.name), &way<one_fix>::name);
  outcome const made = std::invoke(again->run, request).result;
  return made.ok() ? std::optional(made) : std::nullopt;
}

// The setters test these only while arguments are checked.
void reject_non_finite_ends(ENTITY_LIST const& ents) {
  for (ENTITY const* entity : ents) {
    ATTRIB_FFBLEND const* const blend = find<ATTRIB_FFBLEND>(entity);
    if (!blend) continue;
    for (blend_end const which_end : {at_start, at_end}) {
      ffblend_end const& end = blend->end_data(which_end);
      // One test does for all three: an infinity or a NaN in any term leaves the sum without a
      // finite value, even when two infinities have opposite signs. setback_diff counts only when
      // it is set.
      if (!std::isfinite(end.setback + end.stop_angle + (end.setback_diff_set ? end.setback_diff : 0.0)))
        bl_sys_error(API_OUT_OF_RANGE, entity);
    }
  }
}

ENTITY_LIST split_where_convexity_changes(ENTITY_LIST const& ents) {
  ENTITY_LIST work;
  work.add(ents);
  // Walks the list that was passed in, while the split is given `work` to add to, so that the loop
  // does not run over a list that grows.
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
  // Lives over all the ways, and is asked once more at the end: a fix that came out well after the
  // limit was reached is still refused.
  slice_limit const limit(most_slices_for(work), most_points_for(work));
  if (no_retry || !may_retry()) {
    // A single run with nothing recorded or recalled. Its failure goes straight to the caller, who
    // has to undo what it did to the body.
    fix_blends_internal(work, stage, pre_process, QELresabs);
  } else {
    check_outcome(run_unless_it_has_failed(work, pre_process, stage, [&](fix_history& history) {
      one_fix request(work, stage, pre_process);
      if (std::optional<outcome> const again = fix_as_before(history.served, request)) return *again;
      // The coarser ways decide by the failure told whether they apply. As the exact ways are not
      // run this time, the remembered failure stands in for theirs.
      if (history.failed) request.tried.told.result = *history.failed;
      outcome const made = history.failed ? try_ways(coarser_ways, request) : try_ways(ways_to_fix, request);
      history.served = request.latest();
      history.exhausted = !request.tried.allowance.left();
      return made;
    }));
  }
  if (limit.reached()) sys_error(VRBLN_BAD_SLICE);
}

// Goes by QELresabs as it is at the call, so the caller's resolution must be back in force by
// then.
void make_misfits_tolerant(BODY* body) {
  // An edge's ends are sought on its curve at the resolution of the day, as they will be when the body is restored.
  for (EDGE* edge : edges_of(body)) edge->vertex_moved();
  check_outcome(api_check_edge_errors(ENTITY_LIST(edges_of(body)), QELresabs));
  check_outcome(api_check_vertex_errors(ENTITY_LIST(vertices_of(body)), QELresabs));
}

void fix_blends_internal(ENTITY_LIST const& ents, int& stage, bool pre_process, double tol) {
  BODY* blank = blank_of(ents);
  int retry_code = 0;
  outcome const result = trap_errors([&] { run_stages(ents, blank, stage, pre_process, tol, retry_code); });
  // The marks that run_stages has put on come off here after a success. After a failure they are
  // left to the roll-back.
  if (result.ok()) return remove_ffblend_mark(blank);

  // What stage one gave up on says more than how the retry went wrong.
  sys_error(retry_code != 0 ? retry_code : result.error_number(), result.get_error_info());
}

// The first of three steps that a caller can take one by one; the wire comes next and then
// complete_blends. There is no second way here: a sheet with one failed blend is refused, with the
// failure behind it if that is known.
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
  // Listed before the sheet is united with the blank, as in run_stages. Of the tidying up, just
  // the splitting at ridges and the check of the result are done here, and neither when stage
  // three was stopped.
  ENTITY_LIST blend_faces(faces_of(sheet));
  if (!blend_stage_three(wire, sheet, blank, NULL_REF)) return false;
  split_at_ridges(blend_faces);
  reject_faulty_changes(blank);
  return true;
}

}  // namespace qel
