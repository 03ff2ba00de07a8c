// Whether a cap may lead through a corner in which a face ends between two others that touch there, as the end of a
// wall does between the rounds of its upright edges where these cross.
//
// Blends that need no such cap come first: there, a ball may also roll on round the end of the wall.
#pragma once

#include "kernel/base/counted_scope.hpp"

namespace qel {

// It may while one of these lives. A run record tells whether any cap was given up for want of it.
class caps_past_cusps : public counted_scope<caps_past_cusps> {};

}  // namespace qel
