// Projecting a curve onto a surface where the result has no closed form.
#pragma once

#include "blnd/blend_util_geom/point_cur.hpp"

namespace qel {

class intcurve;

// The common part of two stretches of the curve, which may be periodic. It is `a` when they have none.
QELinterval interval_overlap(QELinterval a, QELinterval b, curve const& cur);

// The feet of the curve over the interval, parameter for parameter, and exact whatever `fit_tol` is. If the curve has a
// parameter curve on `reference`, the surface that it is offset from, that chooses the feet and the result has one too.
point_cur_surf project_intcurve_to_surface(intcurve const& cur, surface const& target, opt_ref<surface const> reference,
                                           double offset, QELinterval const& interval, double fit_tol);

}  // namespace qel
