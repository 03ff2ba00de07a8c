// Newton descent to the foot of a point on anything that can be evaluated as a surface.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "kernel/base/counted_scope.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

// Indexed 0 for u and 1 for v.
struct foot_limits {
  static constexpr double none = std::numeric_limits<double>::infinity();

  foot_limits() = default;
  // With steps of no more than a quarter of the surface's own range.
  foot_limits(QELpar_box const& bounds, QELpar_box const& own) {
    for (int const d : {0, 1}) {
      low[d] = bounds.range(d).start_pt();
      high[d] = bounds.range(d).end_pt();
      if (own.range(d).length() > 0.0) max_step[d] = 0.25 * own.range(d).length();
    }
  }

  double low[2] = {-none, -none};
  double high[2] = {none, none};
  double max_step[2] = {none, none};
  int most_strides = std::numeric_limits<int>::max();  // In a row, each as long as allowed.
};

// One lives where a foot far beyond the edges is of no use. It is not followed there: beside a narrow strip it may be
// hundreds of its widths away.
class near_feet_only : public counted_scope<near_feet_only> {};

// Comes with the figures of the tangent plane. A saddle bends away from the point in one direction, in which the
// plane's steps are far too long, so that bend is added. It is that of the normal section: beside a pole the parameter
// lines bend far more than the surface.
inline void bend_plane_away(QELvector const (&d)[5], QELvector const& gap, double (&stiffness)[2], double& coupling) {
  QELvector const across = cross(d[0], d[1]);
  QELvector const height = ((gap % across) / across.len_sq()) * across;
  double const bend[3] = {height % d[2], height % d[4], height % d[3]};
  // The principal bends are the roots of determinant x^2 - 2 half_sum x + product.
  double const determinant = stiffness[0] * stiffness[1] - coupling * coupling;
  double const half_sum = 0.5 * (stiffness[0] * bend[1] + stiffness[1] * bend[0]) - coupling * bend[2];
  double const product = bend[0] * bend[1] - bend[2] * bend[2];
  double const root = std::sqrt(std::max(half_sum * half_sum - determinant * product, 0.0));
  double const away = (half_sum + root) / determinant, towards = (half_sum - root) / determinant;
  if (!(away > 0.0 && towards < 0.0 && std::isfinite(away - towards))) return;
  double const share = away / (away - towards);
  for (int k = 0; k < 2; ++k) stiffness[k] += share * (bend[k] - towards * stiffness[k]);
  coupling += share * (bend[2] - towards * coupling);
}

