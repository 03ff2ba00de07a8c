// Whether a chamfer goes on over a smooth edge that it comes to beside the end of its own.
//
// There may be no chamfer between the faces beyond, or no end for it. The fix is then tried again, in which the next
// face cuts it off.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using chamfer_follow_ons = avoidable_choice<struct chamfer_follow_on>;

}  // namespace qel
