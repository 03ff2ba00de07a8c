/*
 * Gives blending code its shared working state through one pointer, which is null until a context
 * is set. The pointer is checked at each call of blend_context, clearing reaches only blseq, and
 * print_access lists the access count of each part.
 */
#include "blnd/blend_util_init/blend_context.hpp"

#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/debug.hpp"

namespace qel {

blend_thread_ctx* blend_thread_ctx_ptr = nullptr;

blend_thread_ctx& blend_context() {
  // Checked before the dereference, so that use without a context is reported as BL_NO_INIT.
  if (!blend_thread_ctx_ptr) bl_sys_error(BL_NO_INIT);
  return *blend_thread_ctx_ptr;
}

// No other part holds anything.
void blend_thread_ctx::clear() { blseq.clear(); }
void blend_thread_ctx::clear_no_dtors() { blseq.clear_no_dtors(); }

void blend_thread_ctx::print_access() {
  auto const print = [](char const* name, thread_ctx_part const& part) {
    orvo_printf("%s %d\n", name, part.access_count);
  };
  print("misc", misc);
  print("blseq", blseq);
  print("capping", capping);
  print("int_stat", int_stat);
  print("bl_vr_ff", bl_vr_ff);
  print("def_crv", def_crv);
  print("findgeom", findgeom);
  print("march", march);
  print("step", step);
  print("xspring", xspring);
  // Read from a count of its own, not summed from the lines above.
  orvo_printf("Total for blend_thread_ctx %d\n", total_access_count);
}

bool QELblnd_use_approx_curves = true;
bool QELblnd_approx_curves_used = false;

}  // namespace qel
