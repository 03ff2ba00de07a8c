// Surfaces that cross a support at right angles along a curve on it.
//
// Another curve on the support meets such a surface where it crosses the first curve, and does so transversally even
// if the first curve is one of tangency. The normal is tangent x support normal: to the right of the curve.
#pragma once

#include <memory>

#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

// curve(u) + v * (the support's normal there). It is narrow in v, but inversion does not stop at its edges.
class stripc final : public surface_kind<stripc_type> {
 public:
  stripc(curve const& along, surface const& support, opt_ref<pcurve const> on_support = NULL_REF);

  curve const& base_curve() const { return *curve_; }
  surface const& support() const { return *support_; }
  pcurve const* base_pcurve() const { return pcurve_.get(); }

  std::string type_name() const override { return "stripc"; }
  bool undefined() const override { return false; }
  std::size_t size() const override;
  std::unique_ptr<surface> copy_surf() const override;
  stripc& negate() override;
  stripc& operator*=(QELtransf const& transf) override;
  bool same_shape(surface const& other, double tol) const override;
  bool left_handed_uv() const override { return reversed_; }
  QELposition evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side = 0,
                       int v_side = 0) const override;
  surface_foot find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess = NULL_REF,
                         foot_request request = {}) const override;
  QELinterval natural_range(int direction) const override;
  closed_forms natural_form(int direction) const override;
  using surface::bound;
  using surface::param_range;
  QELpar_box param_range(QELbox const& box) const override;
  QELbox bound(QELpar_box const& range) const override;
  void debug(char const* leader, FILE* file) const override;
  static stripc restore_data();

 private:
  std::unique_ptr<curve> whole_param_line(int running_direction, double other_value) const override;
  void save_data() const override;

  std::shared_ptr<curve const> curve_;
  std::shared_ptr<surface const> support_;
  std::shared_ptr<pcurve const> pcurve_;
  double v_scale_ = 1.0;
  double half_width_ = 0.0;
  bool reversed_ = false;
};

// A plane, cylinder or cone where the support's normals along the curve make one; otherwise a stripc. Null for a point.
std::unique_ptr<surface> cross_surface(curve const& along, surface const& support,
                                       opt_ref<pcurve const> on_support = NULL_REF);

}  // namespace qel
