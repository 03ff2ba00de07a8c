/*
 * Solves linear systems by elimination with scaled rows and row exchanges, followed by back
 * substitution. The elimination reports what it does to the rows to a `steps` object, which either
 * applies it to the right-hand side at once or notes it down. A factored matrix replays those
 * notes on each right-hand side, so the arithmetic and its order are the same both ways.
 */
#include "kernel/numerics/linear_solve.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace qel {

namespace {

constexpr double least_pivot = 1e-14;  // in a row scaled to a largest entry of 1

// Tells `steps` what to do with the right-hand side. False when the matrix is singular.
template <class Steps>
bool eliminate(std::span<double> matrix, int n, Steps const& steps) {
  auto const row = [&](int i) { return matrix.data() + i * n; };
  for (int i = 0; i < n; ++i) {
    double largest = 0.0;
    for (int j = 0; j < n; ++j) largest = std::max(largest, std::abs(row(i)[j]));
    if (largest == 0.0) return false;
    for (int j = 0; j < n; ++j) row(i)[j] /= largest;
    steps.scale(i, largest);
  }
  for (int k = 0; k < n; ++k) {
    int pivot = k;
    for (int i = k + 1; i < n; ++i) {
      if (std::abs(row(i)[k]) > std::abs(row(pivot)[k])) pivot = i;
    }
    // The negated test also rejects a NaN pivot.
    if (!(std::abs(row(pivot)[k]) > least_pivot)) return false;
    if (pivot != k) std::swap_ranges(row(k), row(k + 1), row(pivot));
    // Reported even when no rows move, so that the notes hold one pivot for each column.
    steps.exchange(k, pivot);
    for (int i = k + 1; i < n; ++i) {
      double const factor = row(i)[k] / row(k)[k];
      // Column k is left uncleared below the pivot, because nothing reads it again. For rows (2,
      // 4) and (1, 1) with right-hand side (6, 2), scaling gives (0.5, 1) and (1, 1) with (1.5,
      // 2). The exchange and a factor of 0.5 leave 0.5 y = 0.5, so y = 1 and x = 1.
      for (int j = k + 1; j < n; ++j) row(i)[j] -= factor * row(k)[j];
      steps.subtract(i, factor, k);
    }
  }
  return true;
}

struct steps_on {
  void scale(int i, double divisor) const { b[i] /= divisor; }
  void exchange(int k, int pivot) const { std::swap(b[k], b[pivot]); }
  void subtract(int i, double factor, int k) const { b[i] -= factor * b[k]; }

  std::span<double> b;
};

struct steps_noted {
  void scale(int, double divisor) const { scales.push_back(divisor); }
  void exchange(int, int pivot) const { pivots.push_back(pivot); }
  void subtract(int, double factor, int) const { factors.push_back(factor); }

  std::vector<double>& scales;
  std::vector<int>& pivots;
  std::vector<double>& factors;
};

// Reads just the diagonal and what lies right of it. On failure `b` is left partly overwritten.
bool substitute_back(std::span<double const> upper, std::span<double> b) {
  int const n = static_cast<int>(b.size());
  for (int i = n - 1; i >= 0; --i) {
    double const* const row = upper.data() + i * n;
    for (int j = i + 1; j < n; ++j) b[i] -= row[j] * b[j];
    b[i] /= row[i];
    if (!std::isfinite(b[i])) return false;
  }
  return true;
}

}  // namespace

bool solve_linear_system(std::span<double> matrix, std::span<double> b) {
  return eliminate(matrix, static_cast<int>(b.size()), steps_on{b}) && substitute_back(matrix, b);
}

// The elimination runs in the initialiser of `regular_`, so that member must stay declared after
// the four vectors it reads or fills.
factored_matrix::factored_matrix(std::vector<double> matrix, int unknowns)
    : upper_(std::move(matrix)), regular_(eliminate(upper_, unknowns, steps_noted{scales_, pivots_, factors_})) {}

bool factored_matrix::solve(std::span<double> b) const {
  if (!regular_) return false;
  int const n = static_cast<int>(b.size());
  steps_on const steps{b};
  // Scaling comes first for the whole side, as in `eliminate`; the factors are then used up in the
  // order they were noted.
  for (int i = 0; i < n; ++i) steps.scale(i, scales_[i]);
  double const* factor = factors_.data();
  for (int k = 0; k < n; ++k) {
    steps.exchange(k, pivots_[k]);
    for (int i = k + 1; i < n; ++i) steps.subtract(i, *factor++, k);
  }
  return substitute_back(upper_, b);
}

bool LNS_3x3(std::span<double const, 9> matrix, std::span<double, 3> b) {
  std::array<double, 9> work;
  // Solving on copies is what keeps `b` intact when the system fails.
  std::array<double, 3> solution;
  std::ranges::copy(matrix, work.begin());
  std::ranges::copy(b, solution.begin());
  if (!solve_linear_system(work, solution)) return false;
  std::ranges::copy(solution, b.begin());
  return true;
}

}  // namespace qel
