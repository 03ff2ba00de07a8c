// Choosing where an edge blend stops at a vertex whose blend has not been made yet: at the farthest from the vertex of
// its setback and the crossings of its springs with those of its neighbours.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ENTITY_LIST;

// The coedge starts at the vertex, and the cross curve runs from its face to its partner's. Null when no section can be
// placed. Raises BL_SETBACK_MISSING and BL_NO_SPR_CUR_INT.
std::unique_ptr<segend> bl_vertedge_geom(ATTRIB_VBLEND* att, ENTITY_LIST const& atts, COEDGE* coedge);

// The size of the face-face blend on the coedge's edge, at one end of the coedge; 0 without a blend.
double size_of_blend(COEDGE const* coedge, blend_end end);

// Moves t by whole periods to be nearest the reference.
void make_params_close(QELparameter& t, QELparameter reference, double period);

// Moves t by whole periods into the spine's range, and answers whether it is then within `tol` of that range.
bool adjust_spine_param(point_cur const& spine, double tol, QELparameter& t);

}  // namespace qel
