/*
 * Settles, as a capping curve is stored, whether it stays an edge or shrinks to a tolerant vertex,
 * in which case the curve, its coedge curves and its tolerance are replaced together.
 */
#include "blnd/blend_stage1_protoend_mitring/tolerant_intersection.hpp"

#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"

namespace qel {

tolerant_surf_surf_int::tolerant_surf_surf_int() = default;
tolerant_surf_surf_int::~tolerant_surf_surf_int() = default;

tolerant_surf_surf_int::tolerant_surf_surf_int(surf_surf_list ssi, QELposition const& point, double tol)
    : intersection_(std::move(ssi)), tolerance_(tol), vertex_(true), vertex_point_(point) {}

tolerant_surf_surf_int::tolerant_surf_surf_int(surf_surf_list ssi, std::unique_ptr<curve> first,
                                               std::unique_ptr<curve> second, double tol, bool tolerant)
    : intersection_(std::move(ssi)),
      first_curve_(std::move(first)),
      second_curve_(std::move(second)),
      tolerance_(tol),
      tolerant_(tolerant) {
  classify();
}

void tolerant_surf_surf_int::classify() {
  if (!tiny_side_caps_become_vertices() || vertex_ || !intersection_ || !intersection_->cur || tolerance_ <= QELresabs)
    return;
  curve const& path = *intersection_->cur;
  QELinterval const range = path.param_range();
  // A closed curve has coincident ends whatever its length, so it must not reach the distance
  // test.
  if (!range.finite() || path.closed()) return;
  QELposition const start = path.eval_position(range.start_pt()), end = path.eval_position(range.end_pt());
  // With tolerance 0.01, ends 0.015 apart pass the limit of 0.02; the vertex lies 0.0075 from each
  // and gets tolerance 0.02.
  if (!same_point(start, end, 2.0 * tolerance_)) return;

  vertex_ = true;
  tolerant_ = false;
  tolerance_ *= 2.0;
  vertex_point_ = interpolate(0.5, start, end);
  auto point = std::make_unique<surf_surf_int>(vertex_point_);
  point->left_surf_rel = intersection_->left_surf_rel;
  point->right_surf_rel = intersection_->right_surf_rel;
  // This frees the curve that path refers to, so the ends and surface relations are copied
  // beforehand.
  intersection_ = std::move(point);
  first_curve_.reset();
  second_curve_.reset();
}

}  // namespace qel
