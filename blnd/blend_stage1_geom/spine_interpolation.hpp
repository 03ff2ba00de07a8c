// Fitting a round's spine and springs together through marched points.
#pragma once

#include <span>

#include "blnd/blend_stage1_geom/offset_points.hpp"
#include "kernel/geometry/curve_interp.hpp"

namespace qel {

// Curve 0 is the spine; curve 1 + side is that side's spring, which lies on surface `side`.
class spine_int_interp final : public curve_interp {
 public:
  static constexpr int spine_curve = 0;
  static constexpr int spring_curve(int side) { return 1 + side; }

  // The points are in order, and there are at least two. With `reversed` the spine runs against their directions.
  spine_int_interp(std::span<off_sfsf_pos const> points, bool periodic, bool reversed, double fitol);

  // Raises BL_BAD_SPINE.
  void true_point(double tol, point_data& point) const override;

 private:
  std::array<surface const*, 2> supports_;
  std::array<double, 2> offsets_;
  bool reversed_;
};

// The velocity of the foot of a point that has the velocity given; damped near a centre of curvature.
QELvector project_vector(QELposition const& point, QELvector const& velocity, surface const& sf,
                         surface_foot const& foot);

}  // namespace qel
