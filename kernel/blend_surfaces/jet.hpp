// Numbers and vectors that carry their first two derivatives along the blend.
#pragma once

#include <cmath>

#include "kernel/base/vector.hpp"

namespace qel {

// Carries a value with its first and second derivatives by one shared parameter through sums,
// products, roots and angles, so that no differencing is needed. Sums work term by term and
// products by the product rule. Other functions of a number go through `function_of`, which
// applies the chain rule; `reciprocal` and `length_of` use it, and `unit` combines those two.
template <class Value>
struct jet {
  Value value{};
  Value first{};
  Value second{};
};
using real_jet = jet<double>;
using vector_jet = jet<QELvector>;

template <class Value>
jet<Value> operator+(jet<Value> const& a, jet<Value> const& b) {
  return {a.value + b.value, a.first + b.first, a.second + b.second};
}

template <class Value>
jet<Value> operator-(jet<Value> const& a, jet<Value> const& b) {
  return {a.value - b.value, a.first - b.first, a.second - b.second};
}

template <class Value>
jet<Value> operator*(double scale, jet<Value> const& a) {
  return {scale * a.value, scale * a.first, scale * a.second};
}

// With a = {2, 3, 0} and b = {5, 1, 0} this gives {10, 17, 6}; the 6 is the cross term 2 * 3 * 1.
template <class Value>
jet<Value> operator*(real_jet const& a, jet<Value> const& b) {
  return {a.value * b.value, a.first * b.value + a.value * b.first,
          a.second * b.value + 2.0 * a.first * b.first + a.value * b.second};
}

inline real_jet dot(vector_jet const& a, vector_jet const& b) {
  return {dot(a.value, b.value), dot(a.first, b.value) + dot(a.value, b.first),
          dot(a.second, b.value) + 2.0 * dot(a.first, b.first) + dot(a.value, b.second)};
}

// The factors keep their order in each term, since swapping them would flip the sign.
inline vector_jet cross(vector_jet const& a, vector_jet const& b) {
  return {cross(a.value, b.value), cross(a.first, b.value) + cross(a.value, b.first),
          cross(a.second, b.value) + 2.0 * cross(a.first, b.first) + cross(a.value, b.second)};
}

// A function of x, given its value, slope and bend at x.
inline real_jet function_of(real_jet const& x, double value, double slope, double bend) {
  // Squaring x = {3, 2, 1} passes 9, 6 and 2, and gives {9, 12, 6 * 1 + 2 * 4 = 14}.
  return {value, slope * x.first, slope * x.second + bend * x.first * x.first};
}

inline real_jet reciprocal(real_jet const& x) {
  double const inverse = 1.0 / x.value;
  return function_of(x, inverse, -inverse * inverse, 2.0 * inverse * inverse * inverse);
}

// The vector must not be zero, as the slope and bend divide by its length.
inline real_jet length_of(vector_jet const& v) {
  real_jet const square = dot(v, v);
  double const root = std::sqrt(square.value);
  return function_of(square, root, 0.5 / root, -0.25 / (root * square.value));
}

inline vector_jet unit(vector_jet const& v) { return reciprocal(length_of(v)) * v; }

inline real_jet angle_of(real_jet const& y, real_jet const& x) {
  double const square = x.value * x.value + y.value * y.value;
  double const rate = (x.value * y.first - y.value * x.first) / square;
  double const growth = 2.0 * (x.value * x.first + y.value * y.first);
  // In the derivative of the rate's numerator the products of first derivatives cancel. The value
  // jumps by a whole turn across the negative x axis, but the derivatives do not.
  return {std::atan2(y.value, x.value), rate, (x.value * y.second - y.value * x.second - rate * growth) / square};
}

}  // namespace qel