// `evaluate(uv, d)` returns the point and writes Su, Sv, Suu, Suv and Svv. The distance never grows, and a parameter
// that reaches a limit slides along it. Returns whether uv came to rest, which it does not where the surface is torn.
// `d` is left as the last evaluation wrote it.
template <class Evaluate>
bool relax_to_foot(Evaluate const& evaluate, QELposition const& point, foot_limits const& limits, QELpar_pos& uv,
                   QELvector (&d)[5]) {
  constexpr int max_iterations = 50;
  constexpr int max_halvings = 12;
  constexpr int most_fruitless = 2;
  constexpr double settled = 1e-11;          // a length
  constexpr double last_newton_step = 1e-7;  // The step after it would be lost in rounding.
  constexpr double relative_noise = 1e-14;
  // Beside the short side of a patch Su and Sv are all but parallel, and still tell the way along it. This is the
  // square of the least angle between them that rounding leaves.
  constexpr double least_slant = 1e-13;
  constexpr int most_leaps = 3;
  constexpr double far_too_long = 0.125;                   // the share of a step that could be taken
  constexpr double least_leap = 1e-3, kept_by_leap = 0.9;  // a length, and the share of it that half the step leaps
  double x[2] = {std::clamp<double>(uv.u, limits.low[0], limits.high[0]),
                 std::clamp<double>(uv.v, limits.low[1], limits.high[1])};
  int fruitless = 0, strides = 0;
  bool plane_overshoots = false;
  QELvector gap = evaluate(QELpar_pos(x[0], x[1]), d) - point;
  for (int iteration = 0; iteration < max_iterations; ++iteration) {
    uv = QELpar_pos(x[0], x[1]);
    double const metric[2] = {d[0].len_sq(), d[1].len_sq()};
    double const pull[2] = {-(gap % d[0]), -(gap % d[1])};
    bool held[2];
    for (int k = 0; k < 2; ++k) {
      held[k] = metric[k] <= 1e-24 * metric[1 - k] || (x[k] <= limits.low[k] && pull[k] < 0.0) ||
                (x[k] >= limits.high[k] && pull[k] > 0.0);
    }
    double stiffness[2] = {std::max(metric[0] + gap % d[2], 1e-3 * metric[0]),
                           std::max(metric[1] + gap % d[4], 1e-3 * metric[1])};
    double coupling = d[0] % d[1] + gap % d[3];
    bool const quadratic = !held[0] && !held[1] && stiffness[0] > 0.1 * metric[0] && stiffness[1] > 0.1 * metric[1] &&
                           coupling * coupling < 0.9 * stiffness[0] * stiffness[1];
    bool const uphill = coupling * coupling >= (1.0 - least_slant) * stiffness[0] * stiffness[1];
    if (uphill) {
      // Beyond a centre of curvature the Hessian leads uphill; the tangent plane does not.
      std::copy_n(metric, 2, stiffness);
      coupling = (1.0 - least_slant) * (d[0] % d[1]);
      if (plane_overshoots && !held[0] && !held[1]) bend_plane_away(d, gap, stiffness, coupling);
    }
    double step[2] = {0.0, 0.0};
    for (int k = 0; k < 2; ++k) {
      if (held[k]) continue;
      step[k] = held[1 - k] ? pull[k] / stiffness[k]
                            : (pull[k] * stiffness[1 - k] - pull[1 - k] * coupling) /
                                  (stiffness[0] * stiffness[1] - coupling * coupling);
    }
    for (int k = 0; k < 2; ++k) {
      if ((x[k] <= limits.low[k] && step[k] < 0.0) || (x[k] >= limits.high[k] && step[k] > 0.0)) {
        step[k] = 0.0;
        step[1 - k] = held[1 - k] ? 0.0 : pull[1 - k] / (uphill ? metric : stiffness)[1 - k];
      }
    }
    QELvector const shift = d[0] * step[0] + d[1] * step[1];
    if (!std::isfinite(shift.len_sq())) return false;
    // Where the surface is all but a line the parameter across it races, and must not hold up the one along it.
    auto const excess = [&](int k) { return std::abs(step[k]) / limits.max_step[k]; };
    int const farther = excess(0) < excess(1) ? 1 : 0;
    bool const cut_down = excess(farther) > 1.0;
    if (cut_down) {
      step[farther] = std::copysign(limits.max_step[farther], step[farther]);
      int const other = 1 - farther;
      if (step[other] != 0.0) {
        double const best = (pull[other] - coupling * step[farther]) / stiffness[other];
        step[other] = std::clamp(best, -limits.max_step[other], limits.max_step[other]);
      }
    }
    double share = 1.0;
    auto const trial = [&] {
      return QELpar_pos(std::clamp(x[0] + share * step[0], limits.low[0], limits.high[0]),
                        std::clamp(x[1] + share * step[1], limits.low[1], limits.high[1]));
    };
    if (shift.is_zero(quadratic ? last_newton_step : 100.0 * settled)) {
      uv = trial();
      return true;
    }
    // Far from the origin, rounding outweighs what the last steps gain.
    double const noise = settled + relative_noise * point.from_origin().len(), before = gap.len();
    double const allowed = before + noise;
    QELvector const from = gap;
    int leaps = 0;
    double last_move = foot_limits::none;
    for (int halvings = 0; !((gap = evaluate(trial(), d) - point).len() <= allowed); share *= 0.5) {
      if (++halvings > max_halvings) return shift.is_zero(1e4 * settled);
      // Half the step goes about half as far, unless there is a tear on the way. Creeping up to one gains nothing.
      double const move = (gap - from).len();
      leaps = move > least_leap && move > kept_by_leap * last_move ? leaps + 1 : 0;
      if (leaps == most_leaps) return false;
      last_move = move;
    }
    plane_overshoots = plane_overshoots || (uphill && share <= far_too_long);
    uv = trial();
    // Where the derivatives are unsure, as at a pole, cut-down steps would dither to the last iteration.
    if (share < 1.0 && gap.len() > before - noise && ++fruitless > most_fruitless) return shift.is_zero(1e4 * settled);
    strides = cut_down && share == 1.0 ? strides + 1 : 0;
    if (strides == limits.most_strides) return false;
    x[0] = uv.u;
    x[1] = uv.v;
  }
  return false;
}

template <class Evaluate>
bool relax_to_foot(Evaluate const& evaluate, QELposition const& point, foot_limits const& limits, QELpar_pos& uv) {
  QELvector d[5];
  return relax_to_foot(evaluate, point, limits, uv, d);
}

}  // namespace qel
