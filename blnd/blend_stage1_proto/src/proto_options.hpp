// The diagnostics of sheet construction. Its option, `sheet_endcap_fraction`, and its debug module, "nblend", are kept
// with those of the other stages.
#pragma once

#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/base/debug_break.hpp"

namespace qel {

// Pauses at each cross curve that is made at a transition.
extern debug_break const blend_transitions_break;

}  // namespace qel
