// Where a blend touches a support: a curve or, where the blend degenerates, one point that stands for the whole range.
//
// Both classes are values that own their curves. The surface of a `bl_pp_pcur` is not owned and must outlive it.
#pragma once

#include <memory>

#include "kernel/base/opt_ref.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class SizeAccumulator;
class bs2_curve_def;
class curve;
class pcurve;
class surface;

// The contact in the parameter space of a surface: a pcurve, failing that a B-spline, failing that a position.
class bl_pp_pcur {
 public:
  bl_pp_pcur();
  explicit bl_pp_pcur(QELpar_pos const& position, surface const* on = nullptr);
  bl_pp_pcur(std::unique_ptr<bs2_curve_def> spline, surface const* on);
  bl_pp_pcur(std::unique_ptr<pcurve> parameter_curve, surface const* on);
  bl_pp_pcur(bl_pp_pcur const& other);
  bl_pp_pcur(bl_pp_pcur&& other) noexcept;
  bl_pp_pcur& operator=(bl_pp_pcur other) noexcept;
  ~bl_pp_pcur();

  QELpar_pos uv;
  std::unique_ptr<bs2_curve_def> bs2;
  surface const* sf = nullptr;
  std::unique_ptr<pcurve> pc;

  QELpar_pos eval_position(double t) const;
  // A new pcurve; null when there is neither a pcurve nor a B-spline with its surface.
  std::unique_ptr<pcurve> pcur() const;
  void set_bs2(std::unique_ptr<bs2_curve_def> spline);
  void negate();
  void full_size(SizeAccumulator& total, bool count_self = true) const;
};

class bl_point_curve {
 public:
  bl_point_curve(QELposition const& position, QELinterval const& range, bool periodic, double tol);
  // The companion, on the blend surface, may be left empty.
  bl_point_curve(std::unique_ptr<curve> cur, std::unique_ptr<bs2_curve_def> spline, surface const* on, double tol);
  bl_point_curve(std::unique_ptr<pcurve> parameter_curve, std::unique_ptr<curve> cur, surface const* on, double tol);
  bl_point_curve(bl_point_curve const& other);
  bl_point_curve& operator=(bl_point_curve const&) = delete;
  ~bl_point_curve();
  std::unique_ptr<bl_point_curve> copy() const { return std::make_unique<bl_point_curve>(*this); }

  // Null in the point form.
  curve* cur() const { return cur_.get(); }
  void set_cur(std::unique_ptr<curve> cur);
  QELposition const& point() const { return point_; }
  bl_pp_pcur& pp_pcur() { return companion_; }
  bl_pp_pcur const& pp_pcur() const { return companion_; }
  // The parameter resolution that the contacts use.
  double tolerance() const { return tolerance_; }

  QELposition eval_position(double t) const;
  // Null in the point form.
  QELunit_vector eval_tangent(double t) const;
  // The point form leaves `actual` alone.
  void closest_point(QELposition const& position, QELposition& foot, opt_ref<QELparameter const> guess = NULL_REF,
                     opt_ref<QELparameter> actual = NULL_REF) const;
  bool closed() const;
  bool periodic() const;
  QELinterval param_range() const;
  double param_period() const;

  void negate();
  void full_size(SizeAccumulator& total, bool count_self = true) const;

 private:
  QELposition point_;
  std::unique_ptr<curve> cur_;
  bl_pp_pcur companion_;
  QELinterval range_;
  bool periodic_ = false;
  double tolerance_;
};

}  // namespace qel
