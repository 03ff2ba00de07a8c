// The surface of a variable-radius blend, and its cross-sections.
#include <cmath>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom/offset_intersection.hpp"
#include "kernel/base/version.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// Does nothing if there is a surface already, so changed data takes effect only after the old one
// has been removed. It also returns silently when the curve, a support or the radius law is
// missing, and callers must test blend_splsur_ afterwards.
void ATTRIB_VAR_BLEND::make_blend_surf() {
  if (blend_splsur_ || !def_curve() || !left_face() || !right_face()) return;
  std::unique_ptr<var_radius> law = make_radius_object();
  if (!law) return;

  std::unique_ptr<curve> path = def_curve()->trans_curve(NULL_REF, reversed_);
  EDGE const* const edge = blended_edge();
  // An ellipse under an open edge is cut to the edge's range, while a closed edge keeps it whole.
  if (CUR_is_ellipse(*path) && edge && edge->start() != edge->end()) path->limit(edge->param_range());
  QELinterval const range = v_param_range();
  use_handle<var_blend_spl_sur> const swept = make_handle<srf_srf_v_bl_spl_sur>(
      *oriented_support(this, left_side), *oriented_support(this, right_side), convex(), *path, range, std::move(law));
  swept->set_fitol(QELresfit);
  swept->set_own_range(range);
  // A calibration held by the attribute is passed on, so that a rebuilt surface has the same radii
  // over the same range.
  if (calibrated_) swept->calibrate_radius(rad_range_.start_pt(), rad_range_.end_pt());
  backup();
  blend_splsur_ = swept;
}

std::unique_ptr<curve> ATTRIB_VAR_BLEND::find_ffblend_cross_curve(double v) {
  make_blend_surf();
  if (!calibrated_) calibrate_radius(nullptr, nullptr);
  if (!blend_splsur_) return nullptr;
  double const period = blend_splsur_->def_curve().param_period();
  // On a closed path v is brought into the blend's range first: with a period of 10 and a range
  // from 0 to 10, 12 becomes 2.
  if (period > 0.0) v = reduce_to_range(v_param_range(), period, v);
  v_bl_contacts const slice = blend_splsur_->get_slice(v, 1);
  // A negative level means that the slice could not be evaluated, and the answer is null.
  bs3_curve_ptr section = slice.level < 0 ? nullptr : blend_splsur_->make_cross_curve(slice);
  return section ? std::make_unique<intcurve>(std::move(section)) : nullptr;
}

std::unique_ptr<curve> ATTRIB_VAR_BLEND::find_ffblend_cross_curve(ffblend_geom*, opt_ref<plane const> cross_plane,
                                                                  opt_ref<QELbox const> region,
                                                                  opt_ref<QELposition const>,
                                                                  opt_ref<QELposition const>,
                                                                  opt_ref<QELposition const>) {
  make_blend_surf();
  if (!blend_splsur_ || !cross_plane) return nullptr;
  QELbox const within = region ? *region : QELbox::everywhere();
  // The plane may cut the defining curve several times. The hit nearest to the plane's root point
  // supplies the parameter for the other overload, and without any hit the answer is null.
  curve_surf_list const hits = int_cur_sur(blend_splsur_->def_curve(), *cross_plane, {}, within);
  curve_surf_int const* nearest = nullptr;
  for (curve_surf_int const* hit = hits.get(); hit; hit = hit->next.get()) {
    auto const distance = [&](curve_surf_int const* each) { return (each->int_point - cross_plane->root_point).len(); };
    if (!nearest || distance(hit) < distance(nearest)) nearest = hit;
  }
  return nearest ? find_ffblend_cross_curve(nearest->param) : nullptr;
}

}  // namespace qel
