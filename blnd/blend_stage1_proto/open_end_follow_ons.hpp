// Whether a ball may roll on to another face at an open end.
//
// Where a blend has square ends, as the part of a round before a fillet has, that face may lead the ball nowhere but
// round itself. Nor need there be a cap for it beyond the small face at the end of the fillet. The request is then
// tried again without.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using open_end_follow_ons = avoidable_choice<struct open_end_follow_on>;

}  // namespace qel
