// Whether a ball may be stopped at a slight ridge, beyond which an older round leaves it no room.
//
// It need not find a cap there. The fix is then tried again, in which the ball rolls on along the ridge.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using ridge_caps = avoidable_choice<struct ridge_cap>;

}  // namespace qel
