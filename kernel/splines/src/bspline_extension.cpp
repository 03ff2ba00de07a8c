// Continuing a spline past an end.
//
// The end span's own polynomial is the best continuation, being what evaluation beyond the end gives, but it soon runs
// wild. Failing that comes its parabola, and last a straight run from wherever the parabola had to stop.
#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "kernel/splines/bspline.hpp"

namespace qel {

namespace {

constexpr int max_halvings = 12;
constexpr double least_weight_ratio = 0.25;
constexpr double least_advance = 0.2;  // of a control leg, along the first one and relative to it
constexpr double most_stretch = 4.0;

// The Taylor polynomial of the given order at the end, as a Bezier piece of the spline's degree.
bspline taylor_piece(bspline const& spline, int order, double length) {
  int const degree = spline.degree();
  int const width = spline.width();
  order = std::min({order, degree, max_spline_derivative});
  std::vector<double> derivatives((order + 1) * width);
  spline.evaluate(spline.end(), order, derivatives.data(), -1);
  std::vector<double> rows((degree + 1) * width, 0.0);
  for (int i = 0; i <= degree; ++i) {
    double factor = 1.0;
    for (int k = 0; k <= std::min(i, order); ++k) {
      for (int c = 0; c < width; ++c) rows[i * width + c] += factor * derivatives[k * width + c];
      if (k < degree) factor *= length * (i - k) / ((degree - k) * (k + 1.0));
    }
  }
  std::vector<double> knots(degree + 1, spline.end());
  knots.resize(2 * degree + 2, spline.end() + length);
  return bspline(degree, width, std::move(knots), std::move(rows));
}

// Whether no weight after a row is much less than that row's.
bool keeps_weights(bspline const& spline, int first, int dimension) {
  for (int c = dimension; c < spline.width(); c += dimension + 1) {
    for (int i = first + 1; i < spline.count(); ++i) {
      if (spline.row(i)[c] < least_weight_ratio * spline.row(first)[c]) return false;
    }
  }
  return true;
}

// Whether every control polygon of a piece keeps its weights and goes on roughly as it set out.
bool tame(bspline const& piece, int dimension, bool rational) {
  if (rational && !keeps_weights(piece, 0, dimension)) return false;
  int const stride = dimension + (rational ? 1 : 0);
  for (int offset = 0; offset < piece.width(); offset += stride) {
    auto const weight = [&](int i) { return rational ? piece.row(i)[offset + dimension] : 1.0; };
    auto const leg = [&](int i, int c) {
      return piece.row(i + 1)[offset + c] / weight(i + 1) - piece.row(i)[offset + c] / weight(i);
    };
    for (int i = 1; i + 1 < piece.count(); ++i) {
      double first = 0.0, along = 0.0, own = 0.0;
      for (int c = 0; c < dimension; ++c) {
        first += leg(0, c) * leg(0, c);
        along += leg(0, c) * leg(i, c);
        own += leg(i, c) * leg(i, c);
      }
      if (own < 1e-24) continue;
      if (along < least_advance * first || own > most_stretch * most_stretch * first) return false;
    }
  }
  return true;
}

std::optional<bspline> longest_tame_piece(bspline const& spline, int order, double length, int halvings, int dimension,
                                          bool rational) {
  for (int i = 0; i <= halvings && length > spline_knot_tolerance; ++i, length *= 0.5) {
    bspline piece = taylor_piece(spline, order, length);
    if (tame(piece, dimension, rational)) return piece;
  }
  return std::nullopt;
}

// A long way beyond a short span, rounding would grow too much.
bool can_lengthen_last_span(bspline const& spline, double t) {
  constexpr double most_growth = 1e3;
  double const last_knot = spline.knots()[spline.count() - 1];
  return std::pow((t - last_knot) / (spline.end() - last_knot), spline.degree()) < most_growth;
}

// Its polynomial goes on without a joint. A short piece of its own would have derivatives too poor to go on from.
bspline with_longer_last_span(bspline spline, double t) {
  int const degree = spline.degree(), last = spline.count() - 1;
  std::vector<double> knots = spline.knots();
  double const growth = t - spline.end();
  for (int round = 1; round <= degree; ++round) {
    for (int i = last; i >= last - degree + round; --i) {
      double const share = growth / (spline.end() - knots[i]);
      for (int c = 0; c < spline.width(); ++c) spline.row(i)[c] += share * (spline.row(i)[c] - spline.row(i - 1)[c]);
    }
  }
  std::fill(knots.end() - degree - 1, knots.end(), t);
  return bspline(degree, spline.width(), std::move(knots), spline.coefficients());
}

// A conic's parameter is infinite half way round from where it runs fastest. Short of that it hardly moves any more,
// and whatever follows it there is lost. How far it goes that is osculated at the end.
double farthest_round_conic(bspline const& spline, double t, int dimension) {
  constexpr double most_slowing = 16.0;  // 150 degrees round; the speed goes down as the weight goes up
  int const width = spline.width();
  std::vector<double> derivatives(3 * width);
  spline.evaluate(spline.end(), std::min(2, spline.degree()), derivatives.data(), -1);
  double reach = t - spline.end();
  for (int c = dimension; c < width; c += dimension + 1) {
    double const rate = derivatives[width + c], bend = 0.5 * derivatives[2 * width + c];
    auto const growth = [&](double x) { return x * (rate + x * bend); };
    double const fastest = bend > 0.0 ? std::clamp(-0.5 * rate / bend, spline.start() - spline.end(), 0.0) : 0.0;
    double const room = (most_slowing - 1.0) * derivatives[c] + most_slowing * growth(fastest);
    if (room <= 0.0) return spline.end();
    if (growth(reach) > room) reach = 2.0 * room / (rate + std::sqrt(rate * rate + 4.0 * bend * room));
  }
  return spline.end() + reach;
}

}  // namespace

void bspline::extend_to(double t, int dimension, bool rational) {
  if (t < start()) {
    reverse();
    extend_to(-t, dimension, rational);
    reverse();
    return;
  }
  if (rational) t = farthest_round_conic(*this, t, dimension);
  for (auto const& [order, halvings] :
       {std::pair(degree_, 0), std::pair(2, max_halvings), std::pair(1, max_halvings)}) {
    std::optional<bspline> piece = longest_tame_piece(*this, order, t - end(), halvings, dimension, rational);
    if (!piece) continue;
    if (std::abs(piece->end() - t) < spline_knot_tolerance) piece->reparam(end(), t);
    if (order == degree_ && can_lengthen_last_span(*this, piece->end())) {
      bspline longer = with_longer_last_span(*this, piece->end());
      if (!rational || keeps_weights(longer, longer.count() - degree_ - 1, dimension)) {
        *this = std::move(longer);
        continue;
      }
    }
    append(std::move(*piece));
  }
}

}  // namespace qel
