/*
 * Turns the curves fitted to a march into a blend surface, and hands each support of the march its
 * spring on that surface. A round first gets an exact spine, offset from two guides, one per side;
 * the rolling ball surface is built on that spine, and the springs are then read back from it as
 * parameter lines. A chamfer keeps the fitted spine and rules a surface between the two fitted
 * springs.
 */
#include <algorithm>
#include <utility>
#include <vector>

#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_attrib_concurrent/marched_curves.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

blend_support ball_support(concurrent_march const& march, int side) {
  if (march.support_surface[side]) return blend_support(march.support_surface[side]->sf());
  if (!march.support_curve[side]) sys_error(BL_INTERNAL_ERR);
  return blend_support(march.support_curve[side]->cu());
}

// A surface at a height from which the spine runs on one side: that of a face, or the tube round an edge.
struct spine_guide {
  std::unique_ptr<surface> tube;
  off_cur_spine_param along = off_cur_spine_none;
  surface const* shape = nullptr;
  double height = 0.0;
};

// For a face the guide borrows the march's surface and carries the signed height. For an edge it
// owns a tube of the blend's radius, on which the spine itself lies, so the height stays 0. If no
// tube comes back, `shape` is null and make_spine keeps the fitted spine.
spine_guide guide_beside(concurrent_march const& march, int side, double height) {
  spine_guide guide;
  if (march.support_surface[side]) {
    guide.shape = &march.support_surface[side]->sf();
    guide.height = height;
    return guide;
  }
  auto const* const on = static_cast<support_edge const*>(march.support(side));
  std::unique_ptr<curve> const path = on->crv()->make_copy();
  bl_limit_support_edge_geom(*path, on->edge()->param_range());
  guide.tube = offset_curve_into_surface(path.get(), march.radius(0.0, side), guide.along);
  guide.shape = guide.tube.get();
  return guide;
}

// The way of the spine over a guide, by v. Only splines need it.
bs2_curve_ptr path_on_guide(concurrent_march const& march, int side, spine_guide const& guide,
                            QELinterval const& range) {
  constexpr int most_samples = 25;
  if (!is_spline(guide.shape)) return nullptr;
  std::vector<QELpar_pos> points;
  std::vector<QELpar_vec> rates;
  std::vector<double> params;
  // Slices nearer in v than this to the last one taken are skipped. A range of 50 gives 2: of
  // slices at 0, 1, 2, 4 and a last one at 4.5, those at 0, 2 and 4.5 remain, since the last one
  // replaces its near neighbour.
  double const apart = std::max(QELresabs, range.length() / most_samples);
  for (blend_slice const* slice = march.first_slice; slice; slice = slice->next) {
    bool const is_end = !slice->next;
    if (!params.empty() && slice->v - params.back() < apart) {
      if (!is_end) continue;
      // The last one counts, however near the one before it is.
      if (params.size() > 1) {
        points.pop_back();
        rates.pop_back();
        params.pop_back();
      }
    }
    QELpar_pos uv = slice->collect_params(side, *guide.shape, guide.along);
    if (!points.empty()) {
      // Brought to the period nearest the point before, or the interpolated path would run back
      // across the whole surface at a seam.
      uv.u = nearest_periodic(uv.u, guide.shape->param_period_u(), points.back().u);
      uv.v = nearest_periodic(uv.v, guide.shape->param_period_v(), points.back().v);
    }
    points.push_back(uv);
    // The spine lies on the tube itself, but over a face only its foot does, and that moves with
    // the spring.
    rates.push_back(guide.shape->param_dir(guide.tube ? slice->get_spine_dir() : slice->get_spring_dir(side), uv));
    params.push_back(slice->v);
  }
  return params.size() < 2 ? nullptr : bs2_curve_hermite_interp(points, rates, params);
}

// The exact spine, with the fitted one for its guide.
std::unique_ptr<curve> make_spine(concurrent_march const& march, bs3_curve_ptr fitted, double height) {
  spine_guide const guides[] = {guide_beside(march, 0, height), guide_beside(march, 1, height)};
  if (!guides[0].shape || !guides[1].shape) return std::make_unique<intcurve>(std::move(fitted));
  bs2_curve_ptr paths[2];
  for (int const side : {0, 1}) paths[side] = path_on_guide(march, side, guides[side], fitted->range());
  return std::make_unique<intcurve>(use_handle<int_cur>(
      new off_int_cur(std::move(fitted), QELresfit, *guides[0].shape, *guides[1].shape, guides[0].height,
                      guides[1].height, std::move(paths[0]), std::move(paths[1]))));
}

void give_spring(concurrent_march& march, int side, std::unique_ptr<curve> spring, surface const& shape) {
  if (!spring) sys_error(BL_INTERNAL_ERR);
  support_entity* const support = march.support(side);
  surface const* const on = march.support_surface[side] ? &march.support_surface[side]->sf() : nullptr;
  if (on && on->parametric()) {
    support->pp_pcur = std::make_unique<bl_pp_pcur>(construct_bs2_curve(*spring, spring->param_range(), *on), on);
  }
  std::unique_ptr<pcurve> on_blend = spring->pcur(1);
  support->point_curve = std::make_unique<bl_point_curve>(std::move(on_blend), std::move(spring), &shape, QELresabs);
}

}  // namespace

marched_surface make_marched_round(concurrent_march& march, marched_curves curves) {
  march.check_radius_is_constant();
  if (march.convexity == convexity_unknown) sys_error(BL_INTERNAL_ERR);
  bool const convex = march.convexity == blend_is_convex;
  // Read here because the spine is moved away when the exact one is made.
  QELinterval const range = curves.spine->range();
  // One height serves both sides and the whole length, which is why the radius has to be constant.
  double const height = march.offset_sign() * march.radius(0.0, 0);
  marched_surface made;
  made.spine = make_spine(march, std::move(curves.spine), height);

  // The normal points at the spine only with the supports in this order.
  int const first = convex ? 1 : 0;
  use_handle<rb_blend_spl_sur> const blend(new rb_blend_spl_sur(
      ball_support(march, first), ball_support(march, 1 - first), *made.spine, QELinterval(), height, height));
  // The surface starts with a default range in v and gets its extent here, from the range of the
  // fitted spine.
  if (!blend->extend_approx_sf_v(range.start_pt(), range.end_pt())) sys_error(BL_INTERNAL_ERR);
  made.shape = std::make_unique<spline>(blend);
  if (convex) made.shape->negate();
  for (int const side : {0, 1}) {
    // The support passed first lies at 0 and the other at 1. For a convex blend `first` is 1, so
    // side 0 reads the line at 1 and side 1 the line at 0. The lines are read after the reversal,
    // so they belong to the shape as it is returned.
    give_spring(march, side, made.shape->v_param_line(side == first ? 0.0 : 1.0), *made.shape);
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
    give_spring(march, side, made.shape->u_param_line(side), *made.shape);
  }
  return made;
}

}  // namespace qel
