// Two cases in which the spine of a constant round needs no surface intersection.
#pragma once

#include "blnd/blend_attrib/const_round.hpp"
#include "kernel/intersect/surface_surface.hpp"

namespace qel {

// The lines in which the offsets of a cylinder, and of a plane or cylinder parallel to it, meet. Null for other pairs.
surf_surf_list simple_offset_int(surface const& first, double first_offset, surface const& second, double second_offset,
                                 bool try_swapped = true);

// The round as a single point, at an end of its edge where the faces are tangent; null if they are at neither. `core`
// is the curve to which the offset of one support collapses.
ffblend_geom_ptr check_terminator_along_edge(ATTRIB_CONST_ROUND const& round, curve const& core, blend_side core_side);

}  // namespace qel
