// Whether a round stops where the path of its ball bends more tightly than the ball.
//
// The surface folds there, though the ball fits, as on the mouth of a hole where that comes round the corner beside it.
// A fix that has failed with such a stop is tried again, in which the ball goes on, and the folded face is split.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using tight_turn_stops = avoidable_choice<struct tight_turn_stop>;

}  // namespace qel
