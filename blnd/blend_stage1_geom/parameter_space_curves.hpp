// Curves between two points of any surface, drawn in its parameters. They run from 0 to 1.
#pragma once

#include "blnd/blend_stage1_geom/curves_on_surfaces.hpp"

namespace qel {

// A line in parameters, or a cubic where that would miss the directions. One direction alone counts as none.
curve_on_surface make_par_int_curve(curve_ends const& ends, surface const& sf, bl_param_info u_info,
                                    bl_param_info v_info);

// The spring of a vertex blend: a line, a parabola or a cubic in parameters. It goes whichever way round turns least.
curve_on_surface make_par_int_spring_curve(curve_ends const& ends, surface const& sf);

}  // namespace qel
