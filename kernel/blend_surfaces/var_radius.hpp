// Radius laws of variable blends.
//
// A law runs over a range of v. Giving it another range stretches it onto that. Beyond its range a radius goes on along
// its end tangent. Radii may be zero or negative; what that means is for the blend to judge.
#pragma once

#include <cstddef>
#include <cstdio>
#include <memory>
#include <utility>
#include <vector>

#include "kernel/base/interval.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

class QELtransf;
class curve;

enum var_radius_type {
  VAR_RAD_TWO_ENDS,
  VAR_RAD_FUNCTIONAL,
  VAR_RAD_FIXED_WIDTH,
  VAR_RAD_HOLDLINE,
  VAR_RAD_FIXED_DISTANCE,
  VAR_RAD_ELLIPTICAL,
  VAR_RAD_CONST
};

// A radius with its derivatives by v.
struct radius_derivs {
  static constexpr int max_order = 3;

  double r = 0.0;
  double d[max_order] = {};
};

class var_radius {
 public:
  using halves = std::pair<std::unique_ptr<var_radius>, std::unique_ptr<var_radius>>;

  virtual ~var_radius() = default;
  virtual var_radius_type type() const = 0;
  virtual std::unique_ptr<var_radius> copy() const = 0;

  // False for the kinds whose radius comes out of solving each slice, or is not that of a ball. Of those, `eval` only
  // gives a first guess.
  virtual bool has_radius_function() const { return true; }
  // A side is -1 (below v), +1 (above) or 0 (either).
  virtual radius_derivs eval(double v, int side = 0) const = 0;
  double radius(double v) const { return eval(v).r; }
  double slope(double v) const { return eval(v).d[0]; }
  double end_radius(blend_end end) const { return radius(end_param(end)); }
  double end_slope(blend_end end) const { return slope(end_param(end)); }
  // Whether the radius has one value along the whole blend, which is then written unless the pointer is null.
  virtual bool is_const(double* /*value*/) const { return false; }
  bool is_zero(double tol) const;
  // Where a derivative up to this order jumps, increasing.
  virtual std::vector<double> discontinuities(int /*order*/) const { return {}; }

  QELinterval const& param_range() const { return range_; }
  // On a ring, the v of the turn on which the law is given.
  double turn_with_law(double v, double period) const;
  double end_param(blend_end end) const { return end == at_start ? range_.start_pt() : range_.end_pt(); }
  virtual void set_param_range(double start, double end) { range_ = QELinterval(start, end); }
  // Sets the range, and marks it as the one that the blend uses.
  void calibrate(QELinterval const& range);
  void uncalibrate() { calibrated_ = false; }
  bool calibrated() const { return calibrated_; }
  // Runs the law the other way over the same range.
  virtual void reverse() = 0;
  // Lets left and right change places.
  virtual void exchange_sides() {}
  // The laws below and above v; both null if either would be empty.
  virtual halves split(double v) const;
  virtual void transform(QELtransf const& transf) = 0;

  // The least and the greatest radius met in marching; empty until they are noted.
  QELinterval const& bounds() const { return bounds_; }
  void set_bounds(QELinterval const& bounds) { bounds_ = bounds; }

  // A new radius function over the same range, with the radius in u. Null without a radius function.
  virtual bs2_curve_ptr make_bs2() const;
  bool same(var_radius const& other, double tol = 0.0) const;
  virtual std::size_t size() const = 0;
  // Writes the kind and its data; restore_radius reads them.
  void save() const;
  virtual void debug(char const* title, FILE* file) const;

 protected:
  explicit var_radius(QELinterval const& range = QELinterval(0.0, 1.0)) : range_(range) {}
  virtual void save_data() const = 0;
  virtual bool same_law(var_radius const& other, double tol) const = 0;  // `other` is of this type and over this range.

 private:
  friend std::unique_ptr<var_radius> restore_radius();

  QELinterval range_;
  QELinterval bounds_;
  bool calibrated_ = false;
};

// Null is saved as such.
void save_radius(var_radius const* saved);
std::unique_ptr<var_radius> restore_radius();

// The second law after the first, each over its own range. Null if either has no radius function, or if the ranges or
// the radii do not meet.
std::unique_ptr<var_radius> var_radius_connect(var_radius const& first, var_radius const& second);

class var_rad_const final : public var_radius {
 public:
  explicit var_rad_const(double radius) : radius_(radius) {}

  var_radius_type type() const override { return VAR_RAD_CONST; }
  std::unique_ptr<var_radius> copy() const override { return std::make_unique<var_rad_const>(*this); }
  radius_derivs eval(double, int = 0) const override { return {radius_, {}}; }
  bool is_const(double* value) const override;
  void reverse() override {}
  void transform(QELtransf const& transf) override;
  std::size_t size() const override { return sizeof(*this); }

 private:
  void save_data() const override;
  bool same_law(var_radius const& other, double tol) const override;

  double radius_;
};

// Linear from one end of the range to the other.
class var_rad_two_ends final : public var_radius {
 public:
  var_rad_two_ends(double start, double end) : start_(start), end_(end) {}

  double start() const { return start_; }
  double end() const { return end_; }

