// Interpolation and adaptive fitting.
#include <algorithm>
#include <cmath>
#include <limits>
#include <queue>
#include <utility>
#include <vector>

#include "kernel/base/messages/spline.hpp"
#include "kernel/splines/bspline.hpp"

namespace qel {

namespace {

// Builds splines from value and derivative rows, one Hermite span at a time, each written as
// Bezier rows that share their first row with the span before. Interpolation first solves a
// tridiagonal system for the slopes that make inner joints C2, then uses that smoothness to drop
// the repeated inner knots. Fitting samples a callback instead, keeps spans in a queue with the
// worst on top, and halves that one until it meets the tolerance or a limit, then puts the
// finished spans back in order. Both need strictly increasing parameters, since steps are divided
// by; the negated comparison here turns away NaN as well as repeats.
void require_increasing(std::span<double const> params) {
  if (params.size() < 2) sys_error(SPLINE_BAD_COUNT);
  for (std::size_t i = 1; i < params.size(); ++i) {
    if (!(params[i] > params[i - 1])) sys_error(SPLINE_BAD_KNOTS);
  }
}

// The value and derivative rows at one end of a Hermite span; no second derivative for a cubic.
struct hermite_end {
  // Borrowed pointers to width numbers each. They hold only as long as the array behind them stays
  // where it is.
  double const* value;
  double const* first;
  double const* second;
};

// Appends the span's Bezier rows but for the first.
void append_hermite_span(std::vector<double>& rows, int width, double h, hermite_end a, hermite_end b) {
  // Each row is the end's value moved along its derivatives, with b's odd terms negated because
  // they look backwards. For a cubic with h = 3, a value 0 and slope 1 give a second row of 3 / 3
  // * 1 = 1.
  auto const add = [&](hermite_end end, double first, double second) {
    for (int c = 0; c < width; ++c) {
      rows.push_back(end.value[c] + first * end.first[c] + (end.second ? second * end.second[c] : 0.0));
    }
  };
  if (a.second) {
    add(a, h / 5.0, 0.0);
    add(a, 2.0 * h / 5.0, h * h / 20.0);
    add(b, -2.0 * h / 5.0, h * h / 20.0);
    add(b, -h / 5.0, 0.0);
  } else {
    add(a, h / 3.0, 0.0);
    add(b, -h / 3.0, 0.0);
  }
  add(b, 0.0, 0.0);
}

// Inner parameters come degree times, so neighbouring spans share one row; the extra front and
// back knots clamp the ends. Three parameters at degree 3 give 11 knots, matching the 7 rows of
// two cubic spans plus degree + 1.
std::vector<double> bezier_knots(std::span<double const> params, int degree) {
  std::vector<double> knots{params.front()};
  for (double const t : params) knots.insert(knots.end(), degree, t);
  knots.push_back(params.back());
  return knots;
}

// Row i reads below[i] x[i - 1] + diagonal[i] x[i] + above[i] x[i + 1].
struct tridiagonal {
  // A row left alone reads x[i] = right-hand side, which is how a prescribed end slope passes
  // straight through the solve.
  explicit tridiagonal(int n) : below(n, 0.0), diagonal(n, 1.0), above(n, 0.0) {}

  // Elimination without row exchanges, so the pivots must stay nonzero. The right-hand sides in
  // rows are overwritten by the solution.
  void solve(std::vector<double>& rows, int width) const {
    int const n = static_cast<int>(diagonal.size());
    // Works on a copy, as solve_periodic needs the same matrix for two right-hand sides.
    std::vector<double> pivot = diagonal;
    for (int i = 1; i < n; ++i) {
      double const factor = below[i] / pivot[i - 1];
      pivot[i] -= factor * above[i - 1];
      for (int c = 0; c < width; ++c) rows[i * width + c] -= factor * rows[(i - 1) * width + c];
    }
    for (int i = n - 1; i >= 0; --i) {
      for (int c = 0; c < width; ++c) {
        double const known = i + 1 < n ? above[i] * rows[(i + 1) * width + c] : 0.0;
        rows[i * width + c] = (rows[i * width + c] - known) / pivot[i];
      }
    }
  }

