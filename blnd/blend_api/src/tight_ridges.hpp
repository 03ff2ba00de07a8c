// Chamfers of ridges in which older rounds of one radius meet, as where the rim of a plate was rounded before its
// uprights are chamfered.
//
// As such a chamfer gets as wide as the rounds, the ball that measures it turns about one point, and has no path. But
// its surface stays plain: an elliptic cylinder, which goes on from the chamfer of the edge beside the ridge, and runs
// out where the rounds become tangent. So what it takes away is cut off, or filled in, as a solid.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

bool has_tight_ridges(ENTITY_LIST const& blended);
void chamfer_tight_ridges(BODY* body, ENTITY_LIST const& blended, fix_all const& fix);

}  // namespace qel
