// Making and editing B-spline curves in model space.
//
// Functions that change, copy, save or print a curve accept null and do nothing; those that read one raise on null.
#pragma once

#include <cstdio>
#include <functional>
#include <span>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

class QELtransf;

// Takes points + degree + 1 knots or points + degree - 1. No weights make a polynomial curve.
bs3_curve_ptr bs3_curve_from_ctrlpts(int degree, bool closed, bool periodic, std::span<QELposition const> points,
                                     std::span<double const> weights, std::span<double const> knots);
bs3_curve_ptr bs3_curve_make_line(QELposition const& start, QELposition const& end, QELinterval const& range);
// Exactly centre + major cos t + minor sin t over the angles; the parameters agree at the knots only.
bs3_curve_ptr bs3_curve_make_arc(QELposition const& centre, QELvector const& major, QELvector const& minor,
                                 QELinterval const& angles);
// Over [0, 1], with its shoulder the fraction rho of the way from the chord's middle to the apex: 0.5 is a parabola.
bs3_curve_ptr bs3_curve_make_rho_conic(QELposition const& start, QELposition const& apex, QELposition const& end,
                                       double rho);
// A C2 cubic by chord length from 0, leaving and arriving along the directions; a zero one leaves that end free. It is
// closed if the last point is the first, and then smooth there if `periodic`. Null without two distinct points.
bs3_curve_ptr bs3_curve_interp(std::span<QELposition const> points, QELvector const& start_direction,
                               QELvector const& end_direction, bool periodic = false);
// A C2 cubic through the points at the parameters, with optional end derivatives. Null if that cannot be.
bs3_curve_ptr bs3_curve_interp_knots(std::span<QELposition const> points, std::span<double const> params,
                                     QELvector const* start_derivative = nullptr,
                                     QELvector const* end_derivative = nullptr);
bs3_curve_ptr bs3_curve_hermite_interp(std::span<QELposition const> points, std::span<QELvector const> derivatives,
                                       std::span<double const> params);
bs3_curve_ptr bs3_curve_hermite_interp(std::span<QELposition const> points, std::span<QELvector const> first,
                                       std::span<QELvector const> second, std::span<double const> params);
// A cubic within tol of a function, with its parametrisation and a bounded effort. The function gives the point and
// the derivative, from one side at the breaks. fit_bspline fits quintics, or several curves on one knot vector.
using bs3_curve_sampler = std::function<void(double t, int side, QELposition&, QELvector&)>;
bs3_curve_ptr bs3_curve_fit(bs3_curve_sampler const& sample, QELinterval const& range, double tol,
                            std::span<double const> breaks = {}, double* achieved = nullptr);
// Moved along a direction into the plane through a point. Null if the direction lies in the plane.
bs3_curve_ptr bs3_curve_project(bs3_curve_def const* curve, QELvector const& along, QELposition const& root,
                                QELvector const& normal);
// A planar curve, moved sideways in its plane as seen against the normal, with its parametrisation. Null if it would
// turn back on itself.
enum bs3_curve_side { bs3_curve_left = 0, bs3_curve_right = 1 };
bs3_curve_ptr bs3_curve_offset_by_dist(bs3_curve_def const* curve, double distance, bs3_curve_side side,
                                       QELvector const& normal);
// A fit tolerance that suits the size of a set of points. A positive request is returned as it is.
double bs3_curve_set_fitol(std::span<QELposition const> points, double requested = -1.0);

bs3_curve_ptr bs3_curve_copy(bs3_curve_def const* curve);
inline void bs3_curve_delete(bs3_curve_ptr& curve) { curve.reset(); }

double bs3_curve_knottol();
QELinterval bs3_curve_range(bs3_curve_def const* curve);
int bs3_curve_degree(bs3_curve_def const* curve);
int bs3_curve_nspans(bs3_curve_def const* curve);
std::vector<double> bs3_curve_unique_knots(bs3_curve_def const* curve, std::vector<int>* multiplicities = nullptr);
int bs3_curve_knot_mult(bs3_curve_def const* curve, double t, double tol);  // the degree at an end
std::vector<QELposition> bs3_curve_control_points(bs3_curve_def const* curve);
std::vector<double> bs3_curve_weights(bs3_curve_def const* curve);  // empty unless rational
std::size_t bs3_curve_size(bs3_curve_def const* curve);             // in bytes, 0 for null

QELposition bs3_curve_position(double t, bs3_curve_def const* curve);
void bs3_curve_eval(double t, bs3_curve_def const* curve, QELposition& position, QELvector* first = nullptr,
                    QELvector* second = nullptr);
// Returns the parameter of the foot: the nearest of all without a guess.
double bs3_curve_perp(QELposition const& point, bs3_curve_def const* curve, double const* guess = nullptr,
                      QELposition* foot = nullptr);
double bs3_curve_estimate_param(QELposition const& point, bs3_curve_def const* curve);
double bs3_curve_length(bs3_curve_def const* curve);
// Boxes of control points, refined for a curve of few spans.
QELbox bs3_curve_box(bs3_curve_def const* curve);
QELbox bs3_curve_box(bs3_curve_def const* curve, QELinterval const& range);

void bs3_curve_set_open(bs3_curve_def* curve);
void bs3_curve_set_closed(bs3_curve_def* curve);
void bs3_curve_set_periodic(bs3_curve_def* curve);
void bs3_curve_set_form(bs3_curve_def* curve);                // from its ends
closed_forms bs3_curve_determine_form(bs3_curve_def* curve);  // the same, and returns it
void bs3_curve_reparam(double start, double end, bs3_curve_def* curve);
void bs3_curve_reverse(bs3_curve_def* curve);  // t becomes -t
void bs3_curve_trans(bs3_curve_def* curve, QELtransf const& transf);
void bs3_curve_rem_extra_knots(bs3_curve_def* curve, double tol);
// Moves the nearest control points so that the curve passes through a point at t, along a direction unless it is zero.
void bs3_curve_modify(bs3_curve_def* curve, double t, QELposition const& point, QELvector const& direction);

bs3_curve_ptr bs3_curve_subset(bs3_curve_def const* curve, QELinterval const& range);
// Returns the stretch before t and leaves the rest. At the start the result is null; at the end the rest is.
bs3_curve_ptr bs3_curve_split(bs3_curve_ptr& curve, double t);
// The second after the first, continuing its parameters. Either may be null. The ends are not compared.
bs3_curve_ptr bs3_curve_join(bs3_curve_ptr first, bs3_curve_ptr second);
// Joins at whichever ends meet, keeping the direction and parameters of the first, and takes both over. If no ends
// meet, returns null and leaves both. A null first gives the second.
bs3_curve_ptr bs3_curve_connect(bs3_curve_ptr& first, bs3_curve_ptr& second);

void bs3_curve_save(bs3_curve_def const* curve);  // null is saved as such
bs3_curve_ptr bs3_curve_restore();
void bs3_curve_debug(bs3_curve_def const* curve, char const* leader, FILE* file);

}  // namespace qel
