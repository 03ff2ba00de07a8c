// Whether a blend may be cut off at an older round that is as tight as its ball.
//
// The ball may find its place there all the same, as where the round goes on round a corner. If there is no cap, the
// fix is tried again, in which the ball rolls on.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using tight_round_caps = avoidable_choice<struct tight_round_cap>;

}  // namespace qel
