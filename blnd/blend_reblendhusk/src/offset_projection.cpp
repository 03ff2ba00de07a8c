/*
 * Carries a point and a direction from a spine down to a support surface, and back up. Both ways
 * start from the foot of the point, with its normal and curvatures, and give nothing where the
 * normal is zero or the offset collapses.
 */
#include "blnd/blend_reblendhusk/src/offset_projection.hpp"

#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

namespace {

// The factors by which a step grows from the surface to the height.
bool vanishes(surf_princurv const& at, double height) {
  // A principal curvature of -0.5 at height 2 gives 1 + 2 * -0.5 = 0: the offset shrinks to a
  // point in that direction, and no direction can be carried through it.
  return std::abs(1.0 + height * at.curvature[0]) < QELresnor || std::abs(1.0 + height * at.curvature[1]) < QELresnor;
}

}  // namespace

std::optional<projected_direction> proj_pos_and_dir(QELposition const& position, QELunit_vector const& dir,
                                                    double uv_length, surface const& support,
                                                    opt_ref<QELpar_pos const> guess) {
  surface_foot const foot = support.find_foot(position, guess, {.beyond_edges = true, .curvatures = true});
  // Signed: negative when the point lies on the side away from the normal.
  double const height = dot(position - foot.point, foot.normal);
  if (foot.normal.is_zero(QELresnor) || vanishes(foot.curvatures, height)) {
    REBLEND_TRACE(30, "\n\tproj_pos_and_dir returning FALSE");
    return std::nullopt;
  }
  QELunit_vector const along = normalise(foot.curvatures.foot_velocity(dir, height));
  QELpar_vec const heading = support.param_dir(along, foot.uv);
  double const length = std::hypot(heading.du, heading.dv);
  // A heading of (3, 4) with uv_length 2 becomes (1.2, 1.6). A zero heading is passed on as it is,
  // which avoids dividing by zero.
  return projected_direction{foot.uv, length > 0.0 ? heading * (uv_length / length) : heading, foot.point, along};
}

std::optional<QELunit_vector> inverse_proj_pos_and_dir(QELposition& position, QELunit_vector const& dir,
                                                       double distance, surface const& support) {
  surface_foot const foot = support.find_foot(position, NULL_REF, {.beyond_edges = true, .curvatures = true});
  // The caller's point is moved even when no direction is returned.
  position = foot.point;
  if (foot.normal.is_zero(QELresnor) || vanishes(foot.curvatures, distance)) return std::nullopt;
  QELvector const tangent = perpendicular_part(dir, foot.normal);
  // This is the derivative of the foot plus distance times the normal: the tangent itself, and the
  // turning of the normal along it.
  return normalise(tangent + distance * foot.curvatures.normal_change(tangent));
}

}  // namespace qel
