/*
 * Does the arithmetic of parameter intervals on a curve, which may be finite, bounded at one end,
 * universal or empty. On a periodic curve a finite interval whose start lies above its end runs
 * through the seam, and construction brings both ends into the curve's range to make this form
 * possible. Intersection deals with empty and universal operands first, then with half-bounded
 * ones, and last with finite pairs. Many comparisons allow a parameter step that stands for a
 * fixed distance along the curve.
 */
#include "blnd/blend_stage1_geom/curve_intervals.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/curve.hpp"

namespace qel {

namespace {

// At a speed of 10 the step is a tenth of the distance tolerance. Where the curve hardly moves,
// the plain tolerance is used to avoid dividing by almost nothing.
double respar(curve const* cur, double t) {
  double const speed = cur->eval_deriv_len(t);
  return speed > QELresnor ? QELresabs / speed : QELresabs;
}

// The parameter tolerances at the two ends of the first operand, which serve every comparison.
struct end_tolerances {
  double low;
  double high;
};

// `seam` runs through the seam and `plain` does not. `entry_tol` judges whether `plain` starts in the part after the
// seam, `gap_tol` whether it ends before the part that leads to the seam.
curve_interval across_seam(curve_interval const& seam, curve_interval const& plain, end_tolerances tol,
                           double entry_tol, double gap_tol) {
  curve const* cur = seam.cur();
  curve_interval const none(false, cur);
  auto const after_seam = [&] { return curve_interval(plain.start_pt(), seam.end_pt(), cur); };
  auto const before_seam = [&] { return curve_interval(seam.start_pt(), plain.end_pt(), cur); };
  double const length_after = seam.end_pt() - plain.start_pt();
  double const length_before = plain.end_pt() - seam.start_pt();

  if (length_after > -entry_tol) {
    if (plain.end_pt() <= seam.end_pt() + tol.high) return plain;
    // Here `plain` may overlap both parts, but one interval can hold only one piece, so the longer
    // is kept. For 5 to 1 through the seam and 0.5 to 5.2, the pieces are 0.5 long and 0.2 long,
    // and the result is 0.5 to 1.
    if (length_after >= tol.high) return length_before > length_after ? before_seam() : after_seam();
    return length_before > 0.0 ? before_seam() : none;
  }
  if (length_before <= -gap_tol) return none;
  if (plain.start_pt() >= seam.start_pt() - tol.low) return plain;
  return length_before < tol.high ? none : before_seam();
}

// `later` does not start before `earlier`.
curve_interval overlap(curve_interval const& earlier, curve_interval const& later, double gap_tol, double end_tol) {
  // Intervals that only touch get past this test, and the constructor then turns the tiny
  // remainder into an empty one.
  if (later.start_pt() >= earlier.end_pt() + gap_tol) return {false, later.cur()};
  if (earlier.end_pt() >= later.end_pt() - end_tol) return later;
  return {later.start_pt(), earlier.end_pt(), later.cur()};
}

curve_interval intersect_finite(curve_interval const& a, curve_interval const& b) {
  end_tolerances const tol{respar(a.cur(), a.start_pt()), respar(a.cur(), a.end_pt())};
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n&: a_inv ", a.wraps(), " b_inv ", b.wraps(), " respar_la ", tol.low,
                  " respar_ha ", tol.high);
  // Both contain the seam, so the result does too: 5 to 1 and 5.5 to 0.5 give 5.5 to 0.5.
  if (a.wraps() && b.wraps()) return {std::max(a.start_pt(), b.start_pt()), std::min(a.end_pt(), b.end_pt()), a.cur()};
  if (a.wraps()) return across_seam(a, b, tol, tol.high, tol.low);
  // The tolerances belong to the ends of `a`, which is now the plain one, so they change places.
  if (b.wraps()) return across_seam(b, a, tol, tol.low, tol.high);
  return b.start_pt() < a.start_pt() ? overlap(b, a, tol.low, tol.high) : overlap(a, b, tol.high, tol.high);
}

// `ray` is bounded at one end only.
curve_interval intersect_ray(curve_interval const& ray, curve_interval const& other) {
  // Two rays in the same direction leave the one that is bounded further in.
  if (ray.kind() == other.kind()) {
    bool const inner = ray.has_start() ? ray.start_pt() > other.start_pt() : ray.end_pt() < other.end_pt();
    return inner ? ray : other;
  }
  // The ray's bound is joined to the other's opposite bound, and a finite operand is then applied
  // once more to restore its own limit. A ray from 2 and the interval 3 to 5 give 2 to 5 first,
  // then 3 to 5.
  curve_interval const closed = ray.has_start() ? curve_interval(ray.start_pt(), other.end_pt(), ray.cur())
                                                : curve_interval(other.start_pt(), ray.end_pt(), ray.cur());
  return other.kind() == ci_finite ? closed & other : closed;
}

bool holds_an_end(curve_interval const& holder, curve_interval const& other) {
  return (other.has_start() && holder >> other.start_pt()) || (other.has_end() && holder >> other.end_pt());
}

}  // namespace

