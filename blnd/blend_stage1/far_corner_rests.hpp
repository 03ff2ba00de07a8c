// Whether a ball that would rest on two edges in the middle of its edge may rest on a face instead, which it touches
// across from the far corner of that.
//
// It may not get there from the ends of its edge. The fix is then tried again, in which the ball rests as in the
// middle.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using far_corner_rests = avoidable_choice<struct far_corner_rest>;

}  // namespace qel
