// What the kinds of curve and surface have in common. Private to this module.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>

#include "kernel/base/debug.hpp"
#include "kernel/base/messages/curve.hpp"
#include "kernel/base/messages/surface.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/values.hpp"
#include "kernel/splines/bspline.hpp"

namespace qel {

inline constexpr double choose[6][6] = {{1}, {1, 1}, {1, 2, 1}, {1, 3, 3, 1}, {1, 4, 6, 4, 1}, {1, 5, 10, 10, 5, 1}};

inline bool is_finite(QELvector const& v) { return std::isfinite(v.len_sq()); }
inline bool is_finite(QELposition const& p) { return is_finite(p.from_origin()); }
inline bool is_direction(QELvector const& v) { return is_finite(v) && v.len_sq() > 0.0; }
inline bool is_stretch(QELinterval const& range) { return range.finite() && range.length() > 0.0; }
inline double sign_of(double value) { return std::signbit(value) ? -1.0 : 1.0; }

// Directions that differ by less than this are one, for shapes that are compared to a distance.
inline double angle_tolerance(double distance_tol) { return std::max(QELresnor, 1e-2 * distance_tol); }

// A cosine and a sine, which differentiate into each other.
struct phase {
  double cos, sin;

  explicit phase(double angle) : cos(std::cos(angle)), sin(std::sin(angle)) {}
  phase(double cosine, double sine) : cos(cosine), sin(sine) {}
  phase derivative(int order) const {
    phase const turned = order & 1 ? phase(-sin, cos) : *this;
    return order & 2 ? phase(-turned.cos, -turned.sin) : turned;
  }
  QELvector combine(QELvector const& x, QELvector const& y) const { return cos * x + sin * y; }
};

// The values of a cos t + b sin t.
QELinterval sinusoid_range(double a, double b, QELinterval const& angles);
QELbox arc_box(QELposition const& centre, QELvector const& major, QELvector const& minor, QELinterval const& angles);
// The box carried without end along every direction in another.
QELbox sweep_box(QELbox const& box, QELbox const& directions);
// The box carried along a vector, times each number in a range that may be unbounded.
QELbox sweep_box(QELbox const& box, QELvector const& step, QELinterval const& range);
// The values of (p - origin) . direction over a finite box.
QELinterval extent_along(QELbox const& box, QELposition const& origin, QELvector const& direction);

struct surf_princurv;
// The derivatives are Su, Sv, Suu, Suv and Svv.
surf_princurv principal_curvatures(QELvector const* derivatives, bool left_handed);

// Limits as they are kept: in a periodic direction finite, and no longer than the period.
QELinterval admitted_limits(QELinterval const& range, double period);
QELinterval limited_range(QELinterval const& natural, closed_forms form, QELinterval const& limits);
bool limits_keep_whole(QELinterval const& natural, closed_forms form, QELinterval const& limits);

struct moving_end {
  QELposition point;
  QELvector velocity;
};
// How far an open path may be extended: what is nearly a ring, so that its ends still do not meet. Beyond that a point
// would have two parameters.
QELinterval short_of_closing(QELinterval const& wanted, QELinterval const& own, moving_end const& start,
                             moving_end const& end);

// Moves a parameter into one period; at the seam, to the end from which the side can be seen.
double wrap_into(QELinterval const& period, double t, int side);

template <class Shape>
std::unique_ptr<Shape> transformed_copy(Shape const& shape, QELtransf const& transf) {
  std::unique_ptr<Shape> copy;
  if constexpr (requires { shape.make_copy(); }) {
    copy = shape.make_copy();
  } else {
    copy = shape.copy_surf();
  }
  *copy *= transf;
  return copy;
}

// For a restored part that a definition cannot do without.
template <class Shape>
std::unique_ptr<Shape> required_part(std::unique_ptr<Shape> part) {
  if (!part || part->undefined()) restore_failed("definition lacks a curve or surface");
  return part;
}

template <class Value>
void debug_line(char const* leader, char const* title, Value const& value, FILE* file) {
  orvo_fprintf(file, "\n%s%s ", leader ? leader : "", title);
  if constexpr (std::is_arithmetic_v<Value>) {
    debug_real(value, file);
  } else {
    value.debug(file);
  }
}

}  // namespace qel