  var_radius_type type() const override { return VAR_RAD_TWO_ENDS; }
  std::unique_ptr<var_radius> copy() const override { return std::make_unique<var_rad_two_ends>(*this); }
  radius_derivs eval(double v, int side = 0) const override;
  bool is_const(double* value) const override;
  void reverse() override { std::swap(start_, end_); }
  halves split(double v) const override;
  void transform(QELtransf const& transf) override;
  std::size_t size() const override { return sizeof(*this); }

 private:
  void save_data() const override;
  bool same_law(var_radius const& other, double tol) const override;

  double start_;
  double end_;
};

// The radius is the first coordinate of a curve.
class var_rad_functional final : public var_radius {
 public:
  explicit var_rad_functional(bs2_curve_ptr function);

  bs2_curve_def const& function() const { return function_; }
  // Beyond a flagged end the radius stays constant.
  bool constant_extension(blend_end end) const { return constant_[end]; }
  void set_const_extensions(bool start, bool end) { constant_ = {start, end}; }

  var_radius_type type() const override { return VAR_RAD_FUNCTIONAL; }
  std::unique_ptr<var_radius> copy() const override;
  radius_derivs eval(double v, int side = 0) const override;
  bool is_const(double* value) const override;
  std::vector<double> discontinuities(int order) const override;
  void set_param_range(double start, double end) override;
  void reverse() override;
  halves split(double v) const override;
  void transform(QELtransf const& transf) override;
  bs2_curve_ptr make_bs2() const override;
  std::size_t size() const override;

 private:
  void save_data() const override;
  bool same_law(var_radius const& other, double tol) const override;

  bs2_curve_def function_;
  start_and_end<bool> constant_;
};

// The ball whose contacts are this far apart, in a straight line.
class var_rad_fixed_width final : public var_radius {
 public:
  explicit var_rad_fixed_width(double width) : width_(width) {}

  double width() const { return width_; }

  var_radius_type type() const override { return VAR_RAD_FIXED_WIDTH; }
  std::unique_ptr<var_radius> copy() const override { return std::make_unique<var_rad_fixed_width>(*this); }
  bool has_radius_function() const override { return false; }
  radius_derivs eval(double, int = 0) const override { return {width_, {}}; }
  void reverse() override {}
  void transform(QELtransf const& transf) override;
  std::size_t size() const override { return sizeof(*this); }

 private:
  void save_data() const override;
  bool same_law(var_radius const& other, double tol) const override;

  double width_;
};

// The ball that touches one support on a given curve, which may run either way.
class var_rad_holdline final : public var_radius {
 public:
  explicit var_rad_holdline(curve const* holdline);  // Copied; it may be null.

  curve const* holdline() const { return holdline_.get(); }

  var_radius_type type() const override { return VAR_RAD_HOLDLINE; }
  std::unique_ptr<var_radius> copy() const override { return std::make_unique<var_rad_holdline>(*this); }
  bool has_radius_function() const override { return false; }
  radius_derivs eval(double v, int side = 0) const override;
  void reverse() override {}
  void transform(QELtransf const& transf) override;
  std::size_t size() const override;

 private:
  void save_data() const override;
  bool same_law(var_radius const& other, double tol) const override;

  std::shared_ptr<curve const> holdline_;
};

// One side of a chamfer: its contact is this far from the defining curve, in a straight line.
class var_rad_fixed_distance final : public var_radius {
 public:
  explicit var_rad_fixed_distance(double distance) : distance_(distance) {}

  double distance() const { return distance_; }

  var_radius_type type() const override { return VAR_RAD_FIXED_DISTANCE; }
  std::unique_ptr<var_radius> copy() const override { return std::make_unique<var_rad_fixed_distance>(*this); }
  bool has_radius_function() const override { return false; }
  radius_derivs eval(double, int = 0) const override { return {distance_, {}}; }
  void reverse() override {}
  void transform(QELtransf const& transf) override;
  std::size_t size() const override { return sizeof(*this); }

 private:
  void save_data() const override;
  bool same_law(var_radius const& other, double tol) const override;

  double distance_;
};

// The half axes of an ellipse and the angle, in radians, that turns the end of its major one away from a reference
// face. At 0 that end lies along the face and points away from the edge.
class var_rad_rot_ellipse final : public var_radius {
 public:
  enum quantity { major_axis, minor_axis, turn, quantities };

  var_rad_rot_ellipse(double major_start, double major_end, double minor_start, double minor_end, double angle_start,
                      double angle_end, bool left_is_reference);

  bool left_is_reference() const { return left_is_reference_; }
  radius_derivs eval_axis(double v, quantity which) const;

  var_radius_type type() const override { return VAR_RAD_ELLIPTICAL; }
  std::unique_ptr<var_radius> copy() const override { return std::make_unique<var_rad_rot_ellipse>(*this); }
  bool has_radius_function() const override { return false; }
  radius_derivs eval(double v, int = 0) const override { return eval_axis(v, major_axis); }
  void reverse() override;
  void exchange_sides() override { left_is_reference_ = !left_is_reference_; }
  halves split(double v) const override;
  void transform(QELtransf const& transf) override;
  std::size_t size() const override { return sizeof(*this); }

 private:
  void save_data() const override;
  bool same_law(var_radius const& other, double tol) const override;

  double ends_[quantities][2];
  bool left_is_reference_;
};

}  // namespace qel
