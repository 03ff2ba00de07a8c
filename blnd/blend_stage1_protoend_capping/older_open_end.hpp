// The capper that is used when bl_new_capping is off. It builds cap faces in the sheet itself, by walking over the
// faces of the blank from the end of one spring to the end of the other.
#pragma once

#include "kernel/base/opt_ref.hpp"
#include "kernel/topology/edge_convexity.hpp"

namespace qel {

class COEDGE;
class ffsegment;

// `a` and `b` (which may be null) span the open end; the flags say whether their edges have been removed. False when
// the end cannot be closed, and what has been built by then stays.
bool process_open_end(COEDGE* a, COEDGE* b, ffsegment* segment, bool at_start, bl_ed_convexity convexity,
                      opt_ref<bool> killed_a = NULL_REF, opt_ref<bool> killed_b = NULL_REF);

}  // namespace qel
