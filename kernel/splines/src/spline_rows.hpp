// Passing between points and the rows of numbers that a bspline holds. Private to this module.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>
#include <span>
#include <vector>

#include "kernel/base/messages/spline.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

inline void store(QELpar_pos const& p, double* row) { row[0] = p.u, row[1] = p.v; }
inline void store(QELpar_vec const& d, double* row) { row[0] = d.du, row[1] = d.dv; }
inline void store(QELposition const& p, double* row) { row[0] = p.x(), row[1] = p.y(), row[2] = p.z(); }
inline void store(QELvector const& d, double* row) { row[0] = d.x(), row[1] = d.y(), row[2] = d.z(); }

template <class Value>
inline constexpr int coordinates_in = std::is_same_v<Value, QELpar_pos> || std::is_same_v<Value, QELpar_vec> ? 2 : 3;

template <class Value>
Value load(double const* row, double scale = 1.0) {
  if constexpr (coordinates_in<Value> == 2) {
    return Value(row[0] * scale, row[1] * scale);
  } else {
    return Value(row[0] * scale, row[1] * scale, row[2] * scale);
  }
}

// One row of coordinates for each value. With weights the rows are homogeneous.
template <class Value>
std::vector<double> rows_of(std::span<Value const> values, std::span<double const> weights = {}) {
  constexpr int dimension = coordinates_in<Value>;
  if (!weights.empty() && weights.size() != values.size()) sys_error(SPLINE_BAD_COUNT);
  int const width = dimension + (weights.empty() ? 0 : 1);
  std::vector<double> rows(values.size() * width);
  for (std::size_t i = 0; i < values.size(); ++i) {
    double* const row = &rows[i * width];
    store(values[i], row);
    if (weights.empty()) continue;
    for (int c = 0; c < dimension; ++c) row[c] *= weights[i];
    row[dimension] = weights[i];
  }
  return rows;
}

template <class Spline>
Spline& required(Spline* spline) {
  if (!spline) sys_error(SPLINE_MISSING);
  return *spline;
}

inline constexpr double binomials[max_spline_derivative + 1][max_spline_derivative + 1] = {
    {1}, {1, 1}, {1, 2, 1}, {1, 3, 3, 1}, {1, 4, 6, 4, 1}, {1, 5, 10, 10, 5, 1}};

// Brings a periodic parameter into its range and returns the turns taken off. At the seam, the side chooses the end.
inline double wrap_parameter(double& t, double start, double end, int side) {
  double const slack = side * 1e-13 * (1.0 + std::abs(t));
  if (t + slack >= start && t + slack <= end) return 0.0;
  double const turns = std::floor((t + slack - start) / (end - start));
  t -= turns * (end - start);
  return turns;
}

// The box of some control points, which holds the stretch of spline that they govern.
template <int Dimension>
struct control_hull {
  control_hull() {
    std::fill_n(low, Dimension, std::numeric_limits<double>::max());
    std::fill_n(high, Dimension, std::numeric_limits<double>::lowest());
  }
  void add(double const* row, bool rational) {
    double const scale = rational ? 1.0 / row[Dimension] : 1.0;
    for (int c = 0; c < Dimension; ++c) {
      low[c] = std::min(low[c], row[c] * scale);
      high[c] = std::max(high[c], row[c] * scale);
    }
  }
  double distance_squared(double const* point) const {
    double sum = 0.0;
    for (int c = 0; c < Dimension; ++c) {
      double const gap = std::max({low[c] - point[c], point[c] - high[c], 0.0});
      sum += gap * gap;
    }
    return sum;
  }

  double low[Dimension];
  double high[Dimension];
};

// Splits spans evenly until there are at least `wanted`, so that the control points hug the spline.
inline void refine_spans(bspline& spline, int wanted) {
  std::vector<double> const knots = spline.distinct_knots();
  int const spans = static_cast<int>(knots.size()) - 1;
  int const parts = spline.degree() == 1 ? 1 : (wanted + spans - 1) / spans;
  for (int s = 0; s < spans; ++s) {
    for (int i = 1; i < parts; ++i) spline.insert_knot(knots[s] + (knots[s + 1] - knots[s]) * i / parts);
  }
}

// Whether the jump in a derivative at a knot is more than rounding, given the speed and the shorter span there.
inline bool derivative_jumps(double jump, double speed, double span, int order) {
  return jump * std::pow(span, order) > 1e-7 * speed * span + 1e-10;
}

inline bool same_knots(std::vector<double> const& a, std::vector<double> const& b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](double x, double y) { return std::abs(x - y) <= spline_knot_tolerance; });
}

// The stretch of a periodic spline over any range of up to a period. `per_turn` is what a turn adds to a point.
bspline periodic_subset(bspline const& spline, double from, double to, std::span<double const> per_turn = {});

void save_bspline(bspline const& spline);
bspline restore_bspline();
void save_form(closed_forms form);
closed_forms restore_form();
void debug_bspline(bspline const& spline, bool rational, closed_forms form, char const* leader, FILE* file);

}  // namespace qel
