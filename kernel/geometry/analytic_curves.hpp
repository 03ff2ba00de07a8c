// Lines, ellipses and single points. Their data may be rewritten in place: nothing is cached from it.
#pragma once

#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/kinds.hpp"

namespace qel {

// root_point + t * param_scale * direction
class straight final : public curve_kind<straight_type> {
 public:
  QELposition root_point;
  QELunit_vector direction;
  double param_scale = 1.0;

  straight() = default;
  // The direction is normalised.
  straight(QELposition const& root, QELvector const& along, double scale = 1.0);

  straight operator-() const;

  std::string type_name() const override { return "straight"; }
  bool undefined() const override { return direction.len_sq() == 0.0; }
  std::size_t size() const override { return sizeof(*this); }
  std::unique_ptr<curve> make_copy() const override;
  straight& operator*=(QELtransf const& transf) override;
  QELposition evaluate(double t, std::span<QELvector> derivatives, int side = 0) const override;
  double length(double from, double to) const override { return (to - from) * param_scale; }
  double foot_param(QELposition const& point, opt_ref<double const> guess = NULL_REF) const override;
  QELinterval natural_range() const override { return QELinterval(interval_infinite); }
  using curve::bound;
  using curve::param_range;
  QELinterval param_range(QELbox const& box) const override;
  QELbox bound(QELinterval const& range) const override;
  void debug(char const* leader, FILE* file) const override;
  static straight restore_data();

 private:
  void reverse_shape() override { direction = -direction; }
  bool same_shape(curve const& other) const override;
  void save_data() const override;
};

// centre + major_axis cos a + radius_ratio (normal x major_axis) sin a, where a = t - param_off runs from -pi to pi.
// A circle's ratio is exactly 1.0. The ratio may be above 1.
class ellipse final : public curve_kind<ellipse_type> {
 public:
  QELposition centre;
  QELunit_vector normal;
  QELvector major_axis;
  double radius_ratio = 1.0;
  double param_off = 0.0;

  ellipse() = default;
  // The normal is normalised, the major axis turned to be square to it, and a ratio within QELresnor of 1 made 1.
  ellipse(QELposition const& middle, QELvector const& axis, QELvector const& major, double ratio = 1.0,
          double offset = 0.0);

  ellipse operator-() const;
  bool circular() const { return radius_ratio == 1.0; }
  double major_axis_length() const { return major_axis.len(); }
  QELvector minor_axis() const { return radius_ratio * cross(normal, major_axis); }

  std::string type_name() const override { return "ellipse"; }
  bool undefined() const override { return normal.len_sq() == 0.0; }
  std::size_t size() const override { return sizeof(*this); }
  std::unique_ptr<curve> make_copy() const override;
  ellipse& operator*=(QELtransf const& transf) override;
  QELposition evaluate(double t, std::span<QELvector> derivatives, int side = 0) const override;
  double length(double from, double to) const override;
  double foot_param(QELposition const& point, opt_ref<double const> guess = NULL_REF) const override;
  QELinterval natural_range() const override;
  closed_forms natural_form() const override { return PERIODIC; }
  using curve::bound;
  QELbox bound(QELinterval const& range) const override;
  void debug(char const* leader, FILE* file) const override;
  void save_data() const override;
  static ellipse restore_data();

 private:
  void reverse_shape() override;
  bool same_shape(curve const& other) const override;
};

// One position, at every parameter. Its range is the single value 0.
class degenerate_curve final : public curve_kind<degenerate_curve_type> {
 public:
  QELposition root_point;

  explicit degenerate_curve(QELposition const& point) : root_point(point) {}

  std::string type_name() const override { return "degenerate_curve"; }
  bool undefined() const override { return false; }
  std::size_t size() const override { return sizeof(*this); }
  std::unique_ptr<curve> make_copy() const override;
  degenerate_curve& operator*=(QELtransf const& transf) override;
  QELposition evaluate(double t, std::span<QELvector> derivatives, int side = 0) const override;
  double foot_param(QELposition const&, opt_ref<double const> = NULL_REF) const override { return 0.0; }
  QELinterval natural_range() const override { return QELinterval(0.0); }
  using curve::bound;
  QELbox bound(QELinterval const&) const override { return QELbox(root_point); }
  void debug(char const* leader, FILE* file) const override;

 private:
  void reverse_shape() override {}
  bool same_shape(curve const& other) const override;
  void save_data() const override;
};

}  // namespace qel
