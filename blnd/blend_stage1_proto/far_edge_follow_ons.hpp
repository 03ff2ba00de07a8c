// Whether a ball may roll on to an edge, or to an older round that bends round it.
//
// It comes there from another edge that goes on smoothly, or from a face that ends in one too tightly curved to carry
// it, as an older round is. The edge may turn away from the ball, or the next blend of the chain may find nothing to
// rest on. Nor need there be room for the ball between an older round and the wall opposite. The fix is then tried
// again, in which the ball rolls straight on, and what is in its way cuts it off.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using far_edge_follow_ons = avoidable_choice<struct far_edge_follow_on>;

}  // namespace qel
