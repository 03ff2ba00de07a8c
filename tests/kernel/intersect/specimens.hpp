// Curves and surfaces of every kind, a few units across, and ways to place them.
#pragma once

#include <cmath>
#include <functional>
#include <memory>
#include <random>
#include <vector>

#include "kernel/base/maths.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {

namespace specimens {

using surface_ptr = std::shared_ptr<surface const>;
using curve_ptr = std::shared_ptr<curve const>;

inline constexpr QELposition origin{0, 0, 0};
inline constexpr QELvector x_axis{1, 0, 0};
inline constexpr QELvector y_axis{0, 1, 0};
inline constexpr QELvector z_axis{0, 0, 1};

inline surface_ptr flat(QELposition const& root, QELvector const& normal) {
  return std::make_shared<plane>(root, normal);
}
// The radius is measured at the centre, and the angle is the half angle at which the cone widens
// along its axis. A radius of 1 at z = 1 with a quarter of pi puts the apex at z = 0. The
// direction of the major axis is whatever any_perpendicular returns, so with a ratio other than 1
// a test cannot choose which way the oval is turned.
inline surface_ptr funnel(QELposition const& centre, QELvector const& axis, double radius, double angle,
                          double ratio = 1.0) {
  return std::make_shared<cone>(centre, axis, radius * any_perpendicular(axis), ratio, std::sin(angle),
                                std::cos(angle));
}
inline surface_ptr tube(QELposition const& centre, QELvector const& axis, double radius) {
  return funnel(centre, axis, radius, 0.0);
}
inline surface_ptr ball(QELposition const& centre, double radius) { return std::make_shared<sphere>(centre, radius); }
// Nothing demands that major exceed minor: tests pass a minor radius larger than the major one for
// a torus that meets itself on its axis, and a negative major radius for the spindle.
inline surface_ptr ring(QELposition const& centre, QELvector const& axis, double major, double minor) {
  return std::make_shared<torus>(centre, axis, major, minor);
}

// A B-spline through the graph of a function over the square from -3 to 3. It is exact for a cubic.
inline surface_ptr graph(std::function<double(double, double)> const& height) {
  std::vector<double> const params{-3, -2, -1, 0, 1, 2, 3};
  std::vector<QELposition> points;
  for (double x : params) {
    // The y index runs fastest, so the point for x = -2, y = 0 is number 7 * 1 + 3 = 10 of 49.
    // Exchanging the loops would transpose every graph that is not symmetric.
    for (double y : params) points.emplace_back(x, y, height(x, y));
  }
  return std::make_shared<spline>(bs3_surface_interp_knots(points, params, params));
}
inline surface_ptr hills() {
  return graph([](double x, double y) { return 0.6 * std::sin(1.1 * x) * std::cos(0.9 * y); });
}

inline curve_ptr line(QELposition const& root, QELvector const& direction) {
  return std::make_shared<straight>(root, direction);
}
inline curve_ptr oval(QELposition const& centre, QELvector const& normal, QELvector const& major, double ratio = 1.0) {
  return std::make_shared<ellipse>(centre, normal, major, ratio);
}
inline curve_ptr wave(double twist) {
  std::vector<QELposition> points;
  // Nine points run from x = -3.2 to 3.2. With a twist of 0 the curve lies in the plane z = 0,
  // which the tests of coincidence and of rounds rely on.
  for (int i = -4; i <= 4; ++i) points.emplace_back(0.8 * i, std::sin(1.0 * i), twist * std::cos(0.7 * i));
  return std::make_shared<intcurve>(bs3_curve_interp(points, {}, {}));
}

// Random tests choose by index, so adding or moving an entry changes what each seed stands for.
// The swept wave must stay last, because the marcher's tests fetch it with back().
inline std::vector<surface_ptr> surface_kinds() {
  straight const sweep(origin, z_axis);
  return {flat(origin, z_axis),
          tube(origin, z_axis, 1.3),
          funnel(origin, z_axis, 1.5, 0.4),
          funnel(origin, z_axis, 2.0, 0.0, 0.6),
          funnel(origin, z_axis, 1.5, -0.3, 0.7),
          ball(origin, 2.0),
          ring(origin, z_axis, 2.0, 0.7),
          ring(origin, z_axis, 1.0, 1.6),
          hills(),
          std::make_shared<spline>(new sum_spl_sur(*wave(0.0), wave(0.0)->param_range(), sweep, {-3.0, 3.0}))};
}

// The straight line must stay first: the random curve meetings leave out tangency for the pair
// with both indexes 0.
inline std::vector<curve_ptr> curve_kinds() {
  return {line(origin, x_axis), oval(origin, z_axis, 2.0 * x_axis), oval(origin, z_axis, 2.5 * x_axis, 0.4), wave(0.0),
          wave(0.8)};
}

inline surface_ptr placed(surface const& shape, QELtransf const& place, bool negated = false) {
  // The transformation is applied to a copy, so one specimen can serve many placements.
  std::unique_ptr<surface> copy = shape.copy_surf();
  *copy *= place;
  if (negated) copy->negate();
  return copy;
}
inline curve_ptr placed(curve const& shape, QELtransf const& place, bool negated = false) {
  std::unique_ptr<curve> copy = shape.make_copy();
  *copy *= place;
  if (negated) copy->negate();
  return copy;
}

// As given; turned; and turned and far from the origin.
inline std::vector<QELtransf> placements() {
  QELtransf const turn = rotate_transf(0.83, {1, 2, 3});
  // The translation is 5000 long. Doubles near 3000 are about 4.5e-13 apart, so the last placement
  // shows whether results survive coarser rounding.
  return {QELtransf(), turn, turn * translate_transf({3000, -3200, 2400})};
}

// A random source that repeats exactly for a given seed. It scales the raw output of the Mersenne
// Twister, which the C++ standard fixes, instead of using the library's distributions, whose
// results may differ between implementations. Each draw advances the engine, so adding or
// reordering draws changes the rest of the case.
class dice {
 public:
  explicit dice(unsigned seed) : engine_(seed) {}
  // The engine yields 0 to 2^32 - 1, so the fraction is at least 0 and less than 1. That is why a
  // cast of between(0, 4) to int can serve as an index from 0 to 3.
  double between(double low, double high) { return interpolate(engine_() / 4294967296.0, low, high); }
  bool coin() { return between(0, 1) < 0.5; }
  // Braces evaluate their elements from left to right, so x, y and z take their draws in a fixed
  // order, which the arguments of an ordinary call would not.
  QELvector vector(double size) { return {between(-size, size), between(-size, size), between(-size, size)}; }
  QELtransf placement() {
    // The axis is drawn in a statement of its own, so that its draws come before the angle's
    // whatever order the compiler evaluates arguments in.
    QELvector const axis = vector(1.0);
    QELtransf const turn = rotate_transf(between(0, QEL_TWO_PI), axis);
    return turn * translate_transf(vector(1.2));
  }

