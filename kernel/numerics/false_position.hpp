// Closes in on the root of a function between two values of opposite sign.
#pragma once

#include <cmath>

namespace qel {

// By false position, halving the value at an end that stays put. For a search that stops by a rule of its own:
//
//   false_position search(a, at_a, b, at_b);
//   for (...) search.add(search.next(), function(search.next()));
class false_position {
 public:
  false_position(double a, double at_a, double b, double at_b) : a_(a), at_a_(at_a), b_(b), at_b_(at_b) {}

  double next() const { return a_ + (b_ - a_) * (at_a_ / (at_a_ - at_b_)); }
  double last() const { return b_; }
  double last_value() const { return at_b_; }
  double width() const { return std::fabs(b_ - a_); }

  void add(double t, double value) {
    if (value * at_b_ < 0.0) {
      a_ = b_;
      at_a_ = at_b_;
    } else {
      at_a_ *= 0.5;
    }
    b_ = t;
    at_b_ = value;
  }

 private:
  double a_, at_a_;  // the end that stays put, or the last but one
  double b_, at_b_;  // the last
};

// The function is last called at the root returned, so the caller may keep what that call computed.
template <class Function>
double bracketed_root(Function&& function, double a, double at_a, double b, double at_b, double accuracy) {
  constexpr int max_steps = 60;
  constexpr double rounding = 4e-16;
  false_position search(a, at_a, b, at_b);
  for (int step = 0; step < max_steps; ++step) {
    double const t = search.next();
    search.add(t, function(t));
    if (std::fabs(search.last_value()) <= accuracy || search.width() <= rounding * std::fabs(t)) break;
  }
  return search.last();
}

}  // namespace qel
