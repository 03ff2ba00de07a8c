// How far a blend may run on past the ends of its edge.
#pragma once

#include "blnd/blend_stage4/src/asked_section.hpp"

namespace qel {

// Whether the point is straight on from an end, or on round the circle of the edge, and as near to that as the blend
// reaches. The body has to go on beside it up to there.
bool is_past_an_end(asked_blend const& asked, QELposition const& point, double reach);

}  // namespace qel
