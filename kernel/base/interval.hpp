// Ranges of one real variable.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "kernel/base/tolerances.hpp"

namespace qel {

using QELparameter = double;

enum interval_type {
  interval_finite = 1,
  interval_finite_below = 2,  // Has a low bound only.
  interval_finite_above = 3,  // Has a high bound only.
  interval_infinite = 4
};

// The default interval is the empty one: finite, from 1 down to 0. An end without a bound reads as -d3_large_value or
// d3_large_value, so lengths and comparisons need no special case.
//
// `|` is the smallest interval that holds both, `&` the common part, `&&` the test for overlap, `a >> b` "a holds b"
// and `a << b` "a lies in b". The tests allow QELresnor.
class QELinterval {
 public:
  constexpr QELinterval() = default;
  constexpr explicit QELinterval(double value) : low_(value), high_(value) {}
  // The ends in either order.
  constexpr QELinterval(double a, double b) : low_(std::min(a, b)), high_(std::max(a, b)) {}
  // The ends as given, so that low above high is empty. An end that the kind does not bound is ignored.
  constexpr explicit QELinterval(interval_type kind, double low = 0.0, double high = 0.0)
      : low_(kind == interval_finite || kind == interval_finite_below ? low : -d3_large_value),
        high_(kind == interval_finite || kind == interval_finite_above ? high : d3_large_value) {}

  constexpr double start_pt() const { return low_; }
  constexpr double end_pt() const { return high_; }
  constexpr double mid_pt() const { return 0.5 * (low_ + high_); }
  // Negative for an empty interval.
  constexpr double length() const { return high_ - low_; }
  // Extrapolates outside 0 to 1; exact at both ends.
  constexpr double interpolate(double fraction) const { return (1.0 - fraction) * low_ + fraction * high_; }
  constexpr double clamp(double value) const { return std::max(low_, std::min(value, high_)); }

  constexpr bool empty() const { return low_ > high_; }
  constexpr bool bounded_below() const { return low_ > -d3_large_value; }
  constexpr bool bounded_above() const { return high_ < d3_large_value; }
  constexpr bool finite() const { return bounded_below() && bounded_above(); }
  constexpr bool infinite() const { return !bounded_below() && !bounded_above(); }
  constexpr interval_type type() const {
    if (bounded_below()) return bounded_above() ? interval_finite : interval_finite_below;
    return bounded_above() ? interval_finite_above : interval_infinite;
  }

  constexpr bool contains(double value, double tol) const {
    return !empty() && value >= low_ - tol && value <= high_ + tol;
  }
  constexpr bool contains(QELinterval const& other, double tol) const {
    return other.empty() || (contains(other.low_, tol) && contains(other.high_, tol));
  }
  constexpr bool overlaps(QELinterval const& other, double tol) const {
    return !empty() && !other.empty() && low_ <= other.high_ + tol && other.low_ <= high_ + tol;
  }
  bool operator>>(double value) const { return contains(value, QELresnor); }
  bool operator>>(QELinterval const& other) const { return contains(other, QELresnor); }
  bool operator<<(QELinterval const& other) const { return other >> *this; }
  bool operator&&(QELinterval const& other) const { return overlaps(other, QELresnor); }
  bool operator==(QELinterval const& other) const {
    if (empty() || other.empty()) return empty() == other.empty();
    return std::fabs(low_ - other.low_) <= QELresnor && std::fabs(high_ - other.high_) <= QELresnor;
  }

  constexpr QELinterval operator-() const { return empty() ? *this : QELinterval(-high_, -low_); }
  constexpr QELinterval& negate() { return *this = -*this; }

  constexpr QELinterval& operator|=(QELinterval const& other) {
    if (other.empty()) return *this;
    if (empty()) return *this = other;
    low_ = std::min(low_, other.low_);
    high_ = std::max(high_, other.high_);
    return *this;
  }
  constexpr QELinterval& operator|=(double value) { return *this |= QELinterval(value); }
  constexpr QELinterval& operator&=(QELinterval const& other) {
    low_ = std::max(low_, other.low_);
    high_ = std::min(high_, other.high_);
    return empty() ? *this = QELinterval() : *this;
  }
  constexpr QELinterval& operator+=(double shift) {
    if (empty()) return *this;
    return *this = QELinterval(type(), low_ + shift, high_ + shift);
  }
  constexpr QELinterval& operator-=(double shift) { return *this += -shift; }
  constexpr QELinterval& operator*=(double scale) {
    if (empty()) return *this;
    if (scale < 0.0) return negate() *= -scale;
    return *this = QELinterval(type(), low_ * scale, high_ * scale);
  }

  void debug(FILE* file) const;

 private:
  double low_ = 1.0;
  double high_ = 0.0;
};

constexpr QELinterval operator|(QELinterval a, QELinterval const& b) { return a |= b; }
constexpr QELinterval operator|(QELinterval a, double value) { return a |= value; }
constexpr QELinterval operator&(QELinterval a, QELinterval const& b) { return a &= b; }
constexpr QELinterval operator+(QELinterval a, double shift) { return a += shift; }
constexpr QELinterval operator-(QELinterval a, double shift) { return a -= shift; }
constexpr QELinterval operator*(QELinterval a, double scale) { return a *= scale; }
constexpr QELinterval operator*(double scale, QELinterval a) { return a *= scale; }

// Grown at both ends. An empty interval stays empty.
[[nodiscard]] constexpr QELinterval enlarge_interval(QELinterval const& range, double amount) {
  return range.empty() ? range : QELinterval(range.type(), range.start_pt() - amount, range.end_pt() + amount);
}

// The value moved by whole periods into the range, or as near to it as can be. A value already there (to QELresnor)
// is left alone, as is any value when the period is 0.
[[nodiscard]] double reduce_to_range(QELinterval const& range, double period, double value);

// The same for a range that is one period long.
[[nodiscard]] inline double map_param_into_interval(QELinterval const& range, double value) {
  return range.finite() ? reduce_to_range(range, range.length(), value) : value;
}

// The value moved by whole periods to within half a period of the reference.
[[nodiscard]] inline double nearest_periodic(double value, double period, double reference) {
  return period > 0.0 ? value - period * std::round((value - reference) / period) : value;
}

}  // namespace qel
