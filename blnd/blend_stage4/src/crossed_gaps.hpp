// Edges that a blend has taken away though it should have ended before them.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"

namespace qel {

class own_geometry;

// Where a convex blend has run on below a gap, or a fillet over a rib, it may not take the next edge beyond that, too.
std::optional<QELposition> edge_lost_across_a_gap(std::vector<asked_blend> const& request, own_geometry const& own);

}  // namespace qel
