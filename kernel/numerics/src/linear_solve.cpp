#include "kernel/numerics/linear_solve.hpp"

#include <algorithm>
#include <array>
#include <cmath>

namespace qel {

namespace {

constexpr double least_pivot = 1e-14;  // in a row scaled to a largest entry of 1

}  // namespace

bool solve_linear_system(std::span<double> matrix, std::span<double> b) {
  int const n = static_cast<int>(b.size());
  auto const row = [&](int i) { return matrix.data() + i * n; };
  for (int i = 0; i < n; ++i) {
    double largest = 0.0;
    for (int j = 0; j < n; ++j) largest = std::max(largest, std::abs(row(i)[j]));
    if (largest == 0.0) return false;
    for (int j = 0; j < n; ++j) row(i)[j] /= largest;
    b[i] /= largest;
  }
  for (int k = 0; k < n; ++k) {
    int pivot = k;
    for (int i = k + 1; i < n; ++i) {
      if (std::abs(row(i)[k]) > std::abs(row(pivot)[k])) pivot = i;
    }
    if (!(std::abs(row(pivot)[k]) > least_pivot)) return false;
    if (pivot != k) std::swap_ranges(row(k), row(k + 1), row(pivot));
    std::swap(b[k], b[pivot]);
    for (int i = k + 1; i < n; ++i) {
      double const factor = row(i)[k] / row(k)[k];
      for (int j = k + 1; j < n; ++j) row(i)[j] -= factor * row(k)[j];
      b[i] -= factor * b[k];
    }
  }
  for (int i = n - 1; i >= 0; --i) {
    for (int j = i + 1; j < n; ++j) b[i] -= row(i)[j] * b[j];
    b[i] /= row(i)[i];
    if (!std::isfinite(b[i])) return false;
  }
  return true;
}

bool LNS_3x3(std::span<double const, 9> matrix, std::span<double, 3> b) {
  std::array<double, 9> work;
  std::array<double, 3> solution;
  std::ranges::copy(matrix, work.begin());
  std::ranges::copy(b, solution.begin());
  if (!solve_linear_system(work, solution)) return false;
  std::ranges::copy(solution, b.begin());
  return true;
}

}  // namespace qel
