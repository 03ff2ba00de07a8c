// A box whose sides need not run along the axes. Where a box decides how far something may reach, its sides run with
// the geometry at hand, or the attitude of the body would have a say in the result.
#pragma once

#include "kernel/base/transf.hpp"

namespace qel {

class turned_box {
 public:
  turned_box() = default;
  // A box whose sides do run along the axes.
  turned_box(QELbox const& box) : extent_(box) {}
  // The transform takes positions to where the sides run along the axes, and the extent is measured there.
  turned_box(QELtransf const& upright, QELbox const& extent) : upright_(upright), extent_(extent) {}

  QELtransf const& upright() const { return upright_; }
  QELbox const& extent() const { return extent_; }
  // The least box along the axes that holds all of this one.
  QELbox hull() const { return extent_ * upright_.inverse(); }

  // Zero inside.
  double distance_to(QELposition const& point) const {
    QELposition const p = point * upright_;
    return distance(p,
                    {extent_.x_range().clamp(p.x()), extent_.y_range().clamp(p.y()), extent_.z_range().clamp(p.z())});
  }

 private:
  QELtransf upright_;
  QELbox extent_;
};

// The transform of a box whose first two sides run with these directions. The second need not be square to the first.
inline QELtransf upright_along(QELvector const& along, QELvector const& across) {
  return coordinate_transf(QELposition(), along, across).inverse();
}

}  // namespace qel
