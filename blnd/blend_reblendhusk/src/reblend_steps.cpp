/*
 * Runs analysis, calculation and cleanup on a body, in a plain form and in an API form. The API
 * functions wrap the plain ones in a frame that checks the body and traces the call and its
 * result. Calculation goes through make_exact, which undoes harmful changes to a sound body but
 * accepts them on one that was faulty already. Analysis attaches the settings attribute if need
 * be, whereas calculation and cleanup do nothing without it.
 */
#include "blnd/blend_reblendhusk/reblend_steps.hpp"

#include "blnd/blend_reblendhusk/reblend_attribute.hpp"
#include "blnd/blend_reblendhusk/rebuilding.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/healing/entity_attributes.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/checker.hpp"

namespace qel {

namespace {

module_debug rblndapi_module_header("rblndapi");

// Returned by bhl_reblend_status for a step that began but did not reach heal_done.
constexpr int analysis_unfinished = 461;
constexpr int calculation_unfinished = 462;

// A null body is left alone.
void check_any_body(BODY const* body) {
  if (body) check_body(body);
}

// The body check is handed to the frame apart from the work. The name serves the trace alone.
outcome reblend_frame(char const* name, OrvoOptions* options, BODY const* body, api_step work) {
  QEL_TRACE(rblndapi_module_header, 10, "calling %s\n", name);
  outcome const result = api_frame(
      api_trace{}, options, [&] { check_any_body(body); }, {}, work);
  QEL_TRACE(rblndapi_module_header, 20, "leaving %s: %s\n", name, find_err_ident(result.error_number()));
  return result;
}

// Gives up what would spoil a sound body. One that was faulty before may still be so beside what was made exact.
void make_exact(BODY* body, api_step work) {
  // A failure of the work and a fault found in its result both end up in this one outcome.
  outcome const done = bulletin_block([&] {
    check_outcome(work());
    reject_faulty_changes(body);
  });
  if (done.ok()) return;
  // The block has been rolled back by now, so this judges the body as it was before. If it was
  // sound, the failure is raised to the caller.
  if (check_body_validity(body, check_level::geometry).ok()) check_outcome(done);
  // The second run has no block and no rejection, so its changes stay. The work may thus run twice
  // and must be repeatable from the restored state.
  check_outcome(work());
}

}  // namespace

outcome rq_analyze_reblend(BODY* body) {
  attach_aggregate_reblend_attribute(body);
  if (ATTRIB_RQ_AGGR_REBLEND* const module = find_aggr_reblend(body)) module->analyze();
  return {};
}

outcome rq_calculate_reblend(BODY* body) {
  ATTRIB_RQ_AGGR_REBLEND* const module = find_aggr_reblend(body);
  // No attribute means that nothing was asked for, which counts as success.
  if (!module) return {};
  make_exact(body, [&] { module->calculate(); });
  // The step can finish without an error and still have failed, so the flag decides the outcome.
  return outcome(module->reblend_ok() ? 0 : API_FAILED);
}

outcome rq_reblend_cleanup(BODY* body) {
  if (ATTRIB_RQ_AGGR_REBLEND* const module = find_aggr_reblend(body)) module->cleanup();
  return {};
}

outcome rq_auto_reblend(BODY* body) {
  // Must come first: it attaches the attribute that the calculation looks for, and declares the
  // rounds to remake.
  rq_analyze_reblend(body);
  rq_calculate_reblend(body);
  return {};
}

outcome api_rq_reblend_analyze(BODY* body, OrvoOptions* options) {
  return reblend_frame("api_rq_reblend_analyze", options, body, [&] { return rq_analyze_reblend(body); });
}

outcome api_rq_reblend_calc_fix(BODY* body, OrvoOptions* options) {
  return reblend_frame("api_rq_reblend_calc_fix", options, body, [&] { return rq_calculate_reblend(body); });
}

outcome api_rq_reblend_cleanup(BODY* body, OrvoOptions* options) {
  return reblend_frame("api_rq_reblend_cleanup", options, body, [&] { return rq_reblend_cleanup(body); });
}

outcome api_rq_reblend_auto(BODY* body, OrvoOptions* options) {
  return reblend_frame("api_rq_reblend_auto", options, body, [&] { return rq_auto_reblend(body); });
}

// Works from the declared blends and the given tolerance alone, without the settings attribute or
// its on-off switch.
outcome api_rq_remake_blend_proc_geom(BODY* body, double tolerance) {
  return api_frame(
      api_trace{}, nullptr, [&] { check_any_body(body); }, {},
      [&] {
        if (!body) return;
        // Done outside make_exact, so a roll-back of the remaking does not take these attributes
        // away.
        attach_geombuild_attribs(body);
        make_exact(body, [&] { remake_blend_geom(body, tolerance); });
      });
}

// Tells a step that was stopped halfway from one that finished. No attribute, a step not yet begun
// and a finished one all give 0.
int bhl_reblend_status(BODY const* body) {
  ATTRIB_RQ_AGGR_REBLEND const* const module = find_aggr_reblend(body);
  if (!module) return 0;
  if (module->heal_status() == heal_analysing) return analysis_unfinished;
  return module->heal_status() == heal_calculating ? calculation_unfinished : 0;
}

}  // namespace qel
