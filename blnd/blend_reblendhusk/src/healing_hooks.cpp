#include "blnd/blend_reblendhusk/healing_hooks.hpp"

#include "kernel/base/errors.hpp"
#include "kernel/healing/reblend_hooks.hpp"

namespace qel {

namespace {

void auto_reblend_solver(BODY*) { not_built_yet("auto_reblend_solver"); }
void reblend_sprint_calculate(BODY*, char*) { not_built_yet("reblend_sprint_calculate"); }
void attach_aggregate_reblend_attribute(BODY*) { not_built_yet("attach_aggregate_reblend_attribute"); }
void set_reblend_tolerance(BODY*, double, double) { not_built_yet("set_reblend_tolerance"); }
void set_do_reblend_option(BODY*, int) { not_built_yet("set_do_reblend_option"); }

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
