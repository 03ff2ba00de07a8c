// Derivatives by finite differences, for the orders that a procedural definition cannot give. Private to this module.
#pragma once

#include <span>

#include "kernel/base/interval.hpp"

namespace qel {

// A rule of second order: central, unless a side is asked for, or an end of the range or a joint is too near.
class difference_rule {
 public:
  struct term {
    double shift;
    double weight;
  };

  // `depth` is 1 when the values to be differenced are exact, and more when they are differences themselves. They jump
  // at the joints.
  difference_rule(QELinterval const& range, bool periodic, double t, int side, int depth,
                  std::span<double const> joints = {}) {
    double const h = (is_long(range) ? 1.0 : range.length()) * (depth <= 1 ? 1e-5 : 2e-4);
    if (!periodic && std::fabs(t - range.start_pt()) < 2.0 * h) side = 1;
    if (!periodic && std::fabs(t - range.end_pt()) < 2.0 * h) side = -1;
    for (double const joint : joints) {
      double const beyond = nearest_periodic(t - joint, periodic ? range.length() : 0.0, 0.0);
      if (std::fabs(beyond) < 2.0 * h && (side == 0 || beyond != 0.0)) side = beyond < 0.0 ? -1 : 1;
    }
    if (side == 0) {
      terms_[0] = {h, 0.5 / h};
      terms_[1] = {-h, -0.5 / h};
    } else {
      double const step = side * h;
      terms_[0] = {step, 2.0 / step};
      terms_[1] = {2.0 * step, -0.5 / step};
      own_weight_ = -1.5 / step;
    }
  }

  double own_weight() const { return own_weight_; }  // Of the value at t itself.
  std::span<term const> terms() const { return terms_; }

 private:
  static bool is_long(QELinterval const& range) { return !range.finite() || !(range.length() > 0.0); }

  term terms_[2];
  double own_weight_ = 0.0;
};

}  // namespace qel
