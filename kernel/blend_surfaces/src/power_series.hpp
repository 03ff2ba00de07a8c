// Power series in the step along the blend, cut off after the term of order N: a value, and its derivatives divided by
// factorials. What is written once in terms of them has exact derivatives of every order.
#pragma once

#include <cmath>

#include "kernel/base/vector.hpp"

namespace qel {

// Carries a quantity and its derivatives up to order N through arithmetic, so that a formula
// written once yields them all together. Term i holds the i-th derivative divided by i!, which
// makes a product a plain convolution. Sums and scalings go term by term, the products of two
// series share one convolution, and the reciprocal and the root solve for their terms in rising
// order. Length and unit direction are built from these.
template <class Value, int N>
struct power_series {
  Value c[N + 1] = {};

  power_series() = default;
  explicit power_series(Value const& constant) { c[0] = constant; }

  // Drops the higher terms.
  template <int M>
  power_series<Value, M> cut() const {
    // The terms kept are exact, since no operation here lets a higher term affect a lower one.
    static_assert(M <= N);
    power_series<Value, M> shorter;
    for (int i = 0; i <= M; ++i) shorter.c[i] = c[i];
    return shorter;
  }
};

template <int N>
using real_series = power_series<double, N>;
template <int N>
using vector_series = power_series<QELvector, N>;

// Term i times entry i gives back the i-th derivative; the table ends at order 4.
constexpr double factorials[] = {1.0, 1.0, 2.0, 6.0, 24.0};

template <class Value, int N>
[[gnu::always_inline]] inline power_series<Value, N> operator+(power_series<Value, N> a,
                                                               power_series<Value, N> const& b) {
  for (int i = 0; i <= N; ++i) a.c[i] += b.c[i];
  return a;
}

template <class Value, int N>
[[gnu::always_inline]] inline power_series<Value, N> operator-(power_series<Value, N> a,
                                                               power_series<Value, N> const& b) {
  for (int i = 0; i <= N; ++i) a.c[i] -= b.c[i];
  return a;
}

template <class Value, int N>
[[gnu::always_inline]] inline power_series<Value, N> operator*(double scale, power_series<Value, N> a) {
  for (int i = 0; i <= N; ++i) a.c[i] *= scale;
  return a;
}

template <class Result, class A, class B, int N, class Product>
[[gnu::always_inline]] inline power_series<Result, N> convolve(power_series<A, N> const& a, power_series<B, N> const& b,
                                                               Product const& product) {
  power_series<Result, N> result;
  for (int i = 0; i <= N; ++i) {
    // Orders i and j meet in order i + j, and what lies beyond N is dropped: for N = 2, term 2 is
    // a0 b2 + a1 b1 + a2 b0. The factors keep their order, which a cross product needs.
    for (int j = 0; i + j <= N; ++j) result.c[i + j] += product(a.c[i], b.c[j]);
  }
  return result;
}

template <class Value, int N>
[[gnu::always_inline]] inline power_series<Value, N> operator*(real_series<N> const& a,
                                                               power_series<Value, N> const& b) {
  return convolve<Value>(a, b, [](double x, Value const& y) { return x * y; });
}

template <int N>
[[gnu::always_inline]] inline real_series<N> dot(vector_series<N> const& a, vector_series<N> const& b) {
  return convolve<double>(a, b, [](QELvector const& x, QELvector const& y) { return dot(x, y); });
}

template <int N>
[[gnu::always_inline]] inline vector_series<N> cross(vector_series<N> const& a, vector_series<N> const& b) {
  return convolve<QELvector>(a, b, [](QELvector const& x, QELvector const& y) { return cross(x, y); });
}

template <int N>
[[gnu::always_inline]] inline real_series<N> dot(QELvector const& a, vector_series<N> const& b) {
  // A constant has no terms above order zero, so no convolution is needed.
  real_series<N> result;
  for (int i = 0; i <= N; ++i) result.c[i] = dot(a, b.c[i]);
  return result;
}

template <int N>
[[gnu::always_inline]] inline vector_series<N> operator*(real_series<N> const& a, QELvector const& b) {
  vector_series<N> result;
  for (int i = 0; i <= N; ++i) result.c[i] = a.c[i] * b;
  return result;
}

// The product with a must be 1, so its later terms vanish, and each new term follows from those
// before it. The first term of a must not be zero. For 2 + 4h this gives 0.5, -1, 2.
template <int N>
real_series<N> reciprocal(real_series<N> const& a) {
  real_series<N> result;
  result.c[0] = 1.0 / a.c[0];
  for (int i = 1; i <= N; ++i) {
    double sum = 0.0;
    for (int j = 1; j <= i; ++j) sum += a.c[j] * result.c[i - j];
    result.c[i] = -sum * result.c[0];
  }
  return result;
}

// In the square of the result, term i holds 2 r0 ri and products of terms already found, which the
// inner loop takes away. The first term must be positive, as its root is divided by. For 4 + 4h
// this gives 2, 1, -0.25.
template <int N>
real_series<N> square_root(real_series<N> const& a) {
  real_series<N> result;
  result.c[0] = std::sqrt(a.c[0]);
  for (int i = 1; i <= N; ++i) {
    double sum = a.c[i];
    for (int j = 1; j < i; ++j) sum -= result.c[j] * result.c[i - j];
    result.c[i] = 0.5 * sum / result.c[0];
  }
  return result;
}

template <int N>
[[gnu::always_inline]] inline real_series<N> length_of(vector_series<N> const& a) {
  return square_root(dot(a, a));
}

// The leading vector must not be zero, because its length is divided by.
template <int N>
[[gnu::always_inline]] inline vector_series<N> unit(vector_series<N> const& a) {
  return reciprocal(length_of(a)) * a;
}

}  // namespace qel
