// Chamfers of ridges in which older rounds of one radius meet, as where the rim of a plate was rounded before its
// uprights are chamfered.
//
// As such a chamfer gets as wide as the rounds, the ball that measures it turns about one point, and has no path. But
// its surface stays plain: an elliptic cylinder, which goes on from the chamfer of the edge beside the ridge, and runs
// out where the rounds become tangent. So what it takes away is cut off, or filled in, as a solid.
#pragma once

#include <optional>

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

class ATTRIB_VAR_BLEND;

// Of a chamfer that is measured by a ball of this radius all along; none of any other.
std::optional<double> size_by_offsets(ATTRIB_VAR_BLEND const& chamfer);
// Whether what is marked there is a chamfer by offsets that is as wide as a standard one of this size, as it is where
// the faces stand square to each other.
bool is_as_wide_as_standard(ENTITY const* entity, double size);

bool has_tight_ridges(ENTITY_LIST const& blended);
void chamfer_tight_ridges(BODY* body, ENTITY_LIST const& blended, fix_all const& fix);

}  // namespace qel
