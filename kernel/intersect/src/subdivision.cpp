/*
 * Cuts curves and surfaces into pieces that turn little, and puts a box round each piece. Breaks
 * start evenly spaced, gain the knots of a spline, and are then halved until the tangents at the
 * ends and middle of each piece nearly agree or a depth limit is reached. The boxes are built from
 * points at the breaks alone, so they rely on that refinement to bound how far a piece can stray
 * between them.
 */
#include "kernel/intersect/src/subdivision.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {

namespace {

// Each half of a piece turns by less than 0.3 radians, so the piece strays from its chord by less than a tenth of it.
constexpr double flat_half_cosine = 0.955;
constexpr double bulge_fraction = 0.1;
// One coarse interval can therefore give at most 2^8 = 256 pieces, even at a cusp where the
// tangents never come to agree.
constexpr int max_halvings = 8;
// Limits both how often a periodic knot is repeated and how many arcs an ellipse starts with.
constexpr int max_turns = 4;
constexpr double least_piece_fraction = 1e-6;

bool turns_little(QELvector const& a, QELvector const& b) {
  // Comparing products avoids a division, and a zero tangent passes as turning little, so a
  // degenerate point does not force halving.
  return dot(a, b) >= flat_half_cosine * std::sqrt(a.len_sq() * b.len_sq());
}

std::vector<double> even_breaks(QELinterval const& range, int count) {
  std::vector<double> breaks(count + 1);
  for (int i = 0; i <= count; ++i) breaks[i] = range.interpolate(static_cast<double>(i) / count);
  return breaks;
}

void add_knots(std::vector<double>& breaks, std::vector<double> const& knots, double sense, double period) {
  QELinterval const range(breaks.front(), breaks.back());
  double const least = least_piece_fraction * range.length();
  for (double knot : knots) {
    double t = sense * knot;
    // Brings the knot to its first repeat at or after the start of the range. A knot at 9 with
    // period 4, on a range from 0 to 10, becomes 9 + 4 * ceil(-2.25) = 1, and the loop then adds
    // 1, 5 and 9.
    if (period > 0.0) t += period * std::ceil((range.start_pt() - t) / period);
    for (int turn = 0; turn < (period > 0.0 ? max_turns : 1); ++turn, t += period) {
      // Knots close to an end are left out. Of two breaks that nearly coincide the lower is kept
      // below, so a knot just before the end of the range would otherwise displace that end.
      if (range.contains(t, -2.0 * least)) breaks.push_back(t);
    }
  }
  std::ranges::sort(breaks);
  breaks.erase(std::unique(breaks.begin(), breaks.end(), [&](double a, double b) { return b - a < least; }),
               breaks.end());
}

// `tangents(t)` gives an array of tangents, all of which must turn little.
template <class Tangents>
std::vector<double> refine(std::vector<double> const& coarse, Tangents const& tangents) {
  std::vector<double> breaks{coarse.front()};
  // Tangents already found are handed down, so each halving evaluates only its middle. The middle
  // is compared with both ends because the ends alone can agree on a piece that bends away and
  // back.
  auto halve = [&](auto& self, double a, auto const& at_a, double b, auto const& at_b, int depth) -> void {
    double const middle = 0.5 * (a + b);
    auto const at_middle = tangents(middle);
    if (depth == max_halvings ||
        (std::ranges::equal(at_a, at_middle, turns_little) && std::ranges::equal(at_middle, at_b, turns_little))) {
      breaks.push_back(b);
      return;
    }
    self(self, a, at_a, middle, at_middle, depth + 1);
    self(self, middle, at_middle, b, at_b, depth + 1);
  };
  auto previous = tangents(coarse.front());
  for (std::size_t i = 1; i < coarse.size(); ++i) {
    auto const current = tangents(coarse[i]);
    halve(halve, coarse[i - 1], previous, coarse[i], current, 0);
    previous = current;
  }
  return breaks;
}

}  // namespace