  std::vector<double> below, diagonal, above;
};

class slope_equations {
 public:
  // Fills the inner rows only, each demanding equal second derivatives on both sides of its point.
  // The end rows stay at identity with a zero right-hand side until set_end changes them.
  slope_equations(int width, std::span<double const> params, std::span<double const> values)
      : width_(width), n_(static_cast<int>(params.size())), params_(params), values_(values), matrix_(n_) {
    slopes_.assign(values.size(), 0.0);
    for (int i = 1; i + 1 < n_; ++i) {
      matrix_.below[i] = step(i);
      matrix_.diagonal[i] = 2.0 * (step(i - 1) + step(i));
      matrix_.above[i] = step(i - 1);
      for (int c = 0; c < width; ++c) slopes_[i * width + c] = joint_term(i - 1, i, c);
    }
  }

  // An empty span means a free end. Each end is told whether the other is free too, because with
  // two or three points the two conditions could otherwise coincide. The slopes are moved out, so
  // an object solves once.
  std::vector<double> solve_open(std::span<double const> start, std::span<double const> end) {
    set_end(0, 0, 1, start, end.empty(), matrix_.above[0]);
    set_end(n_ - 1, n_ - 2, n_ - 3, end, start.empty(), matrix_.below[n_ - 1]);
    matrix_.solve(slopes_, width_);
    return std::move(slopes_);
  }

  // The solution for zero end slopes, plus the multiple of the one for unit end slopes that makes the seam C2.
  std::vector<double> solve_periodic() {
    // The end rows are still identity here, so the ones placed at both ends survive the solve and
    // the inner entries show how the slopes answer to them.
    std::vector<double> unit(n_, 0.0);
    unit.front() = unit.back() = 1.0;
    matrix_.solve(unit, 1);
    matrix_.solve(slopes_, width_);
    // Serves as the index of both the last span and the point before the seam. With two points it
    // is 0, unit is 1, 1 and the stiffness is 6h, so the seam slope comes out as the chord's.
    int const last = n_ - 2;
    double const stiffness = step(0) * unit[last] + 2.0 * (step(last) + step(0)) + step(last) * unit[1];
    for (int c = 0; c < width_; ++c) {
      double const seam =
          (joint_term(last, 0, c) - step(0) * slopes_[last * width_ + c] - step(last) * slopes_[width_ + c]) /
          stiffness;
      for (int i = 0; i < n_; ++i) slopes_[i * width_ + c] += seam * unit[i];
    }
    return std::move(slopes_);
  }

 private:
  double step(int span) const { return params_[span + 1] - params_[span]; }
  double chord(int span, int c) const {
    return (values_[(span + 1) * width_ + c] - values_[span * width_ + c]) / step(span);
  }
  // Each chord is weighted by the other span's step, so the shorter span counts for more. The
  // spans are passed separately because at the seam the last one comes before span 0.
  double joint_term(int before, int after, int c) const {
    return 3.0 * (step(after) * chord(before, c) + step(before) * chord(after, c));
  }

  // With too few points for not-a-knot, a free end span is a parabola, or a lone one a line.
  void set_end(int node, int outer, int inner, std::span<double const> given, bool other_free, double& neighbour) {
    double* const row = &slopes_[node * width_];
    if (!given.empty()) {
      std::copy_n(given.begin(), width_, row);
    } else if (n_ == 2 && other_free) {
      // The neighbour's coefficient stays zero, so both ends take the chord's slope directly.
      for (int c = 0; c < width_; ++c) row[c] = chord(outer, c);
    } else if (n_ == 2 || (n_ == 3 && other_free)) {
      // The two end slopes of a parabola average to its chord, hence their sum is twice the chord.
      neighbour = 1.0;
      for (int c = 0; c < width_; ++c) row[c] = 2.0 * chord(outer, c);
    } else {
      // Not-a-knot: the two spans nearest the end are one cubic, and the slope beyond them has
      // been eliminated to keep the row within the band. For t * t at 0, 1, 2 the chords are 1 and
      // 3, giving (5 * 1 + 3) / 2 = 4, which is 1 * 0 + 2 * 2 from the true slopes 0 and 2.
      double const a = step(outer);
      double const b = step(inner);
      matrix_.diagonal[node] = b;
      neighbour = a + b;
      for (int c = 0; c < width_; ++c) {
        row[c] = ((3.0 * a + 2.0 * b) * b * chord(outer, c) + a * a * chord(inner, c)) / (a + b);
      }
    }
  }

