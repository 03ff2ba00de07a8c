// Whether a ball that rests on an edge may roll on to the next one, where that goes on smoothly.
//
// The next one may be the rim of an earlier round, which turns away from the ball, so that it can't follow the rim to
// the end. The fix is then tried again, in which the ball rolls straight on, and what is in its way cuts it off.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using far_edge_follow_ons = avoidable_choice<struct far_edge_follow_on>;

}  // namespace qel
