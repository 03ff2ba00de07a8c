#include <utility>

#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_attrib_concurrent/marched_curves.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/geometry/surf_int_cur.hpp"

namespace qel {

namespace {

blend_support ball_support(concurrent_march const& march, int side) {
  if (march.support_surface[side]) return blend_support(march.support_surface[side]->sf());
  if (!march.support_curve[side]) sys_error(BL_INTERNAL_ERR);
  return blend_support(march.support_curve[side]->cu());
}

// Between two faces the spine is exact, and the fitted one its guide.
std::unique_ptr<curve> make_spine(concurrent_march const& march, bs3_curve_ptr fitted, double height) {
  BOUNDED_SURFACE const *left = march.support_surface[0].get(), *right = march.support_surface[1].get();
  if (!left || !right) return std::make_unique<intcurve>(std::move(fitted));
  return std::make_unique<intcurve>(
      use_handle<int_cur>(new off_int_cur(std::move(fitted), QELresfit, left->sf(), right->sf(), height, height)));
}

void give_spring(support_entity* support, std::unique_ptr<curve> spring, surface const& shape, bool left) {
  if (!spring) sys_error(BL_INTERNAL_ERR);
  std::unique_ptr<pcurve> on_blend = spring->pcur(1);
  support->point_curve = std::make_unique<bl_point_curve>(std::move(on_blend), std::move(spring), &shape, QELresabs);
  support->reversed = left;
}

}  // namespace

marched_surface make_marched_round(concurrent_march& march, marched_curves curves) {
  march.check_radius_is_constant();
  if (march.convexity == convexity_unknown) sys_error(BL_INTERNAL_ERR);
  bool const convex = march.convexity == blend_is_convex;
  QELinterval const range = curves.spine->range();
  double const height = march.offset_sign() * march.radius(0.0, 0);
  marched_surface made;
  made.spine = make_spine(march, std::move(curves.spine), height);

  // The normal points at the spine only with the supports in this order.
  int const first = convex ? 1 : 0;
  use_handle<rb_blend_spl_sur> const blend(new rb_blend_spl_sur(
      ball_support(march, first), ball_support(march, 1 - first), *made.spine, QELinterval(), height, height));
  if (!blend->extend_approx_sf_v(range.start_pt(), range.end_pt())) sys_error(BL_INTERNAL_ERR);
  made.shape = std::make_unique<spline>(blend);
  if (convex) made.shape->negate();
  for (int const side : {0, 1}) {
    give_spring(march.support(side), made.shape->v_param_line(side == first ? 0.0 : 1.0), *made.shape, side == 0);
  }
  return made;
}

marched_surface make_marched_chamfer(concurrent_march& march, marched_curves curves) {
  marched_surface made;
  made.spine = std::make_unique<intcurve>(std::move(curves.spine));
  intcurve const left(std::move(curves.spring[0]));
  intcurve const right(std::move(curves.spring[1]));
  made.shape = std::make_unique<spline>(use_handle<spl_sur>(new ruled_spl_sur(left, right)));
  made.shape->negate();
  for (int const side : {0, 1}) {
    give_spring(march.support(side), made.shape->u_param_line(side), *made.shape, side == 0);
  }
  return made;
}

}  // namespace qel
