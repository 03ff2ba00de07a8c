// Where a coedge, or its continuation, meets a surface nearest to a position. Parameters are those of the COEDGE.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/intersect/curve_surface.hpp"

namespace qel {

class COEDGE;

// The stretch of the curve in which the hit must lie. Start and end are those of the EDGE.
enum class coedge_stretch { on_coedge, before_edge_start, after_edge_end };

// Null when there is none there. `is_on_coedge` is written whenever the curve meets the surface at all.
curve_surf_list int_from_coedge_sur(COEDGE const* coedge, surface const* sur, coedge_stretch wanted,
                                    opt_ref<QELposition const> near_pos, opt_ref<bool> is_on_coedge = NULL_REF);

bool pos_from_coedge_sur(COEDGE const* coedge, surface const* sur, coedge_stretch wanted,
                         opt_ref<QELposition const> near_pos, QELparameter& param, QELposition& pos,
                         opt_ref<bool> is_on_coedge = NULL_REF);

// The stretch beyond one end of the COEDGE.
coedge_stretch stretch_beyond(COEDGE const* coedge, blend_end end);

}  // namespace qel
