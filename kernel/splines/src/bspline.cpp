/*
 * Stores a spline as a knot vector and rows of coefficients, and provides evaluation, knot
 * insertion and removal, degree raising, cutting and joining. The constructor checks its input and
 * clamps both ends, so that the end knots are held degree + 1 times and the first and last rows
 * are the end values; the other operations count on this and keep it. Most structural changes come
 * down to insert_once and remove_once. Work at the far end is done by reversing the spline,
 * treating its start and reversing it back.
 */
#include "kernel/splines/bspline.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kernel/base/messages/spline.hpp"
#include "kernel/splines/src/cubic_basis.hpp"

namespace qel {

namespace {

bool all_finite(std::vector<double> const& numbers) {
  return std::all_of(numbers.begin(), numbers.end(), [](double x) { return std::isfinite(x); });
}

// The tolerance must shrink with a tiny range, or its two ends would be one knot.
double knot_tolerance_of(bspline const& spline) {
  return std::min(spline_knot_tolerance, 1e-6 * (spline.end() - spline.start()));
}

// Gives the lowest knot within the tolerance, or t itself when there is none, so that a nearly
// equal parameter does not create a second knot beside the first.
double snapped_to_knot(bspline const& spline, double t) {
  double const tol = knot_tolerance_of(spline);
  auto const knot = std::lower_bound(spline.knots().begin(), spline.knots().end(), t - tol);
  return knot != spline.knots().end() && *knot <= t + tol ? *knot : t;
}

template <int Width>
void evaluate_cubic(bspline const& spline, double t, int order, double* rows, int side) {
  cubic_basis const basis(spline.knots(), t, order, side);
  double const* const origin = spline.row(basis.first);
  double offsets[4 * Width];
#pragma GCC unroll 12
  for (int i = 0; i < 4 * Width; ++i) offsets[i] = origin[i] - origin[i % Width];
  for (int k = 0; k <= order; ++k) std::ranges::copy(basis.combine<Width>(k, offsets, Width), rows + k * Width);
  // The basis functions sum to one, so the origin is added back to the value; their derivatives
  // sum to zero, so the other rows need nothing.
  for (int c = 0; c < Width; ++c) rows[c] += origin[c];
}

}  // namespace

// Searching just the inner knots keeps the result between degree and the last row, so a parameter
// outside the range uses the end span. With cubic knots 0 0 0 0 1 2 2 2 2 and t = 1, a negative
// side gives span 3 and the others span 4.
int find_knot_span(std::span<double const> knots, int degree, double t, int side) {
  auto const first = knots.begin() + degree + 1;
  auto const last = knots.end() - degree - 1;
  // A parameter that has been through arithmetic must still count as on its knot.
  double const slack = 1e-13 * (1.0 + std::abs(t));
  auto const above =
      side < 0 ? std::lower_bound(first, last, t - slack) : std::upper_bound(first, last, side > 0 ? t + slack : t);
  return static_cast<int>(above - knots.begin()) - 1;
}

spline_basis::spline_basis(std::span<double const> knots, int degree, double t, int order, int side) {
  int const span = find_knot_span(knots, degree, t, side);
  first = span - degree;
  double const* const u = knots.data() + span;
  // Derivatives above the degree are zero and have no row in the triangle below.
  for (int k = degree + 1; k <= order; ++k) std::fill_n(value[k], degree + 1, 0.0);

  // Row k starts as the basis of degree - k, and is then differenced k times.
  double* const basis = value[0];
  basis[0] = 1.0;
  for (int d = 1; d <= degree; ++d) {
    // At this moment basis holds the functions of degree d - 1, which is what row degree - d + 1
    // has to start from. It must be copied before the loop overwrites it.
    if (int const k = degree - d + 1; k <= order) std::copy_n(basis, d, value[k]);
    double carried = 0.0;
    for (int r = 0; r < d; ++r) {
      double const low = u[r + 1 - d];
      double const high = u[r + 1];
      // The two knots enclose the span, so the divisor is positive while the span is not empty.
      double const share = basis[r] / (high - low);
      basis[r] = carried + (high - t) * share;
      carried = (t - low) * share;
    }
    basis[d] = carried;
  }
  for (int k = 1; k <= std::min(order, degree); ++k) {
    double* const row = value[k];
    // Each pass raises the degree by one and differentiates once. For a cubic, row 2 starts with
    // two linear functions and passes through d = 2 and d = 3.
    for (int d = degree - k + 1; d <= degree; ++d) {
      double carried = 0.0;
      for (int r = 0; r < d; ++r) {
        double const share = d * row[r] / (u[r + 1] - u[r + 1 - d]);
        row[r] = carried - share;
        carried = share;
      }
      row[d] = carried;
    }
  }
}

bspline::bspline(int degree, int width, std::vector<double> knots, std::vector<double> coefficients)
    : degree_(degree), width_(width), knots_(std::move(knots)), coefficients_(std::move(coefficients)) {
  if (degree < 1 || degree > max_spline_degree) sys_error(SPLINE_BAD_DEGREE);
  if (width < 1 || coefficients_.size() % width != 0) sys_error(SPLINE_BAD_COUNT);
  int const rows = static_cast<int>(coefficients_.size()) / width;
  if (rows <= degree) sys_error(SPLINE_BAD_COUNT);
  // Accepts knot vectors that leave out the outermost knot at either end: a cubic with four rows
  // may give 0 0 0 1 1 1, which becomes 0 0 0 0 1 1 1 1.
  if (static_cast<int>(knots_.size()) == rows + degree - 1) {
    double const first = knots_.front();
    double const last = knots_.back();
    knots_.insert(knots_.begin(), first);
    knots_.push_back(last);
  }
  if (count() != rows) sys_error(SPLINE_BAD_COUNT);
  if (!all_finite(knots_) || !all_finite(coefficients_)) sys_error(SPLINE_NOT_FINITE);
  if (!std::is_sorted(knots_.begin(), knots_.end()) || knots_[degree] >= knots_[rows]) {
    sys_error(SPLINE_BAD_KNOTS);
  }
  clamp();
  // An inner knot held more than degree times would break the curve apart and leave a basis
  // function with no support, so it is refused.
  for (int i = 1; i < count(); ++i) {
    if (knots_[i] == knots_[i + degree_]) sys_error(SPLINE_BAD_KNOTS);
  }
}

// Makes the start be held exactly degree + 1 times, then reverses to do the same at the other end.
// The early return is taken before any reversal, so the direction is kept on both paths.
void bspline::clamp() {
  for (int end = 0; end < 2; ++end) {
    double const t = knots_[degree_];
    if (knots_.front() != t || knots_[degree_ + 1] == t) {
      while (std::count(knots_.begin() + 1, knots_.end(), t) < degree_) insert_once(t);
      // What lies before the last degree + 1 knots up to t is dropped with its rows. Cubic knots
      // -3 -2 -1 0 1 2 3 4 first gain two zeros, then lose -3 and -2.
      auto const surplus = std::upper_bound(knots_.begin(), knots_.end(), t) - knots_.begin() - degree_ - 1;
      knots_.erase(knots_.begin(), knots_.begin() + surplus);
      coefficients_.erase(coefficients_.begin(), coefficients_.begin() + surplus * width_);
      // The outermost knot does not influence values inside the range, so it can be overwritten.
      knots_.front() = t;
    }
    bool const far_end_clamped = knots_.back() == knots_[count()] && knots_[count() - 1] != knots_.back();
    if (end == 0 && far_end_clamped) return;
    reverse();
  }
}

std::vector<double> bspline::distinct_knots() const {
  std::vector<double> distinct;
  std::unique_copy(knots_.begin(), knots_.end(), std::back_inserter(distinct));
  return distinct;
}

int bspline::multiplicity(double t, double tol) const {
  return static_cast<int>(std::upper_bound(knots_.begin(), knots_.end(), t + tol) -
                          std::lower_bound(knots_.begin(), knots_.end(), t - tol));
}

// The mean of the degree knots after knot i, the parameter where row i has roughly its strongest
// pull. Cubic knots 0 0 0 0 1 2 2 2 2 give 1/3 for row 1. The clamp guards against rounding past
// an end.
double bspline::greville(int i) const {
  double sum = 0.0;
  for (int k = 1; k <= degree_; ++k) sum += knots_[i + k];
  return std::clamp(sum / degree_, start(), end());
}

// Writes order + 1 rows of width numbers, the value first and then the derivatives. Cubics of
// width 2 or 3 take the specialised path unless more than three derivatives are wanted.
void bspline::evaluate(double t, int order, double* rows, int side) const {
  if (degree_ == cubic_basis::degree && order <= degree_) {
    if (width_ == 2) return evaluate_cubic<2>(*this, t, order, rows, side);
    if (width_ == 3) return evaluate_cubic<3>(*this, t, order, rows, side);
  }
  spline_basis const basis(knots_, degree_, t, order, side);
  // Measuring from the span's first row keeps derivatives accurate far from the origin.
  double const* const origin = row(basis.first);
  for (int k = 0; k <= order; ++k) {
    for (int c = 0; c < width_; ++c) {
      double sum = 0.0;
      for (int j = 1; j <= degree_; ++j) sum += basis.value[k][j] * (origin[j * width_ + c] - origin[c]);
      rows[k * width_ + c] = k == 0 ? origin[c] + sum : sum;
    }
  }
}

// Boehm's insertion: one more row, and the curve keeps its shape. Adding 0.5 to the cubic knots 0
// 0 0 0 1 1 1 1 makes each of the three new rows the midpoint of two old neighbours.
void bspline::insert_once(double t) {
  int const span = find_knot_span(knots_, degree_, t, 0);
  coefficients_.insert(coefficients_.begin() + (span + 1) * width_, width_, 0.0);
  std::copy_n(row(span), width_, row(span + 1));
  // Going downwards leaves row i - 1 at its old value until it has been used. The knot itself goes
  // in last because the shares are taken from the old knots.
  for (int i = span; i > span - degree_; --i) {
    double const share = (t - knots_[i]) / (knots_[i + degree_] - knots_[i]);
    for (int c = 0; c < width_; ++c) row(i)[c] = share * row(i)[c] + (1.0 - share) * row(i - 1)[c];
  }
  knots_.insert(knots_.begin() + span + 1, t);
}

// Here wanted is the total number of copies, not the number to add, and it is limited to the
// degree. Parameters at or beyond the ends are ignored.
void bspline::insert_knot(double t, int wanted) {
  t = snapped_to_knot(*this, t);
  if (!(t > start() && t < end())) return;
  for (int held = multiplicity(t, 0.0); held < std::min(wanted, degree_); ++held) insert_once(t);
}

// Afterwards neighbouring Bezier pieces share their end row, so piece s starts at row s * degree.
// The ends already hold enough copies and are left alone.
void bspline::decompose() {
  for (double const knot : distinct_knots()) {
    for (int held = multiplicity(knot, 0.0); held < degree_; ++held) insert_once(knot);
  }
}

// Raises each Bezier piece, then takes out the knots that the continuity of the original leaves needless.
void bspline::elevate_degree(int degree) {
  if (degree > max_spline_degree) sys_error(SPLINE_BAD_DEGREE);
  while (degree_ < degree) {
    bspline pieces = *this;
    pieces.decompose();
    std::vector<double> const breaks = distinct_knots();
    bspline raised;
    raised.degree_ = degree_ + 1;
    raised.width_ = width_;
    raised.knots_.assign(raised.degree_ + 1, start());
    raised.coefficients_.assign(row(0), row(1));
    for (std::size_t s = 1; s < breaks.size(); ++s) {
      int const base = static_cast<int>(s - 1) * degree_;
      for (int i = 1; i <= raised.degree_; ++i) {
        // New point i is i / (n + 1) of old point i - 1 plus the rest of old point i, where n is
        // the old degree. At the last i the share is one, and the min keeps the read inside the
        // piece.
        double const share = static_cast<double>(i) / raised.degree_;
        double const* const before = pieces.row(base + i - 1);
        double const* const after = pieces.row(base + std::min(i, degree_));
        for (int c = 0; c < width_; ++c) raised.coefficients_.push_back(share * before[c] + (1.0 - share) * after[c]);
      }
      raised.knots_.insert(raised.knots_.end(), raised.degree_, breaks[s]);
    }
    raised.knots_.push_back(end());
    for (std::size_t s = 1; s + 1 < breaks.size(); ++s) {
      int last = find_knot_span(raised.knots_, raised.degree_, breaks[s], 0);
      // Raising the degree without losing smoothness needs one more copy of a knot than before. A
      // single knot of a cubic comes back four times at degree 4, and two copies are removed.
      for (int held = raised.degree_; held > multiplicity(breaks[s], 0.0) + 1; --held) {
        if (!raised.remove_once(last--, held, 1e-9)) break;
      }
    }
    *this = std::move(raised);
  }
}

// Undoes one insertion, working inwards from both sides; the two must agree where they meet.
bool bspline::remove_once(int last_index, int held, double tol) {
  double const t = knots_[last_index];
  int const first = last_index - degree_;
  int const last = last_index - held;
  std::vector<double> work(row(first - 1), row(last + 2));
  auto const at = [&](int i) { return work.data() + (i - first + 1) * width_; };
  auto const share = [&](int i) { return (t - knots_[i]) / (knots_[i + degree_ + 1] - knots_[i]); };
  int i = first;
  int j = last;
  // Solves the insertion formula backwards for the old rows, from the left for i and from the
  // right for j, into work so that the current rows stay readable.
  for (; i < j; ++i, --j) {
    for (int c = 0; c < width_; ++c) {
      at(i)[c] = (row(i)[c] - (1.0 - share(i)) * at(i - 1)[c]) / share(i);
      at(j)[c] = (row(j)[c] - share(j) * at(j + 1)[c]) / (1.0 - share(j));
    }
  }
  // With an even number of rows both sides yield the same row and must agree. With an odd number
  // the middle row must be the blend of its neighbours: for knots 0, 1 held three times, and 3 in
  // a cubic, 2/3 of the left and 1/3 of the right.
  for (int c = 0; c < width_; ++c) {
    double const gap =
        i > j ? at(i)[c] - at(j)[c] : row(i)[c] - share(i) * at(i + 1)[c] - (1.0 - share(i)) * at(i - 1)[c];
    if (!(std::abs(gap) <= tol)) return false;
  }
  std::copy(work.begin(), work.end(), row(first - 1));
  coefficients_.erase(coefficients_.begin() + i * width_, coefficients_.begin() + (i + 1) * width_);
  knots_.erase(knots_.begin() + last_index);
  return true;
}

// Takes out copies of inner knots one at a time while the coefficients and the sampled values stay
// within tol; the first failure ends the work at that knot.
void bspline::remove_knots(double tol) {
  std::vector<double> const breaks = distinct_knots();
  // The errors of neighbouring removals add up, so each is checked against the original too.
  bspline const original = *this;
  std::vector<double> was(width_), now(width_);
  auto const faithful = [&](double from, double to) {
    constexpr int samples = 16;
    for (int s = 1; s < samples; ++s) {
      double const t = from + (to - from) * s / samples;
      original.evaluate(t, 0, was.data());
      evaluate(t, 0, now.data());
      for (int c = 0; c < width_; ++c) {
        if (std::abs(was[c] - now[c]) > tol) return false;
      }
    }
    return true;
  };
  for (std::size_t s = 1; s + 1 < breaks.size(); ++s) {
    for (int held = multiplicity(breaks[s], 0.0); held > 0; --held) {
      int const last = find_knot_span(knots_, degree_, breaks[s], 0);
      bspline before = *this;
      if (!remove_once(last, held, tol)) break;
      // The two knots bound the stretch that the changed rows influence, so nothing outside it
      // needs sampling. They come from the copy because the removal has shifted the indices.
      if (!faithful(before.knots_[last - degree_], before.knots_[last - held + degree_ + 1])) {
        *this = std::move(before);
        break;
      }
    }
  }
}

// Clips the wanted range to the spline and fails if no overlap is left.
bspline bspline::subset(double from, double to) const {
  if (!(std::max(from, start()) < std::min(to, end()))) sys_error(SPLINE_EMPTY_RANGE);
  from = std::max(from, start());
  to = std::min(to, end());
  // Both ends move to nearby knots only if they stay apart; otherwise a very short range would
  // collapse.
  if (double const a = snapped_to_knot(*this, from), b = snapped_to_knot(*this, to); a < b) {
    from = a;
    to = b;
  }
  int const first = find_knot_span(knots_, degree_, from, 0) - degree_;
  // The last knot strictly below to begins the last span needed, so a cut on a knot does not drag
  // in the span after it.
  int const last = static_cast<int>(std::lower_bound(knots_.begin(), knots_.end(), to) - knots_.begin()) - 1;
  bspline part;
  part.degree_ = degree_;
  part.width_ = width_;
  part.knots_.assign(knots_.begin() + first, knots_.begin() + last + degree_ + 2);
  part.coefficients_.assign(row(first), row(last + 1));
  // The first pass clamps the start at from and reverses the piece. Reversal negates the knots, so
  // the end is then a start at -to, and the second reversal restores the direction.
  for (double const t : {from, -to}) {
    while (std::count(part.knots_.begin() + 1, part.knots_.end(), t) < degree_) part.insert_once(t);
    auto const surplus =
        std::upper_bound(part.knots_.begin(), part.knots_.end(), t) - part.knots_.begin() - degree_ - 1;
    part.knots_.erase(part.knots_.begin(), part.knots_.begin() + surplus);
    part.coefficients_.erase(part.coefficients_.begin(), part.coefficients_.begin() + surplus * width_);
    part.knots_.front() = t;
    part.reverse();
  }
  return part;
}

void bspline::reverse() {
  std::reverse(knots_.begin(), knots_.end());
  // Subtracting from 0.0 instead of negating turns a zero knot into 0.0 rather than -0.0.
  for (double& knot : knots_) knot = 0.0 - knot;
  for (int i = 0, j = count() - 1; i < j; ++i, --j) std::swap_ranges(row(i), row(i + 1), row(j));
}

void bspline::reparam(double from, double to) {
  if (!std::isfinite(from) || !std::isfinite(to) || from >= to) sys_error(SPLINE_EMPTY_RANGE);
  double const old_start = start();
  double const old_end = end();
  double const scale = (to - from) / (old_end - old_start);
  // The old end maps to exactly to, and the min stops rounding from lifting an inner knot above
  // it, so the knots stay sorted and the end keeps its copies.
  for (double& knot : knots_) knot = knot == old_end ? to : std::min(to, from + (knot - old_start) * scale);
}

void bspline::append(bspline next) {
  if (next.width_ != width_) sys_error(SPLINE_BAD_COUNT);
  // Raising does nothing when the degree is already reached, so the two calls bring both splines
  // to the higher degree.
  elevate_degree(next.degree_);
  next.elevate_degree(degree_);
  double const shift = end() - next.start();
  double* const joint = row(count() - 1);
  // The two end rows merge into their mean, so a small gap is shared between both sides. This
  // comes before the insertion, which may move the rows in memory.
  for (int c = 0; c < width_; ++c) joint[c] = 0.5 * (joint[c] + next.row(0)[c]);
  coefficients_.insert(coefficients_.end(), next.coefficients_.begin() + width_, next.coefficients_.end());
  // The joint is left with degree copies: cubic knots 0 0 0 0 1 1 1 1 followed by 0 0 0 0 2 2 2 2
  // become 0 0 0 0 1 1 1 3 3 3 3.
  knots_.pop_back();
  for (std::size_t i = degree_ + 1; i < next.knots_.size(); ++i) knots_.push_back(next.knots_[i] + shift);
}

// Brings both splines to one degree and gives each the inner knots of the other, without changing
// their shape. They should cover the same range, since insert_knot ignores knots outside it.
void make_compatible(bspline& a, bspline& b) {
  a.elevate_degree(b.degree());
  b.elevate_degree(a.degree());
  for (double const knot : a.distinct_knots()) b.insert_knot(knot, a.multiplicity(knot, 0.0));
  for (double const knot : b.distinct_knots()) a.insert_knot(knot, b.multiplicity(knot, 0.0));
}

}  // namespace qel
