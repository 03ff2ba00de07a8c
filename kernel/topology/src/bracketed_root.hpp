// The root of a function between two values of opposite sign.
#pragma once

#include <cmath>

namespace qel {

// By false position, halving the value at an end that stays put. The function is last called at the root returned, so
// the caller may keep what that call computed.
template <class Function>
double bracketed_root(Function&& function, double a, double at_a, double b, double at_b, double accuracy) {
  constexpr int max_steps = 60;
  constexpr double rounding = 4e-16;
  for (int step = 0; step < max_steps; ++step) {
    double const next = (a * at_b - b * at_a) / (at_b - at_a);
    double const at_next = function(next);
    if (at_next * at_b < 0.0) {
      a = b;
      at_a = at_b;
    } else {
      at_a *= 0.5;
    }
    b = next;
    at_b = at_next;
    if (std::fabs(at_b) <= accuracy || std::fabs(b - a) <= rounding * (std::fabs(a) + std::fabs(b))) break;
  }
  return b;
}

}  // namespace qel
