// Rounds whose radius is given at positions along them.
#pragma once

#include <span>

#include "blnd/blend_attrib/radius_functions.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class ENTITY_LIST;
class OrvoOptions;

// Rounds a chain of edges of one solid body. The slopes are those at the two ends of the chain, by the parameter of a
// curve along it that runs as the first edge does; a closed chain has no use for them. Between positions at vertices
// where the radius stays the same, the round is constant. On a closed chain the radii between the positions also depend
// on where its curve begins: give more positions where that matters.
outcome api_blend_edges_pos_rad(ENTITY_LIST const& edges, std::span<QELposition const> positions,
                                std::span<double const> radii, radius_end_slopes const& slopes = {},
                                OrvoOptions* options = nullptr);

}  // namespace qel
