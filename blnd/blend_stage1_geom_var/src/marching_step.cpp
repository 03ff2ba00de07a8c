/*
 * Spaces the slices along a blend by the curvature of its contacts' paths. A walk over an
 * attribute starts with a call of march_step with init set; the calls after it return one
 * parameter each until the end is passed. Its state lives in the shared blend context, so starting
 * another walk there discards the first.
 */
#include "blnd/blend_stage1_geom_var/marching_step.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/model/geometry_holders.hpp"

namespace qel {

// A chord of length c on a curve of curvature k strays from it by about k*c*c/8, which is solved
// for c; dividing by the speed turns length into parameter. Tolerance 0.001 and curvature 0.2 give
// a chord of 0.2, six of them 1.2, and at speed 4 a step of 0.3.
double marching_step(v_bl_contacts const& slice, double tolerance, double longest) {
  constexpr double chord_factor = 6.0;
  double curvature[2];
  for (blend_surface_side const side : both_blend_sides) {
    curvature[side] = std::fabs(slice.svec[side].kn(slice.contact[side].deriv(1)));
  }
  blend_surface_side const sharper = curvature[blend_left] > curvature[blend_right] ? blend_left : blend_right;
  if (curvature[sharper] <= QELresabs) return longest;
  double const chord = 2.0 * std::sqrt(2.0 * tolerance / curvature[sharper]);
  return std::min(chord_factor * chord / slice.contact[sharper].deriv(1).len(), longest);
}

// Hands the surface's own march the list, which holds the end slices.
bool ATTRIB_VAR_BLEND::march(double tolerance) {
  backup();
  return qel::march(*blend_splsur(), tolerance, contacts());
}

QELinterval ATTRIB_VAR_BLEND::march_range() const {
  list_of_contacts const& slices = contacts();
  return slices.count() > 1 ? QELinterval(interval_finite, slices.first()->v, slices.end()->v) : QELinterval();
}

namespace {

double start_walk(step_thread_ctx& walk, ATTRIB_VAR_BLEND& att) {
  constexpr double longest_share = 0.125;
  QELinterval const own = att.reversed() ? -att.base_v_range() : att.base_v_range();
  walk.fit_tol = curve_set_fitol(att.def_curve()->equation(), own.start_pt(), own.end_pt());
  walk.march_range = att.march_range();
  if (walk.march_range.empty()) bl_sys_error(VRBLN_NOTHING_TO_WALK, att.owner());
  walk.max_step = walk.last_step = longest_share * walk.march_range.length();
  // A position before the range marks that no slice has been asked for yet, so the next call of
  // march_step returns the start itself.
  walk.current_param = walk.march_range.start_pt() - walk.march_range.length();
  return walk.march_range.start_pt();
}

}  // namespace

std::optional<double> ATTRIB_VAR_BLEND::march_step(v_bl_contacts const* slice, bool init, double v) {
  step_thread_ctx& walk = blend_context().step;
  if (init) return start_walk(walk, *this);
  double const start = walk.march_range.start_pt(), end = walk.march_range.end_pt();
  if (v > end - QELresnor) return std::nullopt;
  if (walk.current_param < start - QELresnor) return walk.current_param = start;
  double const step =
      slice && slice->level > 0 ? qel::marching_step(*slice, walk.fit_tol, walk.max_step) : walk.last_step;
  double const from = slice ? slice->v : walk.current_param;
  // With the end at 10, a slice at 8 and a step of 1.5, the next would be 9.5, leaving only 0.5;
  // so 9 is returned, and 10 after it.
  double next = from + step;
  // Less than a whole step at the end is shared with the one before.
  if (next >= end - QELresnor) {
    next = end;
  } else if (next + step >= end - QELresnor) {
    next = 0.5 * (from + end);
  }
  walk.last_step = step;
  return walk.current_param = next;
}

}  // namespace qel
