// Exact curves that are defined by other curves: images, projections, offsets and chains.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "kernel/geometry/intcurve.hpp"

namespace qel {

// The image of a parameter curve on a surface of any kind, with its parametrisation.
class par_int_cur : public int_cur {
 public:
  // The surface becomes the curve's first, or else its second.
  par_int_cur(surface const& on, bs2_curve_ptr path, bool as_first = true);
  // The same with a B-spline approximation, which may be null.
  par_int_cur(bs3_curve_ptr approximation, double fitol, surface const& on, bs2_curve_ptr path, bool as_first = true);

  surface const& defining_surface() const { return *surf(defining_side_); }

  char const* type_name() const override { return "parameter_curve"; }
  std::size_t size() const override { return sizeof(*this) + common_size(); }
  use_handle<int_cur> copy() const override;
  std::vector<double> discontinuities(int order) const override;
  bool reparam(QELinterval const& range) override;
  void extend(QELinterval const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 protected:
  par_int_cur() = default;
  void restore_data();
  QELposition evaluate_exact(double t, std::span<QELvector> derivatives, int side) const override;

 private:
  int defining_side_ = 0;
};

// The base of curves that follow another one parameter for parameter.
class derived_int_cur : public int_cur {
 public:
  curve const& progenitor() const { return *progenitor_; }

  std::size_t size() const override { return sizeof(*this) + common_size() + progenitor_->size(); }
  std::vector<double> discontinuities(int order) const override;
  void transform(QELtransf const& transf) override;
  void extend(QELinterval const& wanted) override;

 protected:
  derived_int_cur() = default;
  derived_int_cur(curve const& progenitor, QELinterval const& range);
  derived_int_cur(derived_int_cur const& other);

  void save_derived() const;
  void restore_derived();

 private:
  std::unique_ptr<curve> progenitor_;
};

// The feet of the perpendiculars from a curve to a surface.
class proj_int_cur final : public derived_int_cur {
 public:
  // The target becomes the first surface. The guess is for the foot at the start of the range.
  proj_int_cur(curve const& projected, QELinterval const& range, surface const& target,
               opt_ref<QELpar_pos const> start_guess = NULL_REF);
  // With an approximation and a parameter curve on the target, either of which may be null.
  proj_int_cur(curve const& projected, QELinterval const& range, bs3_curve_ptr approximation, double fitol,
               surface const& target, bs2_curve_ptr target_pcur, bool as_first);

  // Records another surface that the curve lies on.
  void set_other_surface(surface const& other, bs2_curve_ptr pcur);

  char const* type_name() const override { return "projected_curve"; }
  use_handle<int_cur> copy() const override;
  void extend(QELinterval const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 private:
  proj_int_cur() = default;
  int exact_order() const override { return 1; }
  QELposition evaluate_exact(double t, std::span<QELvector> derivatives, int side) const override;

  int target_side_ = 0;
};

// A curve on a surface, moved along the surface's normal.
class normal_offset_int_cur final : public derived_int_cur {
 public:
  normal_offset_int_cur(curve const& on_surface, QELinterval const& range, surface const& support, double distance);

  char const* type_name() const override { return "curve_offset_on_surface"; }
  use_handle<int_cur> copy() const override;
  void transform(QELtransf const& transf) override;
  void extend(QELinterval const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 private:
  normal_offset_int_cur() = default;
  int exact_order() const override { return 1; }
  QELposition evaluate_exact(double t, std::span<QELvector> derivatives, int side) const override;

  std::shared_ptr<surface const> support_;
  std::shared_ptr<bs2_curve_def const> feet_;  // On a spline only.
  double distance_ = 0.0;
};

// A plane curve moved along tangent x normal: outwards, if it runs anticlockwise about the normal.
class planar_offset_int_cur final : public derived_int_cur {
 public:
  planar_offset_int_cur(curve const& planar, QELinterval const& range, QELunit_vector const& normal, double distance);

  char const* type_name() const override { return "offset_curve"; }
  use_handle<int_cur> copy() const override;
  void transform(QELtransf const& transf) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 private:
  planar_offset_int_cur() = default;
  QELposition evaluate_exact(double t, std::span<QELvector> derivatives, int side) const override;

  QELunit_vector normal_;
  double distance_ = 0.0;
};

// Stretches of curves end to end, each under a linear change of parameter.
class composite_int_cur final : public int_cur {
 public:
  struct piece {
    std::shared_ptr<curve const> shape;
    QELinterval own_range;  // On the shape.
    QELinterval range;      // On the composite; each starts where the one before ends.
  };

  explicit composite_int_cur(std::vector<piece> pieces);

  std::vector<piece> const& pieces() const { return pieces_; }

  char const* type_name() const override { return "composite_curve"; }
  std::size_t size() const override;
  use_handle<int_cur> copy() const override;
  std::vector<double> discontinuities(int order) const override;
  void transform(QELtransf const& transf) override;
  bool reparam(QELinterval const& range) override;
  void extend(QELinterval const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 private:
  int exact_order() const override { return max_curve_order; }
  QELposition evaluate_exact(double t, std::span<QELvector> derivatives, int side) const override;

  std::vector<piece> pieces_;
};

// One curve along stretches that follow one another in their own directions. It starts with the first one's parameters
// and keeps its speed across each joint; it is periodic if the chain closes smoothly. Null if there is a gap.
std::unique_ptr<curve> sg_composite_curve(std::span<curve const* const> curves, std::span<QELinterval const> ranges);

// As planar_offset_int_cur, but a line for a line and a circle for a circle. Null if the circle vanishes.
std::unique_ptr<curve> sg_offset_planar_curve(curve const& planar, QELinterval const& range, double distance,
                                              QELunit_vector const& normal);

// As normal_offset_int_cur over the curve's range, but a line or an ellipse where it is one. Null if it is a point.
std::unique_ptr<curve> make_offset_curve(surface const& support, curve const& on_surface, double distance);

}  // namespace qel
