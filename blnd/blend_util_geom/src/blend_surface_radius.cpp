/*
 * Finds the signed radius of a tube-shaped surface and, on request, the spine curve that runs
 * along it. blend_surface_radius picks the overload for a torus, cone or spline, and each overload
 * makes a new spine that the caller owns. A result of 0.0 means that no such radius was found.
 */
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

namespace {

using spine_result = opt_ref<std::unique_ptr<curve>>;

double tube_radius(torus const& ring, spine_result spine) {
  if (spine) {
    *spine = std::make_unique<ellipse>(ring.centre, ring.reverse_v ? -ring.normal : ring.normal,
                                       ring.major_radius * ring.origin_dir);
  }
  return ring.minor_radius;
}

double tube_radius(cone const& tube, spine_result spine) {
  // Only a circular cylinder has one radius along its whole length.
  if (!tube.cylinder() || !tube.circular()) return 0.0;
  if (spine) {
    *spine = std::make_unique<straight>(tube.base.centre, tube.reverse_u ? -tube.base.normal : tube.base.normal,
                                        tube.u_param_scale);
  }
  double const radius = tube.base.major_axis.len();
  return tube.cosine_angle < 0.0 ? -radius : radius;
}

double tube_radius(spline const& tube, spine_result spine) {
  if (auto const* const rolled = tube.definition_as<rb_blend_spl_sur>()) {
    if (spine) *spine = rolled->def_curve().make_copy();
    // With radius 2 and faces_outwards true, an unreversed spline gives 2 and a reversed one -2.
    return tube.reversed() == rolled->faces_outwards() ? -rolled->radius() : rolled->radius();
  }
  if (auto const* const pipe = tube.definition_as<pipe_spl_sur>()) {
    if (spine) *spine = pipe->spine().make_copy();
    return tube.reversed() ? -pipe->radius() : pipe->radius();
  }
  return 0.0;
}

}  // namespace

double blend_surface_radius(surface const& sf, opt_ref<std::unique_ptr<curve>> spine) {
  // Cleared first, so a surface without a tube leaves a null spine instead of an earlier curve.
  spine.set(nullptr);
  if (SUR_is_torus(sf)) return tube_radius(as<torus>(sf), spine);
  if (SUR_is_cone(sf)) return tube_radius(as<cone>(sf), spine);
  if (SUR_is_spline(sf)) return tube_radius(as<spline>(sf), spine);
  return 0.0;
}

}  // namespace qel
