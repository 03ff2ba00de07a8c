// A tube of constant radius round a curve.
//
// v is the spine's parameter, and u the angle round it, in radians unless `angle_per_u` says otherwise. With a positive
// radius the normal points outwards and u runs anticlockwise about the spine; a negative one reverses both.
#pragma once

#include <memory>

#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

class pipe_spl_sur final : public spl_sur {
 public:
  // The strip between two curves on the tube, with u = 0 on the left one. Gives their parameter curves on it.
  pipe_spl_sur(double radius, curve const& spine, curve const& left, curve const& right, bs2_curve_ptr& left_pcur,
               bs2_curve_ptr& right_pcur);
  // The whole tube over the spine's range, periodic in u from 0 to 1.
  pipe_spl_sur(double radius, curve const& spine);

  double radius() const { return radius_; }
  curve const& spine() const { return *spine_; }

  char const* type_name() const override { return "pipesur"; }
  std::size_t size() const override;
  use_handle<spl_sur> copy() const override;
  std::vector<double> discontinuities(int direction, int order) const override;
  QELpar_pos relax_to_foot(QELposition const& point, QELpar_pos const& guess, QELpar_box const& bounds) const override;
  QELpar_pos estimate_param(QELposition const& point, QELpar_box const& within) const override;
  void transform(QELtransf const& transf) override;
  void extend(QELpar_box const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 private:
  pipe_spl_sur() = default;
  void set_spine(curve const& spine, QELinterval const& range);
  QELposition evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                             int v_side) const override;
  double foot_on_spine(QELposition const& point, double guess) const;
  double u_towards(QELposition const& point, double v) const;
  bs2_curve_ptr image_of(curve const& on_tube) const;

  double radius_ = 0.0;
  double angle_per_u_ = 1.0;
  std::shared_ptr<curve const> spine_;
  std::shared_ptr<bs3_curve_def const> zero_direction_;  // Its points are vectors from the spine, roughly to u = 0.
};

inline bool SUR_is_pipe(surface const& s) { return spl_sur_of<pipe_spl_sur>(s) != nullptr; }

// Which parameter of a tube equals the parameter of its curve.
enum off_cur_spine_param { off_cur_spine_none = 0, off_cur_spine_u = 1, off_cur_spine_v = 2 };

// The outward-facing tube round a curve: a cylinder for a line, a torus for a circle, otherwise a pipe. Null if the
// radius is not positive or the curve has no extent.
std::unique_ptr<surface> offset_curve_into_surface(curve const* spine, double radius, off_cur_spine_param& along);

}  // namespace qel
