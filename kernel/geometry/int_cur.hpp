// The definition of an intcurve: the base of B-spline curves and of all procedural ones.
//
// A procedural curve is exact. Its B-spline, which has the same parametrisation, serves for first guesses, boxes and
// drawing, and is made when first needed. So are its parameter curves on the one or two surfaces it lies on.
//
// A new kind supplies copy, type_name, size, evaluate_exact and save_data, sets its range, and registers a restorer.
// If it has data of its own it also overrides transform and same.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/geometry/evaluation_memory.hpp"
#include "kernel/geometry/subtype_object.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

class int_cur : public subtype_object {
 public:
  static constexpr int side_count = 2;  // Its surfaces are numbered 0 and 1.

  virtual use_handle<int_cur> copy() const = 0;

  QELinterval const& range() const { return range_; }
  closed_forms form() const { return form_; }
  double period() const { return form_ == PERIODIC ? range_.length() : 0.0; }
  void set_form(closed_forms form);
  // The range without the ends that are too near a tangency of the defining surfaces to relax onto.
  virtual QELinterval safe_range() const { return range_; }

  // As curve::evaluate. Wraps a periodic parameter, and finds by differences what evaluate_exact does not give.
  QELposition evaluate(double t, std::span<QELvector> derivatives, int side = 0) const;
  virtual std::vector<double> discontinuities(int /*order*/) const { return {}; }
  // Holds the stretch, and is larger by no more than about the fit tolerance.
  virtual QELbox bound(QELinterval const& range) const;

  bs3_curve_def const& approximation() const;
  // How far the approximation may be from the curve; 0 if it is the curve.
  double fitol() const { return fitol_; }
  void set_approximation(bs3_curve_ptr approximation, double fitol);  // Null drops it.

  surface const* surf(int side) const { return surfaces_[side].get(); }
  virtual bool has_pcur(int side) const;
  // The one held, or else one fitted now if the surface is parametric or `force` is set. Otherwise null.
  virtual bs2_curve_def const* pcur(int side, bool force = false) const;
  void set_surface(int side, opt_ref<surface const> on, bs2_curve_ptr pcur);

  // Overrides call this too: it moves the surfaces and the approximation.
  virtual void transform(QELtransf const& transf);
  // Maps the range linearly onto another and returns true, if the kind can do that itself.
  virtual bool reparam(QELinterval const& /*range*/) { return false; }
  // Grows an open curve towards a range that holds its own, keeping the parametrisation. It may fall short.
  virtual void extend(QELinterval const& /*wanted*/) {}
  // `other` is of the same class. By default the two are compared at sample parameters.
  virtual bool same(int_cur const& other) const;
  void debug(char const* leader, FILE* file) const override;

 protected:
  int_cur();
  int_cur(int_cur const& other);
  ~int_cur() override;

  // How many derivatives evaluate_exact can give: at least one.
  virtual int exact_order() const { return 2; }
  // Should also work some way beyond the range.
  virtual QELposition evaluate_exact(double t, std::span<QELvector> derivatives, int side) const = 0;

  // Drops what was fitted over the old range, but not parameter curves that were given.
  void set_range(QELinterval const& range, closed_forms form);
  // OPEN, CLOSED or PERIODIC, from the positions and derivatives at the two ends.
  closed_forms form_of_ends() const;
  // The linear change of parameter, for the range and for the B-splines held here.
  void reparam_common(QELinterval const& range);
  surface* writable_surf(int side) { return surfaces_[side].get(); }
  bs2_curve_def* given_pcur(int side) const { return pcurs_[side].get(); }
  bs3_curve_def* held_approximation() const { return approximation_.get(); }
  // For remembering what was evaluated. Copies share it, and whatever changes the curve renews it.
  definition_stamp const& stamp() const { return stamp_; }
  std::size_t common_size() const;
  // The range, form, surfaces and given parameter curves. The approximation is not saved.
  void save_common() const;
  void restore_common();

 private:
  definition_stamp stamp_;
  QELinterval range_;
  closed_forms form_ = OPEN;
  std::unique_ptr<surface> surfaces_[side_count];
  bs2_curve_ptr pcurs_[side_count];
  mutable bs2_curve_ptr fitted_pcurs_[side_count];
  mutable bs3_curve_ptr approximation_;
  mutable double fitol_;
};

// A B-spline that is itself the curve.
class exact_int_cur final : public int_cur {
 public:
  explicit exact_int_cur(bs3_curve_ptr shape, opt_ref<surface const> first = NULL_REF,
                         opt_ref<surface const> second = NULL_REF, bs2_curve_ptr first_pcur = nullptr,
                         bs2_curve_ptr second_pcur = nullptr);

  char const* type_name() const override { return "spline_curve"; }
  std::size_t size() const override { return sizeof(*this) + common_size(); }
  use_handle<int_cur> copy() const override;
  std::vector<double> discontinuities(int order) const override;
  bool reparam(QELinterval const& range) override;
  void extend(QELinterval const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 private:
  int exact_order() const override { return max_spline_derivative; }
  QELposition evaluate_exact(double t, std::span<QELvector> derivatives, int side) const override;
};

}  // namespace qel
