/*
 * Samples a function over an interval, then reads its roots off the signs of neighbouring samples.
 * The constructor of the search does the sampling: it covers the interval in spans, halves those
 * that bend, and adds the bottoms of dips, leaving the samples sorted by parameter. Collecting the
 * roots relies on that order, since a sign change is refined between neighbours and a run of zeros
 * is widened to its edges. Samples keep just the parameter and value, so the full record is
 * fetched again for each root found.
 */
#include "kernel/numerics/function.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kernel/base/messages/numerics.hpp"
#include "kernel/numerics/false_position.hpp"

namespace qel {

namespace {

constexpr int first_spans = 16;
constexpr int max_depth = 5;
constexpr int max_iterations = 100;
constexpr double golden_share = 0.3819660112501051;

struct sample {
  bool defined() const { return f != QELnull; }

  double t;
  double f;
};

class root_search {
 public:
  root_search(FUNCTION& function, double from, double to)
      : function_(function),
        tol_(function.tolerance()),
        extent_(to - from),
        resolution_(1e-14 * (std::abs(from) + std::abs(to)) + 1e-14 * extent_) {
    samples_.push_back(at(from));
    // When both ends are equal the loop is skipped, and the single sample can still yield a root.
    // The last span uses `to` itself, so rounding cannot miss the end.
    for (int i = 1; i <= first_spans && extent_ > 0.0; ++i) {
      cover(samples_.back(), at(i == first_spans ? to : from + extent_ * i / first_spans), 0);
    }
    add_dips();
  }

  std::vector<ROOT> roots() {
    std::vector<ROOT> found;
    int const count = static_cast<int>(samples_.size());
    for (int i = 0; i < count; ++i) {
      if (type_at(i) == root_zero) {
        int const first = i;
        while (type_at(i + 1) == root_zero) ++i;
        found.push_back(root_of_zeros(first, i));
      } else if (opposite(type_at(i), type_at(i + 1))) {
        // A jump or a pole changes sign too, but does not get smaller as it is approached.
        sample const root = crossing(samples_[i], samples_[i + 1]);
        double const scale = std::max(std::abs(samples_[i].f), std::abs(samples_[i + 1].f));
        // A step from -1 to 1 leaves a value near 1, far above the thousandth of the scale allowed
        // here, and is dropped. A search that ran into an undefined value keeps its root.
        if (!root.defined() || std::abs(root.f) <= tol_ + 1e-3 * scale) {
          found.push_back(isolated(root.t, type_at(i), type_at(i + 1)));
        }
      }
    }
    return found;
  }

 private:
  sample at(double t) { return {t, function_.fval(t).f}; }

  ROOT_TYPE type_of(sample const& s) const {
    if (!s.defined()) return root_unknown;
    return std::abs(s.f) <= tol_ ? root_zero : s.f < 0.0 ? root_negative : root_positive;
  }
  ROOT_TYPE type_at(int i) const {
    return i < 0 || i >= static_cast<int>(samples_.size()) ? root_unknown : type_of(samples_[i]);
  }
  static bool opposite(ROOT_TYPE a, ROOT_TYPE b) {
    return (a == root_negative && b == root_positive) || (a == root_positive && b == root_negative);
  }

  // Halves a span while it bends by enough, for its distance from zero, to hide a pair of roots.
  void cover(sample a, sample b, int depth) {
    sample const middle = at(0.5 * (a.t + b.t));
    double const bend = std::abs(0.5 * (a.f + b.f) - middle.f);
    double const clearance =
        std::max(std::min({std::abs(a.f), std::abs(middle.f), std::abs(b.f)}), std::abs(b.f - a.f));
    bool const undefined = !a.defined() && !middle.defined() && !b.defined();
    if (depth < max_depth && !undefined && bend > tol_ && bend > 0.1 * clearance) {
      cover(a, middle, depth + 1);
      cover(middle, b, depth + 1);
    } else {
      samples_.insert(samples_.end(), {middle, b});
    }
  }

  // Wherever the samples dip towards zero, the bottom of the dip may touch or cross it.
  void add_dips() {
    // The bottoms are gathered apart and added after the loop, because the loop compares
    // neighbours by index. A bottom of the other sign then gives two crossings, and one within the
    // tolerance gives a touch.
    int const count = static_cast<int>(samples_.size());
    std::vector<sample> bottoms;
    for (int i = 0; i < count; ++i) {
      sample const before = samples_[std::max(i - 1, 0)];
      sample const after = samples_[std::min(i + 1, count - 1)];
      ROOT_TYPE const type = type_at(i);
      if (type == root_zero || type == root_unknown || type_of(before) != type || type_of(after) != type) continue;
      double const depth = std::abs(samples_[i].f);
      double const rim = std::max(std::abs(before.f), std::abs(after.f));
      // A dip must be no higher than either neighbour and at most half the higher one. Values of
      // 1, 0.4, 0.6 pass; 1, 0.8, 0.9 do not.
      if (depth > std::min(std::abs(before.f), std::abs(after.f)) || depth > 0.5 * rim) continue;
      if (sample const bottom = bottom_of(before.t, after.t, type); type_of(bottom) != type) bottoms.push_back(bottom);
    }
    samples_.insert(samples_.end(), bottoms.begin(), bottoms.end());
    std::ranges::sort(samples_, {}, &sample::t);
  }

