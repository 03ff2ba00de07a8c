// How far the blends of a request can change a body.
//
// They change it along their edges, and on past the ends of these, as a blend does that is wider than the step there.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"

namespace qel {

// Where a vertex or an edge has gone since the innermost board was opened that no blend can reach. None where the size
// of a blend is not known.
std::optional<QELposition> place_lost_beyond(std::vector<asked_blend> const& request);

}  // namespace qel