  // The order of these members matters: matrix_ is built from n_, so n_ must be declared before
  // it.
  int width_;
  int n_;
  std::span<double const> params_;
  std::span<double const> values_;
  tridiagonal matrix_;
  std::vector<double> slopes_;
};

class adaptive_fit {
 public:
  // A sample is a value and a first derivative, with a second one for a quintic, laid end to end.
  // The request is held by reference and must outlive the fit.
  explicit adaptive_fit(bspline_fit_request const& request)
      : request_(request), width_(request.width), size_(width_ * (request.quintic ? 3 : 2)) {}

  bspline run(double* achieved) {
    seed();
    // Stops halving where a span has become a tiny part of the whole range, as it may around a
    // kink not listed among the breaks.
    double const shortest = 1e-9 * (request_.seeds.back() - request_.seeds.front());
    std::vector<fit_span> done;
    while (!open_.empty()) {
      fit_span const worst = open_.top();
      open_.pop();
      // Counts finished, waiting and current spans; a split would add one. With a limit of 8, 3
      // done and 4 waiting, the current one makes 8, so it and the rest are finished as they are.
      bool const exhausted = static_cast<int>(done.size() + open_.size()) + 1 >= request_.max_spans;
      if (worst.error <= request_.tolerance || exhausted || worst.to - worst.from < shortest) {
        done.push_back(worst);
        continue;
      }
      double const middle = 0.5 * (worst.from + worst.to);
      // The old middle becomes an end of both halves and the quarter samples become their middles,
      // so nothing is sampled twice.
      add_span(worst.from, middle, worst.start, worst.middle, worst.quarter[0], worst.error);
      add_span(middle, worst.to, worst.middle, worst.end, worst.quarter[1], worst.error);
    }
    return assemble(done, achieved);
  }

 private:
  // Samples are numbered; those that test a span become the ends and middles of its halves.
  struct fit_span {
    double from, to;
    // The quarters stay 0 when add_span accepts a span on its middle alone. Its error is then
    // within tolerance, so run never splits it and never reads them.
    int start, end, middle, quarter[2];
    double error;
    // Equal errors are ordered by position, which keeps the order of splitting definite.
    bool operator<(fit_span const& other) const { return std::pair(error, from) < std::pair(other.error, other.from); }
  };

  // Returns an index rather than a pointer, since growing samples_ may move it.
  int sample(double t, int side) {
    samples_.resize(samples_.size() + size_);
    request_.sample(t, side, &samples_[samples_.size() - size_]);
    if (!std::all_of(samples_.end() - size_, samples_.end(), [](double x) { return std::isfinite(x); })) {
      sys_error(SPLINE_NOT_FINITE);
    }
    return static_cast<int>(samples_.size()) / size_ - 1;
  }

  // The pointers go stale at the next call of sample.
  hermite_end end_of(int index) const {
    double const* const rows = &samples_[index * size_];
    return {rows, rows + width_, request_.quintic ? rows + 2 * width_ : nullptr};
  }

