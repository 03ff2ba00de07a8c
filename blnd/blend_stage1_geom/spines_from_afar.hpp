// Whether a round is given up if its ball does not fit where its spine begins.
//
// A spine that goes right round begins anywhere, which may be far from the edge. A fix that has failed with such a
// round is tried again, in which its surface is made from the middle of the edge.
#pragma once

#include "blnd/blend_util_init/avoidable_choice.hpp"

namespace qel {

using spines_from_afar = avoidable_choice<struct spine_from_afar>;

}  // namespace qel
