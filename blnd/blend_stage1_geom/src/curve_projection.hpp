// Projecting a spine curve onto a support.
#pragma once

#include "blnd/blend_util_geom/point_cur.hpp"

namespace qel {

// A line or an ellipse gives a result only where that is a line, an ellipse, a point or the whole surface. A curve that
// results keeps the parameters of the one projected, has `interval` as its range, and comes with its cross surface. The
// reference surface, offset and tolerance are those of `project_intcurve_to_surface`.
point_cur_surf project_curve_to_surface(curve const& cur, surface const& target, opt_ref<surface const> reference,
                                        double offset, QELinterval const& interval, double fit_tol);

}  // namespace qel
