// At a cusp a vertex blend may have an edge without a blend. Its section there runs along that edge, between the points
// at which the edge meets the springs of the two neighbouring blends.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/sections.hpp"

namespace qel {

class ENTITY_LIST;

enum cusp_side { cusp_anticlockwise = 0, cusp_clockwise = 1 };

// One end of the section, and the face beyond it. The coedge starts at the vertex. Raises BL_CUSP_GEOM_TOO_CMPLX unless
// its edge has no blend and meets the spring of that neighbour.
intercept find_cuspate_incpt(ATTRIB_VBLEND const* att, ENTITY_LIST const& atts, COEDGE* coedge, cusp_side side,
                             FACE*& other_face);

// Null when a second unblended coedge is given: no section spans two.
std::unique_ptr<segend> find_cuspate_vertex_mate(ATTRIB_VBLEND const* att, ENTITY_LIST const& atts, COEDGE* coedge,
                                                 COEDGE const* second_coedge = nullptr);

}  // namespace qel
