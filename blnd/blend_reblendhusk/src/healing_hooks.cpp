/*
 * Connects re-blending to healing through a set of function pointers, which one function fills and
 * the other sets back to null. The automatic solver does nothing unless the body already carries
 * the settings attribute with re-blending switched on. It then analyses first, so that the
 * calculation finds the rounds declared.
 */
#include "blnd/blend_reblendhusk/healing_hooks.hpp"

#include "blnd/blend_reblendhusk/reblend_attribute.hpp"
#include "blnd/blend_reblendhusk/reblend_steps.hpp"
#include "kernel/healing/reblend_hooks.hpp"
#include "kernel/model/api_frame.hpp"

namespace qel {

namespace {

// Healing goes on with the old rounds when the new ones cannot be made.
void auto_reblend_solver(BODY* body) {
  ATTRIB_RQ_AGGR_REBLEND const* const module = find_aggr_reblend(body);
  if (!module || !module->do_reblend()) return;
  rq_analyze_reblend(body);
  // Only the calculation runs inside the block. An error raised by the analysis still reaches the
  // caller.
  [[maybe_unused]] outcome const dropped = bulletin_block([&] { return rq_calculate_reblend(body); });
}

}  // namespace

void init_reblend_function_pointers() {
  auto_reblend_solver_func = auto_reblend_solver;
  reblend_sprint_calculate_func = reblend_sprint_calculate;
  attach_aggregate_reblend_attribute_func = attach_aggregate_reblend_attribute;
  set_reblend_tolerance_func = set_reblend_tolerance;
  set_do_reblend_option_func = set_do_reblend_option;
}

void term_reblend_function_pointers() {
  auto_reblend_solver_func = nullptr;
  reblend_sprint_calculate_func = nullptr;
  attach_aggregate_reblend_attribute_func = nullptr;
  set_reblend_tolerance_func = nullptr;
  set_do_reblend_option_func = nullptr;
}

}  // namespace qel
