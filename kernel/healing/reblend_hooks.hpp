// How healing reaches re-blending, which lies above the kernel. Each is null unless blending is started.
#pragma once

namespace qel {

class BODY;

extern void (*auto_reblend_solver_func)(BODY* body);
extern void (*reblend_sprint_calculate_func)(BODY* body, char* report);
extern void (*attach_aggregate_reblend_attribute_func)(BODY* body);
extern void (*set_reblend_tolerance_func)(BODY* body, double calculation_tolerance, double analysis_tolerance);
extern void (*set_do_reblend_option_func)(BODY* body, int value);

}  // namespace qel
