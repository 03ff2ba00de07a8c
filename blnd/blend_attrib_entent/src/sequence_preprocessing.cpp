/*
 * Lets a blend sequence through only when every edge carries a constant round, a constant chamfer
 * or a concurrent blend. Other sequences end in not_built_yet. The sequence itself is not changed.
 */
#include "blnd/blend_attrib_entent/sequence_preprocessing.hpp"

#include <algorithm>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

void blend_pre_process_seq(blend_seq* seq) {
  QEL_TRACE(nblend_module_header, 20, "\nEnter pre_process_sequence:\n\t");
  if (!seq || !seq->graph) return;
  // Trace levels 30 to 39 print the sequence at detail 1, and 40 or more at detail 2.
  if (nblend_module_header.at_least(30))
    bl_debug_blend_seq(seq, nblend_module_header.at_least(40) ? 2 : 1, debug_file_ptr);

  // A sequence without edges counts as all constant, since all_of is true for an empty range.
  bool const all_constant = std::ranges::all_of(seq->edges(), [](blend_edge const* edge) {
    ATTRIB_BLEND const* blend = find<ATTRIB_BLEND>(edge->edge);
    return is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_CONST_CHAMFER(blend) || is_ATTRIB_CONC_BLEND(blend);
  });
  QEL_TRACE(nblend_module_header, 20, "\n\tpre_process: %s",
            all_constant ? "all const, returning." : "not all const, proceeding.");
  if (!all_constant) not_built_yet("sequences of variable-radius blends");
}

}  // namespace qel