std::vector<double> curve_breaks(curve const& path, QELinterval const& range) {
  // A circle cut at this step turns by 0.275 radians in each half piece, whose cosine of 0.962
  // already passes the test for flatness. A full circle gives ceil(6.283 / 0.55) = 12 pieces.
  constexpr double arc_step = 0.55;
  if (CUR_is_straight(path) || range.length() <= 0.0) return {range.start_pt(), range.end_pt()};
  double const arcs = std::ceil(std::min(range.length(), max_turns * QEL_TWO_PI) / arc_step);
  std::vector<double> coarse = even_breaks(range, CUR_is_ellipse(path) ? static_cast<int>(arcs) : 2);
  if (CUR_is_ellipse(path)) {
    // Only a circle turns evenly with its parameter. Other ellipses, and circles whose count of
    // arcs was capped, go on to be refined.
    if (as<ellipse>(path).circular() && range.length() <= max_turns * QEL_TWO_PI) return coarse;
  } else if (CUR_is_intcurve(path)) {
    auto const& spline_curve = as<intcurve>(path);
    // A reversed curve runs over its spline with negated parameters, so knots and evaluations both
    // need this sign.
    double const sense = spline_curve.reversed() ? -1.0 : 1.0;
    add_knots(coarse, spline_curve.cur()->spline().distinct_knots(), sense, path.natural_period());
    // The approximation turns as the curve does, and is far cheaper.
    if (path.natural_period() > 0.0 || path.natural_range() >> range) {
      // The derivative is not negated for a reversed curve. That does no harm, because only the
      // angle between two such derivatives is used.
      return refine(coarse, [&](double t) { return std::array{spline_curve.cur()->derivative(sense * t)}; });
    }
  }
  return refine(coarse, [&](double t) { return std::array{path.eval_deriv(t)}; });
}

std::vector<double> surface_breaks(surface const& shape, QELpar_box const& range, int direction) {
  std::vector<double> coarse = even_breaks(range.range(direction), shape.closed(direction) ? 4 : 2);
  if (auto const* exact = spl_sur_of<exact_spl_sur>(shape)) {
    add_knots(coarse, exact->approximation().distinct_knots(static_cast<spline_direction>(direction)), 1.0,
              shape.natural_period(direction));
  }
  // The breaks must suit the whole width of the surface, so tangents are taken along three lines
  // across it and a piece is halved if it turns too much on any of them. The outer lines keep off
  // the edges, where a derivative can vanish, as at a pole.
  return refine(coarse, [&](double t) {
    constexpr std::array across{0.05, 0.5, 0.95};
    std::array<QELvector, across.size()> tangents;
    for (std::size_t line = 0; line < across.size(); ++line) {
      QELpar_pos uv;
      uv[direction] = t;
      uv[1 - direction] = range.range(1 - direction).interpolate(across[line]);
      QELvector derivatives[2];
      shape.evaluate(uv, 1, derivatives);
      tangents[line] = derivatives[direction];
    }
    return tangents;
  });
}

QELbox box_of_flat_stretch(QELposition const& start, QELposition const& end) {
  // The margin is a tenth of the chord on every side, so a stretch along an axis still gets a box
  // with thickness.
  return enlarge_box(QELbox(start, end), bulge_fraction * distance(start, end));
}

// Neighbouring pieces share the point at their break, which is evaluated once.
std::vector<flat_piece> flat_pieces(curve const& path, QELinterval const& range) {
  std::vector<double> const breaks = curve_breaks(path, range);
  std::vector<flat_piece> pieces;
  QELposition start = path.eval_position(breaks.front());
  for (std::size_t i = 1; i < breaks.size(); ++i) {
    QELposition const end = path.eval_position(breaks[i]);
    pieces.push_back({box_of_flat_stretch(start, end), {0.5 * (breaks[i - 1] + breaks[i]), 0.0}});
    start = end;
  }
  return pieces;
}

// Works through the grid one row of constant u at a time, keeping only the row before. With m
// breaks in u and n in v it gives (m - 1)(n - 1) pieces, v running fastest.
std::vector<flat_piece> flat_pieces(surface const& shape, QELpar_box const& range) {
  std::vector<double> const us = surface_breaks(shape, range, u_direction);
  std::vector<double> const vs = surface_breaks(shape, range, v_direction);
  std::vector<flat_piece> pieces;
  std::vector<QELposition> previous;
  for (std::size_t i = 0; i < us.size(); ++i) {
    std::vector<QELposition> row;
    for (double v : vs) row.push_back(shape.eval_position({us[i], v}));
    // The first row has no row before it, so it makes no pieces.
    for (std::size_t j = 1; i > 0 && j < vs.size(); ++j) {
      // The boxes on the two diagonals together hold all four corners.
      QELbox const corners = QELbox(previous[j - 1], row[j]) | QELbox(previous[j], row[j - 1]);
      pieces.push_back({enlarge_box(corners, bulge_fraction * corners.diagonal()),
                        {0.5 * (us[i - 1] + us[i]), 0.5 * (vs[j - 1] + vs[j])}});
    }
    previous = std::move(row);
  }
  return pieces;
}

}  // namespace qel
