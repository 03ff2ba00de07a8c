#include "blnd/blend_stage4/result_checks.hpp"

#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/blend_surfaces/solved_slices.hpp"
#include "kernel/geometry/evaluation_memory.hpp"
#include "kernel/topology/checker.hpp"

namespace qel {

namespace {

int code_for(fault_kind kind) {
  switch (kind) {
    case fault_kind::loops_cross:
    case fault_kind::folded_face:
    case fault_kind::faces_intersect: return BL_BLEND_FACES_INTSECT;
    case fault_kind::shell_orientation: return BOOL_INCONSISTENT_RELATIONS;
    default: return BL_UNFIN_SHEET;
  }
}

// A ball that was searched for while its blend was made must also be found without what is remembered of that, as on a
// restored body.
void forget_balls() {
  static long solved = 0;
  if (std::exchange(solved, solved_slices()) != solved) forget_evaluations();
}

}  // namespace

void reject_faulty_changes(BODY const* blank) {
  forget_balls();
  check_report const report = check_changes(blank);
  if (report.ok()) return;
  body_fault const& fault = report.faults.front();
  QEL_TRACE(blending_module_header, 10, "\nthe result is refused: %s\n", fault.message.c_str());
  bl_sys_error(code_for(fault.kind), fault.entity, fault.other,
               fault.where ? opt_ref<QELposition const>(*fault.where) : NULL_REF);
}

}  // namespace qel
