// Rational B-spline surfaces.
//
// Control point (i, j) is number i * count(v) + j: v runs fastest. Forms are flags, as for curves: a periodic direction
// wraps its parameter, and any other continues its end spans beyond its range. Evaluation and inversion allocate
// nothing. Functions that change, copy, save or print a surface accept null; those that read one raise on null.
#pragma once

#include <cstdio>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

class QELtransf;

enum spline_direction { spline_u = 0, spline_v = 1 };

// How many derivatives there are up to an order, listed as Su, Sv, Suu, Suv, Svv, Suuu, Suuv and so on.
constexpr int surface_derivative_count(int order) { return (order + 1) * (order + 2) / 2 - 1; }

class bs3_surf_def {
 public:
  // No weights make a polynomial surface. Knots as for bspline; CLOSURE_UNSET finds a form from the edges.
  bs3_surf_def(int u_degree, int v_degree, int u_count, int v_count, std::span<QELposition const> points,
               std::span<double const> weights, std::span<double const> u_knots, std::span<double const> v_knots,
               closed_forms u_form = CLOSURE_UNSET, closed_forms v_form = CLOSURE_UNSET);
  // From a spline in one direction whose rows are the (homogeneous) control points along the other. It is open.
  bs3_surf_def(spline_direction direction, bspline const& rows, int other_degree, std::vector<double> other_knots,
               bool rational);

  int degree(spline_direction d) const { return degree_[d]; }
  int count(spline_direction d) const { return static_cast<int>(knots_[d].size()) - degree_[d] - 1; }
  bool rational() const { return stride_ == 4; }
  std::vector<double> const& knots(spline_direction d) const { return knots_[d]; }
  std::vector<double> distinct_knots(spline_direction d) const;
  QELinterval range(spline_direction d) const { return QELinterval(knots_[d].front(), knots_[d].back()); }
  QELpar_box range() const { return QELpar_box(range(spline_u), range(spline_v)); }
  QELposition control_point(int i, int j) const;
  double weight(int i, int j) const { return rational() ? coordinates(i, j)[3] : 1.0; }
  void set_control_point(int i, int j, QELposition const& point);
  // The surface as a spline in one direction: the inverse of the second constructor.
  bspline along(spline_direction d) const;

  closed_forms form(spline_direction d) const { return form_[d]; }
  void set_form(spline_direction d, closed_forms form);
  bool closed(spline_direction d) const { return form_[d] != OPEN; }
  bool periodic(spline_direction d) const { return form_[d] == PERIODIC; }
  double period(spline_direction d) const { return periodic(d) ? knots_[d].back() - knots_[d].front() : 0.0; }
  // Whether the parameter is at an end of the range where the whole edge is one point.
  bool singular(spline_direction d, double param) const;
  // The inner knots at which the derivative of this order across them, and no lower one, really jumps.
  std::vector<double> discontinuities(spline_direction d, int order) const;

  // Fills surface_derivative_count(order) derivatives, for an order up to max_spline_derivative.
  QELposition evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side = 0, int v_side = 0) const;
  QELposition position(QELpar_pos const& uv) const { return evaluate(uv, 0, nullptr); }

  // The parameters of the nearest point within the range.
  QELpar_pos nearest_param(QELposition const& point) const;
  // The foot nearest to a guess. It stays within the range, but for a periodic direction or with `beyond_edges`.
  QELpar_pos nearest_param(QELposition const& point, QELpar_pos const& guess, bool beyond_edges = false) const;

  // Boxes of control points, refined for a surface of few spans.
  QELbox box() const;
  QELbox box(QELpar_box const& range) const;

  // The curve that runs in a direction, at a value of the other parameter.
  bs3_curve_def param_line(spline_direction running, double other) const;
  // The part over a range, which may cross a periodic seam and is otherwise cut to the surface's own.
  bs3_surf_def subset(QELpar_box const& range) const;
  bool same(bs3_surf_def const& other, double tol) const;

  void insert_knot(spline_direction d, double t, int multiplicity = 1);
  void reverse(spline_direction d);  // that parameter is negated
  void reparam(spline_direction d, double from, double to);
  void transform(QELtransf const& transf);
  // Puts a surface after this one in a direction, continuing its parameters. The edges are not compared.
  void append(spline_direction d, bs3_surf_def next);
  // Grows the open, regular edges towards the wanted range, keeping the parametrisation. Returns the range reached.
  QELpar_box extend(QELpar_box const& wanted);

  void save() const;
  static bs3_surf_def restore();

 private:
  double const* coordinates(int i, int j) const { return &coordinates_[(i * count(spline_v) + j) * stride_]; }
  void assign(spline_direction d, bspline const& rows);
  void make_rational();

  int degree_[2] = {0, 0};
  int stride_ = 3;
  closed_forms form_[2] = {OPEN, OPEN};
  std::vector<double> knots_[2];
  std::vector<double> coordinates_;
};

using bs3_surface_ptr = std::unique_ptr<bs3_surf_def>;

bs3_surface_ptr bs3_surface_from_ctrlpts(int u_degree, closed_forms u_form, int u_count, int v_degree,
                                         closed_forms v_form, int v_count, std::span<QELposition const> points,
                                         std::span<double const> weights, std::span<double const> u_knots,
                                         std::span<double const> v_knots);
// The C2 bicubic through a grid of points, v running fastest. The u-derivatives, if given, are those along the first
// edge and then those along the last, one for each v; the v-derivatives likewise.
bs3_surface_ptr bs3_surface_interp_knots(std::span<QELposition const> points, std::span<double const> u_params,
                                         std::span<double const> v_params,
                                         std::span<QELvector const> u_derivatives = {},
                                         std::span<QELvector const> v_derivatives = {});
// C(u) + L(v) - L(start), over [0, 1] in both directions.
bs3_surface_ptr bs3_surface_sum_curves(bs3_curve_def const* u_curve, bs3_curve_def const* v_curve);
// A bicubic within tol of a function, with its parametrisation and a bounded effort. The function gives the point and
// writes Su, Sv and Suv. The seeds become knots.
using bs3_surface_sampler = std::function<QELposition(QELpar_pos const&, QELvector& su, QELvector& sv, QELvector& suv)>;
bs3_surface_ptr bs3_surface_fit(bs3_surface_sampler const& sample, QELpar_box const& range, double tol,
                                std::span<double const> u_seeds = {}, std::span<double const> v_seeds = {},
                                double* achieved = nullptr);

bs3_surface_ptr bs3_surface_copy(bs3_surf_def const* surface);

double bs3_surface_knottol();
std::size_t bs3_surface_size(bs3_surf_def const* surface);  // in bytes, 0 for null

void bs3_surface_set_periodic_v(bs3_surf_def* surface);

void bs3_surface_save(bs3_surf_def const* surface);  // null is saved as such
bs3_surface_ptr bs3_surface_restore();

}  // namespace qel
