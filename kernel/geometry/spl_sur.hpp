// The definition of a spline: the base of B-spline surfaces and of all procedural ones. Its normal is Su x Sv.
//
// A procedural surface is exact. Its B-spline, which has the same parametrisation, serves for first guesses, boxes and
// drawing, and is made when first needed.
//
// A new kind supplies copy, type_name, size, evaluate_exact and save_data, sets its ranges, and registers a restorer.
// If it has data of its own it also overrides transform.
#pragma once

#include <memory>
#include <vector>

#include "kernel/geometry/subtype_object.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

class bs3_surf_def;

class spl_sur : public subtype_object {
 public:
  virtual use_handle<spl_sur> copy() const = 0;

  QELpar_box const& range() const { return range_; }
  QELinterval const& range(int direction) const { return range_.range(direction); }
  QELinterval const& u_range() const { return range_.u_range(); }
  QELinterval const& v_range() const { return range_.v_range(); }
  closed_forms form(int direction) const { return form_[direction]; }
  double period(int direction) const { return form_[direction] == PERIODIC ? range(direction).length() : 0.0; }
  // An approximation that does not cover the new range is dropped.
  void set_range(int direction, QELinterval const& range);
  void set_u_range(QELinterval const& range) { set_range(u_direction, range); }
  void set_v_range(QELinterval const& range) { set_range(v_direction, range); }
  void set_form(int direction, closed_forms form);
  // Whether the line on which this parameter has this value is a single point. By default it is sampled.
  virtual bool singular(int direction, double value) const;
  bool singular_u(double u) const { return singular(u_direction, u); }
  bool singular_v(double v) const { return singular(v_direction, v); }

  // As surface::evaluate. Wraps periodic parameters, and finds by differences what evaluate_exact does not give.
  QELposition evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side = 0, int v_side = 0) const;
  virtual std::vector<double> discontinuities(int /*direction*/, int /*order*/) const { return {}; }

  // The parameters of the foot of a perpendicular, kept within `bounds`, which are infinite in a periodic direction
  // and when the caller wants the continuation. By default, Newton's method from the guess.
  virtual QELpar_pos relax_to_foot(QELposition const& point, QELpar_pos const& guess, QELpar_box const& bounds) const;
  // A first guess within a finite part of the range. By default, from the approximation.
  virtual QELpar_pos estimate_param(QELposition const& point, QELpar_box const& within) const;
  // A vector along the normal, for places where the derivatives hardly tell it. By default null.
  virtual QELvector known_normal(QELpar_pos const& /*uv*/) const { return {}; }
  // Holds the patch. By default, from the approximation.
  virtual QELbox bound(QELpar_box const& range) const;
  // The whole line. By default a par_int_cur on `owner`, a spline of this definition.
  virtual std::unique_ptr<curve> param_line(surface const& owner, int running_direction, double other_value) const;

  bs3_surf_def const& approximation() const;
  bool sur_present() const { return approximation_ != nullptr; }
  void set_sur(std::unique_ptr<bs3_surf_def> approximation);  // Null drops it.
  // How far the approximation may be from the surface; 0 if it is the surface.
  double fitol() const { return fitol_; }
  void set_fitol(double fitol) { fitol_ = fitol; }

  // Overrides call this too: it moves the approximation. Only points are moved: in a reflection the spline turns its
  // own flag.
  virtual void transform(QELtransf const& transf);
  // Grows the open sides towards a box that holds the range, keeping the parametrisation. It may fall short.
  virtual void extend(QELpar_box const& /*wanted*/) {}
  // `other` is of the same class. By default the two are compared at sample parameters over their common range.
  virtual bool same(spl_sur const& other, double tol) const;
  void debug(char const* leader, FILE* file) const override;

 protected:
  spl_sur();
  spl_sur(spl_sur const& other);
  ~spl_sur() override;

  // The highest order that evaluate_exact can give: at least one.
  virtual int exact_order() const { return 2; }
  // Should also work some way beyond the range.
  virtual QELposition evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                                     int v_side) const = 0;
  // A B-spline over the range and the tolerance it keeps. By default a bicubic fit.
  virtual std::unique_ptr<bs3_surf_def> make_approximation(double& achieved) const;
  // One that need only be good enough for boxes. By default the approximation.
  virtual bs3_surf_def const& rough_approximation(double& achieved) const;

  bs3_surf_def* held_approximation() const { return approximation_.get(); }
  std::size_t common_size() const;
  // The ranges and forms. The approximation is not saved.
  void save_common() const;
  void restore_common();

 private:
  QELpar_box range_;
  closed_forms form_[2] = {OPEN, OPEN};
  mutable std::unique_ptr<bs3_surf_def> approximation_;
  mutable double fitol_;
};

// A B-spline that is itself the surface.
class exact_spl_sur final : public spl_sur {
 public:
  explicit exact_spl_sur(std::unique_ptr<bs3_surf_def> shape);

  char const* type_name() const override { return "spline_surface"; }
  std::size_t size() const override { return sizeof(*this) + common_size(); }
  use_handle<spl_sur> copy() const override;
  bool singular(int direction, double value) const override;
  std::vector<double> discontinuities(int direction, int order) const override;
  std::unique_ptr<curve> param_line(surface const& owner, int running_direction, double other_value) const override;
  void extend(QELpar_box const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 private:
  int exact_order() const override { return max_surface_order; }
  QELposition evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                             int v_side) const override;
};

}  // namespace qel
