// A point on a bounded curve, with derivatives that are evaluated when first read.
//
// The parameter is QELnull until it is set, and reading the point then raises. It is never wrapped or clamped. A side
// is -1 or +1 for one side of a discontinuity, and 0 for neither.
#pragma once

#include "kernel/base/vector.hpp"
#include "kernel/numerics/bounded_geometry.hpp"

namespace qel {

class CVEC {
 public:
  static constexpr int max_level = 3;

  explicit CVEC(BOUNDED_CURVE const* bounded = nullptr, double t = QELnull, int side = 0)
      : bounded_(bounded), t_(t), side_(side) {}

  BOUNDED_CURVE const* bcu() const { return bounded_; }
  curve const& cu() const { return bounded_->cu(); }
  double t() const { return t_; }
  bool has_param() const { return t_ != QELnull; }
  // The parameter, moved by whole periods into the bounds.
  double base_t() const;
  int side() const { return side_; }
  void overwrite(double t, int side = 0) { *this = CVEC(bounded_, t, side); }

  // Evaluates up to that many derivatives, and returns the level reached: -1 without a parameter.
  int get_data(int level) const;

  QELposition const& P() const { return need(0), point_; }
  QELvector const& derivative(int order) const { return need(order), derivatives_[order - 1]; }
  QELvector const& Pt() const { return derivative(1); }
  QELvector const& Ptt() const { return derivative(2); }
  QELunit_vector T() const { return normalise(Pt()); }

  // Moves to the foot of a point: from the present parameter, or with none to the nearest foot within the bounds.
  bool estimate_and_relax(QELposition const& point);
  // Moves along the curve into a plane; stays put when that fails.
  bool relax_to_plane(QELposition const& root, QELunit_vector const& normal);

 private:
  void need(int level) const {
    if (level_ < level) evaluate_or_raise(level);
  }
  void evaluate_or_raise(int level) const;

  BOUNDED_CURVE const* bounded_;
  double t_;
  int side_;
  mutable int level_ = -1;
  mutable QELposition point_;
  mutable QELvector derivatives_[max_level];
};

// Whether the point lies within the bounds of its curve, to QELresabs.
bool cvec_in_cu(CVEC const& point);

}  // namespace qel
