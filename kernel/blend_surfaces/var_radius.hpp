// Radius laws and cross-sections of variable blends.
#pragma once

#include <memory>
#include <utility>

#include "kernel/base/interval.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

enum var_radius_type {
  VAR_RAD_TWO_ENDS,
  VAR_RAD_FUNCTIONAL,
  VAR_RAD_FIXED_WIDTH,
  VAR_RAD_HOLDLINE,
  VAR_RAD_FIXED_DISTANCE,
  VAR_RAD_ELLIPTICAL,
  VAR_RAD_CONST
};

// The radius as a function of v. Giving it a range stretches the law onto that range.
class var_radius {
 public:
  using halves = std::pair<std::unique_ptr<var_radius>, std::unique_ptr<var_radius>>;

  virtual ~var_radius() = default;
  virtual var_radius_type type() const = 0;
  virtual std::unique_ptr<var_radius> copy() const = 0;

  // False for the kinds whose radius comes out of solving each slice.
  virtual bool has_radius_function() const { return true; }
  virtual double radius(double v) const = 0;
  // These differ from `radius` for an elliptical section only.
  virtual double left_radius(double v) const { return radius(v); }
  virtual double right_radius(double v) const { return radius(v); }
  // The distance between the contacts, of a fixed-width law.
  virtual double width() const { return 0.0; }

  virtual QELinterval param_range() const = 0;
  virtual void set_param_range(double start, double end) = 0;
  // Sets the range, and marks it as the one that the blend uses.
  void calibrate(QELinterval const& range);
  bool calibrated() const { return calibrated_; }
  // Runs the law the other way over the same range.
  virtual void reverse() = 0;
  // The laws below and above v; both null if either would be empty.
  virtual halves split(double v) const = 0;

 private:
  bool calibrated_ = false;
};

// The radius is the first coordinate of a curve.
class var_rad_functional final : public var_radius {
 public:
  explicit var_rad_functional(bs2_curve_ptr function);

  bs2_curve_def const& function() const { return function_; }

  var_radius_type type() const override { return VAR_RAD_FUNCTIONAL; }
  std::unique_ptr<var_radius> copy() const override;
  double radius(double v) const override { return function_.position(v).u; }
  QELinterval param_range() const override { return function_.range(); }
  void set_param_range(double start, double end) override { function_.reparam(start, end); }
  void reverse() override;
  halves split(double v) const override;

 private:
  bs2_curve_def function_;
};

enum cross_section_forms {
  XSECT_UNKNOWN = -1,
  XSECT_CIRCULAR = 0,
  XSECT_THUMBWEIGHTS = 1,
  XSECT_ELLIPTICAL = 2,
  XSECT_ROUNDED_CHAMFER = 3,
  XSECT_CURVATURE_CONTINUOUS = 4,
  XSECT_CHAMFER = 5
};

// How a section meets its supports.
enum section_continuity { section_position_continuous = 1, section_slope_continuous, section_curvature_continuous };

class var_cross_section {
 public:
  explicit var_cross_section(cross_section_forms form = XSECT_CIRCULAR) : form_(form) {}

  cross_section_forms form() const { return form_; }
  section_continuity continuity() const;

 private:
  cross_section_forms form_;
};

}  // namespace qel
