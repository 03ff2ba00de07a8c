// Whether a ball may go on past where it comes to fill an older round whose surface had to be marched.
//
// Beside such a round, to end there is the slower way, and seldom the only one. So the ball ends only where a fix has
// failed.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using filled_round_passes = avoidable_choice<struct filled_round_pass>;

}  // namespace qel
