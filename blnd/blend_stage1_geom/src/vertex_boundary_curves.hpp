// The curves that close the boundary of a vertex blend between the cross curves of its edge blends.
#pragma once

#include "blnd/blend_util_geom/blend_geometry.hpp"

namespace qel {

class ATTRIB_VBLEND;

// Completes those sections of the geometry's chain that have no spring curve yet, and answers the geometry.
vblend_geom_ptr make_vbl_curves(ATTRIB_VBLEND* att, vblend_geom* geom);

}  // namespace qel
