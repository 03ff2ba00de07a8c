// Rational B-spline curves in parameter space (bs2_curve_def) and in model space (bs3_curve_def).
//
// The form is a flag: setting it moves no point. A periodic curve wraps its parameter; in parameter space it also moves
// on by the gap between its ends for each turn, so that a line across one period of a surface stays continuous. Any
// other curve continues its end spans beyond its range. A side is -1 (below a knot), +1 (above) or 0 (either).
// Evaluation and inversion allocate nothing. bs2_curve.hpp and bs3_curve.hpp have the constructions.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "kernel/base/interval.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/splines/bspline.hpp"

namespace qel {

template <class Point, class Vector, int Dimension>
class bs_curve {
 public:
  using point_type = Point;
  using vector_type = Vector;
  static constexpr int dimension = Dimension;

  // No weights make a polynomial curve. Knots as for bspline; CLOSURE_UNSET finds the form from the ends.
  bs_curve(int degree, std::span<Point const> points, std::span<double const> weights, std::span<double const> knots,
           closed_forms form = OPEN);
  // A row is a point, or the point times its weight followed by the weight.
  explicit bs_curve(bspline spline, closed_forms form = OPEN);

  bspline const& spline() const { return spline_; }
  int degree() const { return spline_.degree(); }
  int count() const { return spline_.count(); }
  bool rational() const { return spline_.width() > Dimension; }
  std::vector<double> const& knots() const { return spline_.knots(); }
  QELinterval range() const { return QELinterval(spline_.start(), spline_.end()); }
  Point control_point(int i) const;
  double weight(int i) const { return rational() ? spline_.row(i)[Dimension] : 1.0; }
  std::vector<Point> control_points() const;
  std::vector<double> weights() const;  // empty unless rational
  void set_control_point(int i, Point const& point);

  closed_forms form() const { return form_; }
  void set_form(closed_forms form) { form_ = form == CLOSURE_UNSET ? form_of_ends() : form; }
  closed_forms form_of_ends() const;
  bool closed() const { return form_ != OPEN; }
  bool periodic() const { return form_ == PERIODIC; }
  double period() const { return periodic() ? spline_.end() - spline_.start() : 0.0; }

  // Fills as many derivatives as the span holds, up to max_spline_derivative.
  Point evaluate(double t, std::span<Vector> derivatives, int side = 0) const;
  Point position(double t) const { return evaluate(t, {}); }
  Vector derivative(double t, int side = 0) const;

  // The parameter of the nearest point within the range.
  double nearest_param(Point const& point) const;
  // The foot nearest to a guess. It stays within the range, unless the curve is periodic or `beyond_ends` is set.
  double nearest_param(Point const& point, double guess, bool beyond_ends = false) const;
  double length(double from, double to) const;

  // The inner knots at which the derivative of this order, and no lower one, really jumps.
  std::vector<double> discontinuities(int order) const;

  void insert_knot(double t, int multiplicity = 1) { spline_.insert_knot(t, multiplicity); }
  void elevate_degree(int degree) { spline_.elevate_degree(degree); }
  void remove_knots(double tol) { spline_.remove_knots(tol); }
  void make_rational();
  void reverse() { spline_.reverse(); }  // t becomes -t
  void reparam(double from, double to) { spline_.reparam(from, to); }
  void translate(Vector const& offset);
  // Grows an open curve towards the wanted range, keeping its parametrisation, and returns the range reached.
  QELinterval extend(QELinterval const& wanted);
  // Puts a curve after this one, whose parameters it continues. The ends are not compared.
  void append(bs_curve next);

  // The stretch over a range, which may cross the seam of a periodic curve and is otherwise cut to the curve's own.
  bs_curve subset(QELinterval const& range) const;
  bool same(bs_curve const& other, double tol) const;

  void save() const;
  static bs_curve restore();

 private:
  bspline spline_;
  closed_forms form_ = OPEN;
};

extern template class bs_curve<QELpar_pos, QELpar_vec, 2>;
extern template class bs_curve<QELposition, QELvector, 3>;

// Classes rather than aliases, so that headers can declare them ahead.
class bs2_curve_def : public bs_curve<QELpar_pos, QELpar_vec, 2> {
 public:
  using bs_curve::bs_curve;
  bs2_curve_def(bs_curve curve) : bs_curve(std::move(curve)) {}
};

class bs3_curve_def : public bs_curve<QELposition, QELvector, 3> {
 public:
  using bs_curve::bs_curve;
  bs3_curve_def(bs_curve curve) : bs_curve(std::move(curve)) {}
};

using bs2_curve_ptr = std::unique_ptr<bs2_curve_def>;
using bs3_curve_ptr = std::unique_ptr<bs3_curve_def>;

}  // namespace qel
