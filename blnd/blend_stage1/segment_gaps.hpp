// Blending the gap between two segments of a chain, where the supports change along the edge.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class ffsegment;
class ffsegment_chain;

enum gap_result { gap_impossible = -1, gap_remains = 0, gap_filled = 1 };

// Fills the gap between `this_seg` and its successor on the faces where `this_seg` ends, and any gaps that this leaves.
// The new segments belong to `chain`. The blend's faces and defining plane are cleared, unless the gap is refused.
gap_result fill_gap_in_chain(ffsegment_chain& chain, ffsegment* this_seg, ATTRIB_FFBLEND* att);

// Carries the chain on over the faces beyond an open end, if it has only come to the next ones there. Raises
// BL_UNFIN_SHEET if that cannot be done.
void go_on_to_open_end(ffsegment_chain& chain, ATTRIB_FFBLEND* att, blend_end end);

}  // namespace qel