  void seed() {
    require_increasing(request_.seeds);
    double const first = request_.seeds.front();
    double const last = request_.seeds.back();
    std::vector<std::pair<double, bool>> nodes;  // with whether it is a break
    for (double const t : request_.seeds) nodes.emplace_back(t, false);
    for (double const t : request_.breaks) {
      if (t <= first + spline_knot_tolerance || t >= last - spline_knot_tolerance) continue;
      // A break replaces any node within tolerance of it, so no sliver of a span arises there. The
      // ends are never replaced, because breaks that near to them were skipped above, and the
      // exact test against last below relies on that.
      std::erase_if(nodes, [t](auto const& node) { return std::abs(node.first - t) <= spline_knot_tolerance; });
      nodes.emplace_back(t, true);
    }
    std::sort(nodes.begin(), nodes.end());
    int start = sample(first, +1);
    for (std::size_t i = 1; i < nodes.size(); ++i) {
      auto const [to, is_break] = nodes[i];
      double const from = nodes[i - 1].first;
      int const middle = sample(0.5 * (from + to), 0);
      // A break is sampled from the left here and again from the right for the next span, so its
      // derivatives may jump. An ordinary node has one sample for both spans, which keeps the fit
      // smooth there.
      int const end = sample(to, is_break || to == last ? -1 : 0);
      add_span(from, to, start, end, middle);
      start = is_break ? sample(to, +1) : end;
    }
  }

  // A half has a sixteenth of the error of the whole, or less, and nearly all of it in the middle. If that was sampled
  // already, and bears it out, there is no need to sample more.
  void add_span(double from, double to, int start, int end, int middle,
                double error_of_whole = std::numeric_limits<double>::infinity()) {
    constexpr double within_reach = 8.0, clearly = 0.5;  // in tolerances
    fit_span span{from, to, start, end, middle, {0, 0}, 0.0};
    // At 8 tolerances a sixteenth is 0.5, just what the middle must confirm. If it doesn't, the
    // quarters are sampled after all. Seeds have an infinite error of the whole and so get the
    // full test.
    if (error_of_whole <= within_reach * request_.tolerance) {
      span.error = error_at(span, 0.5, middle);
      if (span.error <= clearly * request_.tolerance) return open_.push(span);
    }
    span.quarter[0] = sample(0.75 * from + 0.25 * to, 0);
    span.quarter[1] = sample(0.25 * from + 0.75 * to, 0);
    span.error = std::max(
        {error_at(span, 0.25, span.quarter[0]), error_at(span, 0.5, middle), error_at(span, 0.75, span.quarter[1])});
    open_.push(span);
  }

  double error_at(fit_span const& span, double fraction, int exact_index) {
    // Copies the value row alone, as the first derivative starts where it ends.
    work_.assign(end_of(span.start).value, end_of(span.start).first);
    append_hermite_span(work_, width_, span.to - span.from, end_of(span.start), end_of(span.end));
    // De Casteljau's scheme in place: each pass blends neighbouring rows and leaves one row fewer,
    // until the first holds the point at the fraction. Rows 0, 0, 1, 1 at 0.5 go to 0, 0.5, 1,
    // then 0.25, 0.75, then 0.5.
    for (int live = static_cast<int>(work_.size()) - width_; live > 0; live -= width_) {
      for (int i = 0; i < live; ++i) work_[i] += fraction * (work_[i + width_] - work_[i]);
    }
    double const* const exact = end_of(exact_index).value;
    if (request_.distance) return request_.distance(exact, work_.data());
    double sum = 0.0;
    for (int c = 0; c < width_; ++c) sum += (exact[c] - work_[c]) * (exact[c] - work_[c]);
    return std::sqrt(sum);
  }

  bspline assemble(std::vector<fit_span>& spans, double* achieved) const {
    // Spans finish in order of error, not position, and append_hermite_span relies on each one
    // starting where the last ended.
    std::sort(spans.begin(), spans.end(), [](fit_span const& a, fit_span const& b) { return a.from < b.from; });
    std::vector<double> params{spans.front().from};
    std::vector<double> rows(end_of(spans.front().start).value, end_of(spans.front().start).first);
    double error = 0.0;
    for (fit_span const& span : spans) {
      params.push_back(span.to);
      append_hermite_span(rows, width_, span.to - span.from, end_of(span.start), end_of(span.end));
      error = std::max(error, span.error);
    }
    // The largest error at the tested points, which can exceed the tolerance if the span limit or
    // the shortest length ended the halving.
    if (achieved) *achieved = error;
    int const degree = request_.quintic ? 5 : 3;
    return bspline(degree, width_, bezier_knots(params, degree), std::move(rows));
  }

