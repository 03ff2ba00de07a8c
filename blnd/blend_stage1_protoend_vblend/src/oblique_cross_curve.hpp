// The section that joins the two points at which an edge blend's springs cross those of its neighbours.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/sections.hpp"

namespace qel {

class ENTITY_LIST;

// The coedge starts at the vertex. A crossing with a blend of no size does not count: the section is then square to the
// spine at the other one or, with neither, set back. Null when the blend has no geometry. Raises BL_NO_SPR_CUR_INT.
std::unique_ptr<segend> build_oblq_cross_curve(COEDGE* coedge, ENTITY_LIST const& atts, VERTEX* vertex);

}  // namespace qel
