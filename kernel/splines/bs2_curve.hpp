// Making and editing B-spline curves in parameter space. They also serve as radius functions, with the radius in u.
//
// Functions that change, copy, save or print a curve accept null and do nothing; those that read one raise on null.
#pragma once

#include <cstdio>
#include <functional>
#include <span>
#include <vector>

#include "kernel/splines/bs_curve.hpp"

namespace qel {

// Takes points + degree + 1 knots or points + degree - 1. No weights make a polynomial curve.
bs2_curve_ptr bs2_curve_from_ctrlpts(int degree, bool closed, bool periodic, std::span<QELpar_pos const> points,
                                     std::span<double const> weights, std::span<double const> knots);
// The parameter runs from 0 to the distance between the points, or to 1 if they coincide.
bs2_curve_ptr bs2_curve_make_line(QELpar_pos const& start, QELpar_pos const& end);
bs2_curve_ptr bs2_curve_make_line(QELpar_pos const& start, QELpar_pos const& end, QELinterval const& range);
// Over [0, 1], with its shoulder the fraction rho of the way from the chord's middle to the apex.
bs2_curve_ptr bs2_curve_make_rho_conic(QELpar_pos const& start, QELpar_pos const& apex, QELpar_pos const& end,
                                       double rho);
// A cubic by chord length from 0. The end vectors are its derivatives; a zero one leaves that end free.
bs2_curve_ptr bs2_curve_interp(std::span<QELpar_pos const> points, QELpar_vec const& start, QELpar_vec const& end);
// A C2 cubic through the points at the parameters, with these end derivatives.
bs2_curve_ptr bs2_curve_interp_knots(std::span<QELpar_pos const> points, std::span<double const> params,
                                     QELpar_vec const& start, QELpar_vec const& end);
bs2_curve_ptr bs2_curve_hermite_interp(std::span<QELpar_pos const> points, std::span<QELpar_vec const> derivatives,
                                       std::span<double const> params);

bs2_curve_ptr bs2_curve_copy(bs2_curve_def const* curve);
inline void bs2_curve_delete(bs2_curve_ptr& curve) { curve.reset(); }

double bs2_curve_knottol();
QELinterval bs2_curve_range(bs2_curve_def const* curve);
std::vector<double> bs2_curve_knots(bs2_curve_def const* curve);  // with repeats, degree + 1 at each end
std::vector<QELpar_pos> bs2_curve_control_points(bs2_curve_def const* curve);
std::vector<double> bs2_curve_weights(bs2_curve_def const* curve);  // empty unless rational
std::size_t bs2_curve_size(bs2_curve_def const* curve);             // in bytes, 0 for null

QELpar_pos bs2_curve_position(double t, bs2_curve_def const* curve);
QELpar_vec bs2_curve_deriv(double t, bs2_curve_def const* curve);
void bs2_curve_eval(double t, bs2_curve_def const* curve, QELpar_pos& position, QELpar_vec* first = nullptr,
                    QELpar_vec* second = nullptr);
// Holds the curve, and is no more than about tol too large; with no tolerance, the box of the control points.
QELpar_box bs2_curve_box(bs2_curve_def const* curve, double tol = 0.0);
bool bs2_curve_constant_u(bs2_curve_def const* curve, double& u);
bool bs2_curve_constant_v(bs2_curve_def const* curve, double& v);
bool bs2_curve_same(bs2_curve_def const* a, bs2_curve_def const* b, double tol = 0.0);
bool bs2_radius_is_zero(bs2_curve_def const* radius, double tol);

void bs2_curve_set_open(bs2_curve_def* curve);
void bs2_curve_set_closed(bs2_curve_def* curve);
void bs2_curve_set_periodic(bs2_curve_def* curve);
void bs2_curve_set_ctrlpts(bs2_curve_def* curve, std::span<QELpar_pos const> points, std::span<double const> weights);
void bs2_curve_reparam(double start, double end, bs2_curve_def* curve);
void bs2_curve_reverse(bs2_curve_def* curve);  // t becomes -t
// Gives both one degree and one knot vector, over the range of the second.
void bs2_curve_compat(bs2_curve_def* a, bs2_curve_def* b);

bs2_curve_ptr bs2_curve_subset(bs2_curve_def const* curve, QELinterval const& range);
// Returns the stretch before t and leaves the rest. At the start the result is null; at the end the rest is.
bs2_curve_ptr bs2_curve_split(bs2_curve_ptr& curve, double t);
// The second after the first, continuing its parameters. Either may be null. The ends are not compared.
bs2_curve_ptr bs2_curve_join(bs2_curve_ptr first, bs2_curve_ptr second);
// Joins radius functions, taking both over, if the radii meet. Otherwise returns null and leaves both.
bs2_curve_ptr bs2_curve_connect(bs2_curve_ptr& first, bs2_curve_ptr& second);

void bs2_curve_save(bs2_curve_def const* curve);  // null is saved as such
bs2_curve_ptr bs2_curve_restore();
void bs2_curve_debug(bs2_curve_def const* curve, char const* leader, FILE* file);

}  // namespace qel
