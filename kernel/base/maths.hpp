// Elementary functions guarded against arguments that rounding has pushed just outside their domain.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qel {

inline constexpr double QEL_PI = std::numbers::pi;
inline constexpr double QEL_TWO_PI = 2.0 * std::numbers::pi;
inline constexpr double QEL_HALF_PI = 0.5 * std::numbers::pi;

inline double orvo_sqrt(double x) { return x > 0.0 ? std::sqrt(x) : 0.0; }
inline double orvo_acos(double x) { return std::acos(std::clamp(x, -1.0, 1.0)); }
inline double orvo_asin(double x) { return std::asin(std::clamp(x, -1.0, 1.0)); }
inline double orvo_sin(double x) { return std::sin(x); }
inline double orvo_cos(double x) { return std::cos(x); }
inline double orvo_tan(double x) { return std::tan(x); }
inline double orvo_atan(double x) { return std::atan(x); }

// In (-pi, pi]. Raises BASE_ZERO_VECTOR_ANGLE when both arguments are zero.
double orvo_atan2(double y, double x);

// a + fraction (b - a); extrapolates outside 0 to 1.
constexpr double interpolate(double fraction, double a, double b) { return a + fraction * (b - a); }

}  // namespace qel
