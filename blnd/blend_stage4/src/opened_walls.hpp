// Walls that a blend has broken through from outside.
//
// A blend may cut off what is open in the strip that it replaces, as it does with a slot across that. But a hollow
// behind its faces must stay closed to it. The first blend to come there cuts a window, and clashes with the hollow. A
// wider one may leave nothing of the wall, and so no window either, but is as wrong.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"

namespace qel {

// A place that has gone since the innermost board was opened, where the convex blends, as they grow, come first to a
// hollow: to one of its edges, or to a corner of it.
std::optional<QELposition> place_of_opened_wall(std::vector<asked_blend> const& request);

}  // namespace qel
