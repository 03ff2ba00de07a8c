// Exact surfaces that are defined by curves or by another surface. Each keeps copies of what it is given.
#pragma once

#include <memory>

#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/spline.hpp"

namespace qel {

// A finite patch of a surface, moved along its normal, with its parametrisation.
class off_spl_sur final : public spl_sur {
 public:
  off_spl_sur(surface const& progenitor, QELpar_box const& range, double distance);

  surface const& progenitor() const { return *progenitor_; }
  double distance() const { return distance_; }

  char const* type_name() const override { return "offset_surface"; }
  std::size_t size() const override { return sizeof(*this) + common_size() + progenitor_->size(); }
  use_handle<spl_sur> copy() const override;
  std::vector<double> discontinuities(int direction, int order) const override;
  QELpar_pos relax_to_foot(QELposition const& point, QELpar_pos const& guess, QELpar_box const& bounds) const override;
  void transform(QELtransf const& transf) override;
  void extend(QELpar_box const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 private:
  int exact_order() const override { return max_surface_order - 1; }
  QELposition evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                             int v_side) const override;

  std::shared_ptr<surface const> progenitor_;
  double distance_;
};

// Straight lines between two curves. u runs along the curves, whose ranges are both mapped onto [0, 1]; v runs from 0
// on the first to 1 on the second. So the normal is (direction of the curves) x (first to second).
class ruled_spl_sur final : public spl_sur {
 public:
  ruled_spl_sur(curve const& first, curve const& second, closed_forms closure = CLOSURE_UNSET);

  curve const& rail(int index) const { return *rails_[index]; }

  char const* type_name() const override { return "rulesur"; }
  std::size_t size() const override;
  use_handle<spl_sur> copy() const override;
  std::vector<double> discontinuities(int direction, int order) const override;
  std::unique_ptr<curve> param_line(surface const& owner, int running_direction, double other_value) const override;
  void transform(QELtransf const& transf) override;
  void extend(QELpar_box const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 private:
  ruled_spl_sur() = default;
  int exact_order() const override { return max_surface_order; }
  QELposition evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                             int v_side) const override;

  std::shared_ptr<curve const> rails_[2];
  QELinterval unit_ranges_[2];  // What each rail has at u = 0 and u = 1.
};

// u_curve(u) + v_curve(v), the second taken as a vector from the origin.
class sum_spl_sur final : public spl_sur {
 public:
  sum_spl_sur(curve const& u_curve, QELinterval const& u_range, curve const& v_curve, QELinterval const& v_range);

  char const* type_name() const override { return "sum_surface"; }
  std::size_t size() const override;
  use_handle<spl_sur> copy() const override;
  std::vector<double> discontinuities(int direction, int order) const override;
  std::unique_ptr<curve> param_line(surface const& owner, int running_direction, double other_value) const override;
  void transform(QELtransf const& transf) override;
  void extend(QELpar_box const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 private:
  int exact_order() const override { return max_surface_order; }
  QELposition evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                             int v_side) const override;

  std::shared_ptr<curve const> curves_[2];
};

// The surface moved along its normal, with the same side as its normal: analytic for a plane, a circular cone, a sphere
// and a torus, otherwise an off_spl_sur. The region bounds an elliptical cone. Null if nothing is left of the surface.
std::unique_ptr<surface> offset_surface(surface const* original, QELbox const& region, double distance);

}  // namespace qel
