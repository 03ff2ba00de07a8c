// Rounds of edges that run on smoothly into what older rounds have left of them, such as the crease in which these
// meet, and that fades out where its faces become tangent.
//
// One ball rolls on there by itself, but cannot where it meets other blends of the request. So what leads on is
// rounded, too. It takes the new round out to a point.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

bool run_on_until_they_fade_out(ENTITY_LIST const& blended);
void blend_until_they_fade_out(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
