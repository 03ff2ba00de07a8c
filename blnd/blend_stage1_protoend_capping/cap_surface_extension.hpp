// Surfaces whose parameter range is too small for a cap, or is periodic.
#pragma once

#include "kernel/base/opt_ref.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/turned_box.hpp"

namespace qel {

class COEDGE;
class FACE;
class curve;
class pcurve;
class surface;

// Extends the surface to cover the box, as judged from its tangent plane at the point. True if its range grew.
bool cap_extend_surface(surface& extended, QELposition const& point, turned_box const& box);
// The same, to reach so far round the point.
bool cap_extend_surface(surface& extended, QELposition const& point, double reach);

// The parameters of the two ends of a curve on the surface, with no jump of a period between them, nor between the
// start and `previous`. Either curve may be null, and a period 0.
void find_coedge_end_uv_params(curve const* path, pcurve const* image, QELposition const& start, QELposition const& end,
                               QELinterval const& range, surface const& surf, double u_period, double v_period,
                               opt_ref<QELpar_pos const> previous, opt_ref<QELpar_pos> start_uv,
                               opt_ref<QELpar_pos> end_uv);
// For a coedge, or the part of it between two of its parameters.
void find_coedge_end_uv_params(COEDGE const* coedge, surface const& surf, double u_period, double v_period,
                               opt_ref<double const> start_param, opt_ref<double const> end_param,
                               opt_ref<QELpar_pos const> previous, opt_ref<QELpar_pos> start_uv,
                               opt_ref<QELpar_pos> end_uv);

// Whether the face's only loop goes right round its surface, and so bounds nothing.
bool cap_periodic_face_unbounded(FACE const* face);

}  // namespace qel