  bspline_fit_request const& request_;
  int width_;
  int size_;
  std::vector<double> samples_;
  std::vector<double> work_;
  std::priority_queue<fit_span> open_;
};

}  // namespace

bspline hermite_bspline(int width, std::span<double const> params, std::span<double const> values,
                        std::span<double const> first, std::span<double const> second) {
  require_increasing(params);
  std::size_t const size = params.size() * width;
  if (values.size() != size || first.size() != size || (!second.empty() && second.size() != size)) {
    sys_error(SPLINE_BAD_COUNT);
  }
  // Called only after the sizes are checked, as it indexes the arrays directly.
  auto const end_at = [&](std::size_t i) {
    return hermite_end{&values[i * width], &first[i * width], second.empty() ? nullptr : &second[i * width]};
  };
  std::vector<double> rows(values.begin(), values.begin() + width);
  for (std::size_t i = 1; i < params.size(); ++i) {
    append_hermite_span(rows, width, params[i] - params[i - 1], end_at(i - 1), end_at(i));
  }
  int const degree = second.empty() ? 3 : 5;
  return bspline(degree, width, bezier_knots(params, degree), std::move(rows));
}

std::vector<double> interpolating_slopes(int width, std::span<double const> params, std::span<double const> values,
                                         std::span<double const> start_derivative,
                                         std::span<double const> end_derivative, bool periodic) {
  require_increasing(params);
  if (values.size() != params.size() * width) sys_error(SPLINE_BAD_COUNT);
  slope_equations equations(width, params, values);
  // A periodic solve ignores the end derivatives. Otherwise a derivative that isn't empty must
  // hold width numbers.
  return periodic ? equations.solve_periodic() : equations.solve_open(start_derivative, end_derivative);
}

bspline interpolating_bspline(int width, std::span<double const> params, std::span<double const> values,
                              std::span<double const> start_derivative, std::span<double const> end_derivative,
                              bool periodic) {
  bspline const pieces = hermite_bspline(
      width, params, values, interpolating_slopes(width, params, values, start_derivative, end_derivative, periodic));
  // The control point of an inner knot lies on the line through the two inner Bezier points of either span beside it.
  int const n = static_cast<int>(params.size());
  // Rows 0 and 1 are common to both forms. With the last two and one for each inner point that
  // makes n + 2 rows, matching the n + 6 knots below.
  std::vector<double> rows(pieces.row(0), pieces.row(2));
  for (int i = 1; i + 1 < n; ++i) {
    // Either side gives the same point, as the slopes make the joint C2. Going out from the longer
    // span keeps the factor at 1 or less, so rounding isn't magnified: steps of 2 then 1 give a
    // ratio of 0.5, and the left pair is extended by half its difference.
    double const ratio = (params[i + 1] - params[i]) / (params[i] - params[i - 1]);
    int const way = ratio < 1.0 ? -1 : 1;
    double const* const near = pieces.row(3 * i + way);
    double const* const far = pieces.row(3 * i + 2 * way);
    for (int c = 0; c < width; ++c) rows.push_back(near[c] + (near[c] - far[c]) * std::min(ratio, 1.0 / ratio));
  }
  rows.insert(rows.end(), pieces.row(pieces.count() - 2), pieces.row(pieces.count()));
  std::vector<double> knots(3, params.front());
  knots.insert(knots.end(), params.begin(), params.end());
  knots.insert(knots.end(), 3, params.back());
  return bspline(3, width, std::move(knots), std::move(rows));
}

bspline fit_bspline(bspline_fit_request const& request, double* achieved) {
  return adaptive_fit(request).run(achieved);
}

}  // namespace qel