 private:
  std::mt19937 engine_;
};

inline double distance_to(surface const& shape, QELposition const& point) {
  return distance(shape.find_foot(point).point, point);
}
inline double distance_to(curve const& shape, QELposition const& point) {
  return distance(shape.eval_position(shape.foot_param(point)), point);
}
// The result is signed: positive on the side the normal points to, negative on the other. Beyond
// an edge or near an apex the foot can jump, and the sign with it.
inline double height_above(surface const& shape, QELposition const& point) {
  surface_foot const foot = shape.find_foot(point);
  return dot(point - foot.point, foot.normal);
}

// The points at which a path, sampled densely, passes through a surface.
inline std::vector<QELposition> sampled_crossings(std::function<QELposition(double)> const& path,
                                                  QELinterval const& range, surface const& target, int samples) {
  std::vector<QELposition> crossings;
  double before = height_above(target, path(range.start_pt()));
  for (int i = 1; i <= samples; ++i) {
    double low = range.interpolate((i - 1.0) / samples);
    double high = range.interpolate(1.0 * i / samples);
    double const after = height_above(target, path(high));
    // A change of sign marks an odd number of crossings in this step. Two crossings within one
    // step cancel out and go unseen, so callers may demand that each point listed is found, but
    // not that the numbers agree.
    if (before * after < 0.0 && std::fabs(before - after) > QELresabs) {
      // Low stays on the side of the step's start and high on the other, while 36 halvings shrink
      // the step by a factor of about 7e10.
      for (int halving = 0; halving < 36; ++halving) {
        double const middle = 0.5 * (low + high);
        (height_above(target, path(middle)) * before > 0.0 ? low : high) = middle;
      }
      // The sign can also flip without a crossing, where the foot jumps from one part of the
      // surface to another. The bisection then closes in on a place away from the surface, and
      // this test drops it.
      if (distance_to(target, path(low)) < 0.01 * QELresabs) crossings.push_back(path(low));
    }
    before = after;
  }
  return crossings;
}

}  // namespace specimens

}  // namespace qel
