// Blends round what has taken away an upright corner of the wall between two of them, or stands there
// (`corner_features.hpp`). It is filled, or taken away, while they are made, and then put back.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

void blend_round_corner_features(BODY* body, ENTITY_LIST const& blended, bool passed, fix_all const& blend);

}  // namespace qel
