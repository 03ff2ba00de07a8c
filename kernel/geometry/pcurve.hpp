// A curve in the parameter space of a surface, parametrised like the space curve it stands for.
//
// It owns its B-spline, which is always kept in the pcurve's own direction: there is no reversal flag and no separate
// offset. It holds a copy of its surface, which may be analytic.
#pragma once

#include <cstddef>
#include <cstdio>
#include <memory>

#include "kernel/base/opt_ref.hpp"
#include "kernel/base/param.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

class QELtransf;
class curve;
class surface;

class pcurve {
 public:
  pcurve();
  // The B-spline may be null.
  pcurve(bs2_curve_ptr shape, double fitol, surface const& on);
  // The image of a curve that lies on or near the surface, over the curve's range (which must be finite) or a given
  // one. It does not jump at a seam, and starts near the guess. The tolerance is in model space; 0 means QELresfit.
  pcurve(curve const& space_curve, surface const& on, double fitol = 0.0);
  pcurve(curve const& space_curve, QELinterval const& range, surface const& on, double fitol = 0.0,
         opt_ref<QELpar_pos const> start_guess = NULL_REF);
  // An intcurve's own: index 1 or 2 for the surface, negative for the reverse. Undefined if it has no such surface.
  pcurve(curve const& space_curve, int index);
  pcurve(pcurve const& other);
  pcurve(pcurve&& other) noexcept;
  pcurve& operator=(pcurve other) noexcept;
  ~pcurve();

  bool undefined() const { return !shape_; }
  bs2_curve_def const* cur() const { return shape_.get(); }
  surface const& surf() const;  // Raises if there is none.
  double fitol() const { return fitol_; }
  std::size_t size() const;

  QELpar_pos eval_position(double t) const;
  // Made exact: the parameters of a point that is at t on the space curve.
  QELpar_pos eval_position(QELposition const& point, double t) const;
  QELpar_vec eval_deriv(double t, int side = 0) const;
  void eval(double t, QELpar_pos& uv, opt_ref<QELpar_vec> first = NULL_REF,
            opt_ref<QELpar_vec> second = NULL_REF) const;
  double param(QELpar_pos const& uv) const;

  QELinterval param_range() const;
  bool closed() const { return shape_ && shape_->closed(); }
  bool periodic() const { return shape_ && shape_->periodic(); }
  double param_period() const { return shape_ ? shape_->period() : 0.0; }
  QELpar_box bound(QELinterval const& range) const;

  pcurve& negate();  // t becomes -t.
  pcurve operator-() const;
  void reparam(double start, double end);
  void shift(QELpar_vec const& offset);
  // Cuts it down to a range, which may cross the seam of a periodic pcurve.
  void trim(QELinterval const& range);
  // Returns the stretch before t and keeps the rest; null, changing nothing, if either would be empty. A periodic
  // pcurve gives null and starts at t from then on.
  std::unique_ptr<pcurve> split(double t);
  void set_surface(surface const& on);
  // Moves the surface; the parameters stay.
  pcurve& operator*=(QELtransf const& transf);

  void save() const;
  static pcurve restore();
  void debug(char const* leader, FILE* file) const;

 private:
  bs2_curve_def const& shape() const;

  bs2_curve_ptr shape_;
  std::shared_ptr<surface const> surface_;
  double fitol_ = 0.0;
};

// Null gives null.
inline std::unique_ptr<pcurve> copy_pcurve(pcurve const* original) {
  return original ? std::make_unique<pcurve>(*original) : nullptr;
}

}  // namespace qel
