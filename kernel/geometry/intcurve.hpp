// A curve given by a shared definition: a B-spline, or a procedural curve.
//
// Copies share the definition; one that changes it takes its own first. Negation only sets a flag: the definition, its
// B-spline and its parameter curves stay unreversed, so that the curve's t is their -t.
#pragma once

#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/int_cur.hpp"
#include "kernel/geometry/kinds.hpp"

namespace qel {

class curve_interp;

class intcurve final : public curve_kind<intcurve_type> {
 public:
  intcurve() = default;
  // A new definition or a shared one: `intcurve(new par_int_cur(...))`.
  explicit intcurve(use_handle<int_cur> definition, bool reversed = false);
  // With a positive fit tolerance the B-spline is a guide: to the intersection of two surfaces, or else to the image of
  // a parameter curve on one. Otherwise it is the curve itself.
  explicit intcurve(bs3_curve_ptr shape, double fitol = 0.0, opt_ref<surface const> first = NULL_REF,
                    opt_ref<surface const> second = NULL_REF, bs2_curve_ptr first_pcur = nullptr,
                    bs2_curve_ptr second_pcur = nullptr, QELinterval const& safe_range = QELinterval());
  // The curve that a fit comes to. It is run here.
  explicit intcurve(curve_interp& interp, opt_ref<QELbox const> region = NULL_REF);

  intcurve operator-() const;
  bool reversed() const { return reversed_; }
  int_cur const& get_int_cur() const;  // Raises if undefined.
  int_cur& own_int_cur();              // No longer shared.
  // The definition if it is of this class, else null.
  template <class Kind>
  Kind const* definition_as() const {
    return dynamic_cast<Kind const*>(definition_.get());
  }

  // These belong to the definition. `force` fits a parameter curve on an analytic surface too.
  bs3_curve_def const* cur() const { return definition_ ? &definition_->approximation() : nullptr; }
  double fitol() const { return get_int_cur().fitol(); }
  surface const* surf1() const { return definition_ ? definition_->surf(0) : nullptr; }
  surface const* surf2() const { return definition_ ? definition_->surf(1) : nullptr; }
  bs2_curve_def const* pcur1(bool force = false) const { return definition_ ? definition_->pcur(0, force) : nullptr; }
  bs2_curve_def const* pcur2(bool force = false) const { return definition_ ? definition_->pcur(1, force) : nullptr; }
  // A new B-spline over param_range(), in this curve's own direction.
  bs3_curve_ptr oriented_cur() const;
  // Moves no more than the approximation.
  QELbox turned_bound(QELinterval const& range, QELtransf const& transf) const;

  QELinterval safe_range() const;
  // Maps param_range() linearly onto the new range.
  void reparam(double start, double end);
  // Does nothing unless the ends meet.
  void set_periodic();

  std::string type_name() const override;
  bool undefined() const override { return !definition_; }
  std::size_t size() const override;
  std::unique_ptr<curve> make_copy() const override;
  std::unique_ptr<curve> deep_copy() const override;
  intcurve& operator*=(QELtransf const& transf) override;
  QELposition evaluate(double t, std::span<QELvector> derivatives, int side = 0) const override;
  std::vector<double> discontinuities(int order) const override;
  double foot_param(QELposition const& point, opt_ref<double const> guess = NULL_REF) const override;
  double param(QELposition const& point, opt_ref<double const> guess = NULL_REF) const override;
  QELinterval natural_range() const override;
  closed_forms natural_form() const override { return definition_ ? definition_->form() : OPEN; }
  using curve::bound;
  QELbox bound(QELinterval const& range) const override;
  bool has_pcur(int index) const override;
  std::unique_ptr<pcurve> pcur(int index, bool force = false) const override;
  void debug(char const* leader, FILE* file) const override;
  static intcurve restore_data();

 private:
  void reverse_shape() override { reversed_ = !reversed_; }
  bool same_shape(curve const& other) const override;
  void save_data() const override;
  double sense() const { return reversed_ ? -1.0 : 1.0; }

  use_handle<int_cur> definition_;
  bool reversed_ = false;
};

// The definition of a curve if it is an intcurve of this class, else null.
template <class Kind>
Kind const* int_cur_of(curve const& c) {
  return CUR_is_intcurve(c) ? as<intcurve>(c).definition_as<Kind>() : nullptr;
}

}  // namespace qel
