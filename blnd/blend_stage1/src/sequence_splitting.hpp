// What `blend_seq::split` does to a variable-radius blend that runs across the cut.
#pragma once

namespace qel {

class CURVE;
class blend_edge;
class blend_seq;

// Gives the parts before and after the end of `after` each its own calibration curve and piece of the radius.
void split_var_rad_seq(blend_seq* seq, blend_edge* after);

// The calibration curve of the edges from `from` to `to`; null when `to` is not reached in that direction.
CURVE* make_cal_crv_from_seq(blend_seq* seq, blend_edge* from, blend_edge* to, bool forward);

}  // namespace qel