  // Golden section search for the least value, taken towards zero from the side given by `type`.
  // Over 0 to 1 it probes 0.382 and then 0.618. It stops early once a value has passed zero by the
  // tolerance, as the crossings on both sides can then be bracketed.
  sample bottom_of(double low, double high, ROOT_TYPE type) {
    double const sign = type == root_positive ? 1.0 : -1.0;
    sample best = at(low + golden_share * (high - low));
    for (int i = 0; i < max_iterations && high - low > 1e-9 * extent_ && sign * best.f > -tol_; ++i) {
      bool const above = high - best.t > best.t - low;
      sample const probe = at(best.t + golden_share * ((above ? high : low) - best.t));
      if (probe.defined() && sign * probe.f < sign * best.f) {
        (above ? low : high) = best.t;
        best = probe;
      } else {
        (above ? high : low) = probe.t;
      }
    }
    return best;
  }

  sample crossing(sample const& a, sample b) {
    false_position search(a.t, a.f, b.t, b.f);
    // Stops on the value at a ten-thousandth of the tolerance, or on the width at a jump, where
    // the value does not shrink.
    for (int i = 0; i < max_iterations && search.width() > resolution_; ++i) {
      b = at(search.next());
      if (!b.defined() || std::abs(b.f) <= 1e-4 * tol_) break;
      search.add(b.t, b.f);
    }
    return b;
  }

  // Bisects while keeping `inside` at a zero, so the parameter returned was itself sampled as
  // zero.
  double edge_of_zero(double inside, double outside) {
    for (int i = 0; i < max_iterations && std::abs(outside - inside) > 1e-12 * extent_ + resolution_; ++i) {
      double const middle = 0.5 * (inside + outside);
      (type_of(at(middle)) == root_zero ? inside : outside) = middle;
    }
    return inside;
  }

  ROOT root_of_zeros(int first, int last) {
    ROOT_TYPE const before = type_at(first - 1);
    ROOT_TYPE const after = type_at(last + 1);
    bool const at_start = first == 0;
    bool const at_end = last + 1 == static_cast<int>(samples_.size());
    // A run shorter than a quarter of a first span, or 1/64 of the interval, counts as one
    // isolated root. It is placed at the end of the interval if the run reaches one, and otherwise
    // at the middle sample.
    if (samples_[last].t - samples_[first].t < extent_ / (4.0 * first_spans) || extent_ == 0.0) {
      return isolated(samples_[at_start ? first : at_end ? last : (first + last) / 2].t, before, after);
    }
    double const start = at_start ? samples_[first].t : edge_of_zero(samples_[first].t, samples_[first - 1].t);
    double const end = at_end ? samples_[last].t : edge_of_zero(samples_[last].t, samples_[last + 1].t);
    ROOT root{before, after, function_.fval(start).copy(), nullptr};
    // The start had to be copied before this call, which may reuse the function's record.
    root.stretch_end = function_.fval(end).copy();
    return root;
  }

  ROOT isolated(double t, ROOT_TYPE before, ROOT_TYPE after) {
    ROOT root{before, after, function_.fval(t).copy(), nullptr};
    double const slope = root.value->df;
    bool const touches = before == after && before != root_unknown;
    // The slope also fills in sides unknown at the ends of the interval: at a root on `from`, a
    // slope of 2 gives negative before and positive after. A touch keeps its equal signs. With a
    // tolerance of 1e-6 and an extent of 10, slopes up to 1e-4 are too flat to decide.
    if (!touches && slope != QELnull && std::abs(slope) > std::sqrt(tol_) / std::max(extent_, 1.0)) {
      root.before = slope > 0.0 ? root_negative : root_positive;
      root.after = slope > 0.0 ? root_positive : root_negative;
    }
    return root;
  }

  FUNCTION& function_;
  double tol_;
  // Must stay declared before `resolution_`, whose initialiser reads it.
  double extent_;
  double resolution_;
  std::vector<sample> samples_;
};

}  // namespace

std::vector<ROOT> const& FUNCTION::find_roots(double from, double to) {
  // Written as a negation so that a NaN end is refused too.
  if (!(std::abs(from) < d3_large_value && std::abs(to) < d3_large_value)) sys_error(NUMERICS_BAD_INTERVAL);
  roots_ = root_search(*this, std::min(from, to), std::max(from, to)).roots();
  return roots_;
}

}  // namespace qel
