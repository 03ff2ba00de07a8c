// A stretch of one curve, compared to within the parameter step that moves QELresabs along it.
//
// On a periodic curve both bounds lie in the curve's range, and an end below the start means that the stretch runs
// through the seam. The curve is not owned; two intervals combine only when they refer to the very same curve object,
// and raise BL_CURVES_DIFFER otherwise.
#pragma once

#include <cstdio>

#include "kernel/base/interval.hpp"

namespace qel {

class curve;

enum ci_type { ci_finite, ci_universal, ci_empty, ci_unbounded_end, ci_unbounded_start };

class curve_interval {
 public:
  // Empty when it has no length.
  curve_interval(QELparameter t0, QELparameter t1, curve const* cur);
  // The interval is universal when the range is one whole period.
  curve_interval(QELinterval const& range, curve const* cur);
  // The whole curve, or nothing of it.
  curve_interval(bool whole, curve const* cur) : kind_(whole ? ci_universal : ci_empty), cur_(cur) {}
  static curve_interval starting_at(QELparameter t, curve const* cur) { return {ci_unbounded_end, t, 0.0, cur}; }
  static curve_interval ending_at(QELparameter t, curve const* cur) { return {ci_unbounded_start, 0.0, t, cur}; }

  ci_type kind() const { return kind_; }
  curve const* cur() const { return cur_; }
  bool has_start() const { return kind_ == ci_finite || kind_ == ci_unbounded_end; }
  bool has_end() const { return kind_ == ci_finite || kind_ == ci_unbounded_start; }
  bool wraps() const { return kind_ == ci_finite && end_ < start_; }

  // These raise BL_CI_NOT_FINITE when a bound that they need is missing.
  double start_pt() const;
  double end_pt() const;
  double length() const;
  double mid_pt() const;

  bool small() const;
  // True everywhere on a universal interval.
  bool at_start(QELparameter t) const;
  bool at_end(QELparameter t) const;
  // Whether the interval holds the parameter. Its ends belong to it.
  bool operator>>(double t) const;

  void debug(FILE* file) const;

 private:
  curve_interval(ci_type kind, double start, double end, curve const* cur)
      : start_(start), end_(end), kind_(kind), cur_(cur) {}

  double start_ = 0.0;
  double end_ = 0.0;
  ci_type kind_;
  curve const* cur_;
};

// The common part; the longer of the two where there are two.
curve_interval operator&(curve_interval const& a, curve_interval const& b);
bool operator&&(curve_interval const& a, curve_interval const& b);
// Whether the intervals have no point in common.
bool disjoint(curve_interval const& a, curve_interval const& b);
inline bool same_curve(curve_interval const& a, curve_interval const& b) { return a.cur() == b.cur(); }
// An interval has no direction of its own.
inline curve_interval operator-(curve_interval const& a) { return a; }

}  // namespace qel
