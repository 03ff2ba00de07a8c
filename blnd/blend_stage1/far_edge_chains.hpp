// Whether one ball that rests on a far edge may serve a whole chain, beside one edge of which a face is too narrow.
//
// That ball does not always come to the ends of the chain, where other blends may meet it in mitres, or the wall beyond
// may be one that its cap does not fit. The fix is then tried again, in which each edge has a ball of its own.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using far_edge_chains = avoidable_choice<struct far_edge_chain>;

}  // namespace qel
