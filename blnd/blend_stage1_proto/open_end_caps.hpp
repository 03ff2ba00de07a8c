// Whether a blend is capped at an open end where a smooth face goes on.
//
// Where both ends of a chain come to one older and smaller fillet from both sides, its caps may run into each other.
// The fix is then tried again without, so that the ball rolls on from one end to the other.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using open_end_caps = avoidable_choice<struct open_end_cap>;

}  // namespace qel
