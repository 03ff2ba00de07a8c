// Integration of a smooth function of one variable.
#pragma once

#include <cmath>

namespace qel {

// The integral between two values, by the 8-point Gauss rule.
template <class Function>
double gauss_integral(Function const& f, double from, double to) {
  constexpr double nodes[] = {0.1834346424956498, 0.5255324099163290, 0.7966664774136267, 0.9602898564975363};
  constexpr double weights[] = {0.3626837833783620, 0.3137066458778873, 0.2223810344533745, 0.1012285362903763};
  double const middle = 0.5 * (from + to), half = 0.5 * (to - from);
  double sum = 0.0;
  for (int i = 0; i < 4; ++i) sum += weights[i] * (f(middle - half * nodes[i]) + f(middle + half * nodes[i]));
  return sum * half;
}

// Improves an estimate by halving the range, at most `halvings` times over, until that changes it by no more than tol.
template <class Function>
double refined_integral(Function const& f, double from, double to, double estimate, double tol, int halvings) {
  double const middle = 0.5 * (from + to);
  double const left = gauss_integral(f, from, middle), right = gauss_integral(f, middle, to);
  if (halvings == 0 || !(std::fabs(left + right - estimate) > tol)) return left + right;
  return refined_integral(f, from, middle, left, tol, halvings - 1) +
         refined_integral(f, middle, to, right, tol, halvings - 1);
}

template <class Function>
double adaptive_integral(Function const& f, double from, double to, double relative_tol, int halvings) {
  double const estimate = gauss_integral(f, from, to);
  return refined_integral(f, from, to, estimate, relative_tol * std::fabs(estimate), halvings);
}

}  // namespace qel
