/*
 * Shifts the parameter curves round a face's first loop by whole surface periods, so that they run
 * on from one coedge to the next. Only spline surfaces periodic in u or v are touched.
 */
#include "blnd/blend_stage1_proto_entent/periodic_pcurves.hpp"

#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

QELpar_pos end_of(COEDGE const* coedge, blend_end end) {
  return coedge->geometry()->equation().eval_position(end == at_end ? coedge->end_param() : coedge->start_param());
}

// Whole periods that bring a value within half a period of another.
double turns_between(double value, double reference, double period) {
  // With period 10, a value of 0.5 and a reference of 9.8 give 10.5 - 0.5 = 10; a direction
  // without a period gives 0.
  return period > 0.0 ? nearest_periodic(value, period, reference) - value : 0.0;
}

}  // namespace

void tvx_fix_periodic_pcurves(FACE* face) {
  surface const& shape = face->geometry()->equation();
  if (!SUR_is_spline(shape) || (!shape.periodic_u() && !shape.periodic_v())) return;
  for (COEDGE* coedge : coedges_of(face->loop())) {
    COEDGE const* before = coedge->previous();
    if (!before->geometry() || !coedge->geometry()) {
      // A loop that passes a singular point has an edge without a curve there.
      COEDGE const* bare = !before->geometry() ? before : coedge;
      // Only an edge without a curve may lack a parameter curve; the walk then stops and keeps the
      // shifts already made.
      if (!bare->edge()->geometry() || (!coedge->geometry() && !coedge->edge()->geometry())) return;
      tvx_sys_error(TVX_INTERNAL_ERR);
    }
    // The previous coedge has had its own shift by now, so corrections carry forward along the
    // loop.
    QELpar_pos const from = end_of(before, at_end), to = end_of(coedge, at_start);
    QELpar_vec const shift(turns_between(to.u, from.u, shape.param_period_u()),
                           turns_between(to.v, from.v, shape.param_period_v()));
    if (!shift.is_zero()) coedge->geometry()->shift(shift);
  }
}

}  // namespace qel
