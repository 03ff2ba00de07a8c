// Where a spring crosses a curve on its support: the place on the curve at which a ball touches both supports.
//
// Each surface is oriented so that its offset is measured along its normal.
#pragma once

#include "blnd/blend_util_geom/parameter_info.hpp"
#include "kernel/base/interval.hpp"
#include "kernel/base/opt_ref.hpp"

namespace qel {

class COEDGE;
class curve;
class pcurve;
class surface;

enum iter_code {
  iter_success = 0,
  iter_terminator = 1,     // The blend has no width there.
  iter_off_crv_start = 2,  // The answer lies before the interval.
  iter_off_crv_end = 3,
  iter_off_srf = 4,         // The ball leaves the other surface.
  iter_unknown_failure = 5  // Also where the curve runs within a degree of the spring.
};
extern char const* const iter_code_name[6];

// The curve lies on `first`. The outputs are always written. With `ignore_bounds` the ball may leave the range of
// `second`. A positive `width` replaces both offsets by the radius of the ball whose contacts are that far apart.
iter_code find_intercept(curve const& path, opt_ref<pcurve const> on_first, QELinterval const& range, double start,
                         surface const& first, surface const& second, bl_sided_par_pos const& second_guess,
                         double first_offset, double second_offset, double& t, bl_sided_par_pos& first_uv,
                         bl_sided_par_pos& second_uv, bool ignore_bounds = false, double width = -1.0);

// The same along a coedge, in the coedge's own parameters.
iter_code iterate_to_coed_intercept(COEDGE* coedge, double start, surface const& first, surface const& second,
                                    QELpar_pos const& second_guess, double first_offset, double second_offset,
                                    bl_sided_par_pos& first_uv, bl_sided_par_pos& second_uv,
                                    opt_ref<double> t = NULL_REF);

}  // namespace qel
