// Whether the rounds of an open chain are left unmade beside the edges where their ball is past both faces, while it
// still touches one elsewhere.
//
// Other ways may then pass a relief that is in the way at an end of the chain. If there is none, each edge gets a ball
// of its own that rests on other edges, as in a ring.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using unmade_rounds = avoidable_choice<struct unmade_round>;

}  // namespace qel
