// Following a curve over a surface. Private to this module.
#pragma once

#include <functional>
#include <span>

#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

// Evaluates as curve::evaluate does.
using curve_sampler = std::function<QELposition(double t, std::span<QELvector> derivatives, int side)>;

template <class Curve>
curve_sampler sampler_of(Curve const& shape) {
  return
      [&shape](double t, std::span<QELvector> derivatives, int side) { return shape.evaluate(t, derivatives, side); };
}

// No guess needs a finer fit. This is not QELresabs, as fits outlast the operations that change that for a while.
inline constexpr double finest_guess = 1e-6;

// A fit tolerance that suits the size of a stretch.
double fit_tolerance(curve_sampler const& sample, QELinterval const& range);
// As construct_bs2_curve. The result is open.
bs2_curve_ptr fit_feet(curve_sampler const& sample, QELinterval const& range, std::span<double const> breaks,
                       surface const& on, double tol, opt_ref<QELpar_pos const> start_guess = NULL_REF);

// The foot of a point that is at t on a curve, found from the curve's feet if those are known.
inline surface_foot foot_along(surface const& on, bs2_curve_def const* feet, double t, QELposition const& point,
                               bool curvatures) {
  foot_request const request{.beyond_edges = true, .curvatures = curvatures};
  return feet ? on.find_foot(point, feet->position(t), request) : on.find_foot(point, NULL_REF, request);
}

// The velocity of the foot of a moving point. The foot must have its curvatures.
inline QELvector foot_velocity(surface_foot const& foot, QELposition const& point, QELvector const& velocity) {
  return foot.curvatures.foot_velocity(velocity, dot(point - foot.point, foot.normal));
}

// The parameters at which a parameter curve crosses the lines along which its surface is not smooth, up to an order. If
// it only is near the feet of a curve, these put the crossings right.
using foot_sampler = std::function<QELpar_pos(double t)>;
std::vector<double> joints_crossed(bs2_curve_def const& path, surface const& on, int order,
                                   foot_sampler const& exact = {});

// Extends a surface to carry a parameter curve beyond the range `own`, and returns the range that it does carry.
QELinterval extend_surface_under(surface& on, bs2_curve_def const& path, QELinterval const& own);

// Extends a curve of which the stretch `own` is used, and returns how much of the wanted range can now be used. That is
// no more than a period.
QELinterval extend_stretch(curve& shape, QELinterval const& own, QELinterval const& wanted);
// The form of a stretch: that of the curve if it is all of it.
closed_forms form_of_stretch(curve const& shape, QELinterval const& range);

// How a surface's normal behaves along a line or an ellipse on it. Nothing is set for any other curve.
struct normal_pattern {
  normal_pattern(curve const& along, surface const& support, bs2_curve_def const* feet);

  bool constant = false;
  bool in_plane = false;  // Of the ellipse.
  bool turning = false;   // With the radius of the circle, at a fixed angle to its axis.
  double t = 0.0;         // A parameter, and the normal there.
  QELunit_vector normal;
};

}  // namespace qel