curve_interval::curve_interval(QELparameter t0, QELparameter t1, curve const* cur)
    : curve_interval(ci_finite, t0, t1, cur) {
  double const tol = respar(cur, 0.0);
  if (!cur->periodic()) {
    // Without a period, ends in the wrong order also count as empty.
    if (t0 + tol >= t1) kind_ = ci_empty;
    return;
  }
  start_ = primary_value(t0, cur->param_range());
  end_ = primary_value(t1, cur->param_range());
  if (std::fabs(end_ - start_) < tol) {
    kind_ = ci_empty;
    QEL_TRACE(blend1_module_header, 40, "\nmaking null interval on periodic curve\n");
  }
}

// A full turn has to be caught before its ends are reduced. On a period of 6.28, 1 to 7.28 would
// have both ends at 1 and be taken for empty.
curve_interval::curve_interval(QELinterval const& range, curve const* cur)
    : curve_interval(cur->periodic() && std::fabs(range.length() - cur->param_period()) < respar(cur, 0.0)
                         ? curve_interval(true, cur)
                         : curve_interval(range.start_pt(), range.end_pt(), cur)) {}

double curve_interval::start_pt() const {
  // Callers must know that the end exists, as asking for a missing one raises an error.
  if (!has_start()) sys_error(BL_CI_NOT_FINITE);
  return start_;
}

double curve_interval::end_pt() const {
  if (!has_end()) sys_error(BL_CI_NOT_FINITE);
  return end_;
}

double curve_interval::length() const { return end_pt() - start_pt() + (wraps() ? cur_->param_period() : 0.0); }

double curve_interval::mid_pt() const {
  double const middle = 0.5 * (start_pt() + end_pt());
  if (!wraps()) return middle;
  double const half_turn = 0.5 * cur_->param_period();
  // Through the seam the plain average falls in the gap, half a turn from the true middle. For 5
  // to 1 it is 3, which becomes 6.14, and the choice of sign keeps the result in the curve's
  // range.
  return middle > cur_->param_range().mid_pt() ? middle - half_turn : middle + half_turn;
}

bool curve_interval::small() const {
  if (kind_ != ci_finite) return false;
  double const tol = respar(cur_, mid_pt());
  QEL_TRACE(blend1_module_header, 40, "\n\tsmall: len %.10g  respar %.10g", length(), tol);
  return length() < tol;
}

bool curve_interval::at_start(QELparameter t) const {
  // A universal interval has no ends, so each parameter passes as one.
  return kind_ == ci_universal || (has_start() && std::fabs(t - start_) < respar(cur_, start_));
}

bool curve_interval::at_end(QELparameter t) const {
  return kind_ == ci_universal || (has_end() && std::fabs(t - end_) < respar(cur_, end_));
}

bool curve_interval::operator>>(double t) const {
  if (kind_ == ci_empty) return false;
  bool const after_start = !has_start() || t > start_ - respar(cur_, start_);
  bool const before_end = !has_end() || t < end_ + respar(cur_, end_);
  // Through the seam it is enough to satisfy one bound: 5 to 1 holds 5.5 and 0.5 but not 3. The
  // parameter is not reduced here, so it must already be in the curve's range.
  return wraps() ? after_start || before_end : after_start && before_end;
}

void curve_interval::debug(FILE* file) const {
  if (kind_ == ci_universal || kind_ == ci_empty) {
    debug_items(file, kind_ == ci_universal ? "universal" : "empty");
  } else {
    has_start() ? debug_real(start_, file) : debug_items(file, "unbounded at start");
    debug_items(file, " : ");
    has_end() ? debug_real(end_, file) : debug_items(file, "unbounded at end");
  }
  debug_items(file, " curve is ", cur_);
}

curve_interval operator&(curve_interval const& a, curve_interval const& b) {
  if (!same_curve(a, b)) sys_error(BL_CURVES_DIFFER);
  // Empty and universal operands must go first, because the steps below read ends that these do
  // not have.
  if (a.kind() == ci_empty || b.kind() == ci_empty) return {false, a.cur()};
  if (a.kind() == ci_universal) return b;
  if (b.kind() == ci_universal) return a;
  if (a.kind() != ci_finite) return intersect_ray(a, b);
  if (b.kind() != ci_finite) return intersect_ray(b, a);
  return intersect_finite(a, b);
}

bool operator&&(curve_interval const& a, curve_interval const& b) {
  ci_type const common = (a & b).kind();
  return common == ci_finite || common == ci_universal;
}

bool disjoint(curve_interval const& a, curve_interval const& b) {
  // Stricter than a failed overlap: 0 to 1 and 1 to 2 have an empty intersection, but each holds
  // an end of the other, so they are not disjoint.
  bool const apart = !(a && b) && !holds_an_end(b, a) && !holds_an_end(a, b);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\ndisjoint for curve_intervals returning ", apart, "\n");
  return apart;
}

}  // namespace qel
