// The places where concurrent blending can pause for a visual debugger.
#pragma once

#include "kernel/base/debug_break.hpp"

namespace qel {

extern debug_break const concurrent_capping_box_break;
extern debug_break const disc_directions_break;

}  // namespace qel
