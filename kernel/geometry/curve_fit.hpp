// B-splines that follow a curve with its own parametrisation, and checks on shape.
#pragma once

#include "kernel/base/opt_ref.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

class curve;
class straight;
class surface;

// Exact for a line or a B-spline. The effort is bounded, so a very small tolerance may be missed; 0 means QELresfit.
bs3_curve_ptr bs3_curve_make_cur(curve const& shape, double start, double end, double tol = 0.0,
                                 double* achieved = nullptr);
bs3_curve_ptr bs3_curve_make_str(straight const& line, double start, double end);
// A fit tolerance that suits the size of a stretch.
double curve_set_fitol(curve const& shape, double start, double end);

// The parameters of the feet of a curve on a surface, without a jump at any seam, starting near the guess. The
// tolerance is in model space; 0 means QELresfit.
bs2_curve_ptr construct_bs2_curve(curve const& shape, QELinterval const& range, surface const& on, double tol = 0.0,
                                  opt_ref<QELpar_pos const> start_guess = NULL_REF);
// The same, followed both ways from a parameter where the feet are known.
bs2_curve_ptr construct_bs2_curve_from(double anchor, QELpar_pos const& guess, curve const& shape,
                                       QELinterval const& range, surface const& on);

// False if the stretch folds back or crosses itself. An empty range is the whole curve.
bool check_curve_ok(curve const& shape, QELinterval const& range = QELinterval());
// False if a spline folds over: its normal turns round between neighbouring points.
bool check_surface_ok(surface const& shape);

}  // namespace qel
