// The latest evaluation of a descent, which ends so near the foot that the surface need not be evaluated again there.
#pragma once

#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class last_evaluation {
 public:
  // The derivatives, up to the second, stay with the caller.
  QELposition keep(QELpar_pos const& uv, QELposition const& point, QELvector* derivatives) {
    uv_ = uv;
    d_ = derivatives;
    return point_ = point;
  }

  // Moves the point and the first derivatives. False if they are too far away to tell.
  bool carry_to(QELpar_pos const& uv, QELposition& point) const {
    constexpr double reach = 1e-7;
    if (!d_) return false;
    QELpar_vec const step = uv - uv_;
    QELvector const shift = step.du * d_[0] + step.dv * d_[1];
    if (!step.is_zero(reach) || !shift.is_zero(reach)) return false;
    point = point_ + shift;
    d_[0] += step.du * d_[2] + step.dv * d_[3];
    d_[1] += step.du * d_[3] + step.dv * d_[4];
    return true;
  }

 private:
  QELpar_pos uv_;
  QELposition point_;
  QELvector* d_ = nullptr;
};

}  // namespace qel
