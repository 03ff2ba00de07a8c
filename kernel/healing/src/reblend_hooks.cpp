/*
 * Holds the entry points for reblending as function pointers. They start null, so one must be set
 * before it is called.
 */
#include "kernel/healing/reblend_hooks.hpp"

namespace qel {

void (*auto_reblend_solver_func)(BODY* body) = nullptr;
void (*reblend_sprint_calculate_func)(BODY* body, char* report) = nullptr;
void (*attach_aggregate_reblend_attribute_func)(BODY* body) = nullptr;
void (*set_reblend_tolerance_func)(BODY* body, double calculation_tolerance, double analysis_tolerance) = nullptr;
void (*set_do_reblend_option_func)(BODY* body, int value) = nullptr;

}  // namespace qel
