// spline_basis written out for degree three, where nearly all evaluation takes place. Private to this module.
#pragma once

#include <array>

#include "kernel/splines/bspline.hpp"

namespace qel {

struct cubic_basis {
  static constexpr int degree = 3;
  using weights = std::array<double, degree + 1>;

  cubic_basis(std::span<double const> knots, double t, int order, int side) {
    int const span = knots.size() == 2 * (degree + 1) ? degree : find_knot_span(knots, degree, t, side);
    first = span - degree;
    double const* const u = knots.data() + span;
    if (u[-2] == u[0] && u[1] == u[3]) {
      on_bezier_span(u[0], u[1], t, order);
    } else {
      on_any_span(u, t, order);
    }
  }

  // The sum of four rows, `stride` apart, for a derivative of an order up to the degree.
  template <int Width>
  std::array<double, Width> combine(int order, double const* rows, int stride) const {
    auto const [w0, w1, w2, w3] = value[order];
    double const *const second = rows + stride, *const third = second + stride, *const fourth = third + stride;
    std::array<double, Width> sum;
#pragma GCC unroll 12
    for (int c = 0; c < Width; ++c) sum[c] = w0 * rows[c] + w1 * second[c] + w2 * third[c] + w3 * fourth[c];
    return sum;
  }

  int first;
  weights value[degree + 1];

 private:
  void on_bezier_span(double from, double to, double t, int order) {
    double const w = 1.0 / (to - from), r = (to - t) * w, s = (t - from) * w;
    double const w1 = 3.0 * w, w2 = 2.0 * w * w1, w3 = w * w2;
    value[0] = {r * r * r, 3.0 * r * r * s, 3.0 * r * s * s, s * s * s};
    if (order >= 1) value[1] = {-w1 * r * r, w1 * r * (r - 2.0 * s), w1 * s * (2.0 * r - s), w1 * s * s};
    if (order >= 2) value[2] = {w2 * r, w2 * (s - 2.0 * r), w2 * (r - 2.0 * s), w2 * s};
    if (order >= 3) value[3] = {-w3, 3.0 * w3, -3.0 * w3, w3};
  }

  // The span runs from u[0] to u[1].
  void on_any_span(double const* u, double t, int order) {
    // The reciprocal widths of the functions of each lower degree.
    double const w0 = 1.0 / (u[1] - u[0]);
    double const w1[] = {1.0 / (u[1] - u[-1]), 1.0 / (u[2] - u[0])};
    double const w2[] = {1.0 / (u[1] - u[-2]), 1.0 / (u[2] - u[-1]), 1.0 / (u[3] - u[0])};
    // The functions of each lower degree, over their widths.
    double const a[] = {(u[1] - t) * w0 * w1[0], (t - u[0]) * w0 * w1[1]};
    double const b[] = {(u[1] - t) * a[0] * w2[0], ((t - u[-1]) * a[0] + (u[2] - t) * a[1]) * w2[1],
                        (t - u[0]) * a[1] * w2[2]};
    value[0] = {(u[1] - t) * b[0], (t - u[-2]) * b[0] + (u[2] - t) * b[1], (t - u[-1]) * b[1] + (u[3] - t) * b[2],
                (t - u[0]) * b[2]};

    auto const slopes = [](double x, double y, double z) {
      return weights{-3.0 * x, 3.0 * (x - y), 3.0 * (y - z), 3.0 * z};
    };
    auto const bends = [&](double x, double y) {
      return slopes(-2.0 * x * w2[0], 2.0 * (x - y) * w2[1], 2.0 * y * w2[2]);
    };
    if (order >= 1) value[1] = slopes(b[0], b[1], b[2]);
    if (order >= 2) value[2] = bends(a[0], a[1]);
    if (order >= 3) value[3] = bends(-w0 * w1[0], w0 * w1[1]);
  }
};

}  // namespace qel
