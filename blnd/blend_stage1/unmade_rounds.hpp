// Whether rounds that have found no place on their faces may be left out of an open chain, while others of it are made.
//
// Where the ends of such a chain are in the way of a relief, other ways of making it pass that by. If none does, the
// fix is tried again, in which each of these rounds gets a ball that rests on other edges, as in a ring.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using unmade_rounds = avoidable_choice<struct unmade_round>;

}  // namespace qel
