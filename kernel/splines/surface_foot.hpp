// Newton descent to the foot of a point on anything that can be evaluated as a surface.
//
// Plain Newton steps would do on a gentle surface near its foot. Blends also have poles, sides without length, strips
// as narrow as a hair, saddles and tears, and points lie beyond their centres of curvature. Each guard below names the
// case that needs it.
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

// How the distance to the point changes beside a place on the surface, to second order. The step leads to where neither
// parameter is pulled any more.
struct foot_model {
  double pull[2];       // Along u and v, towards the point.
  double stiffness[2];  // How much of its own pull a step along u, or v, takes away.
  double coupling;      // How much it takes away of the other's.
  double metric[2];     // The stiffness that a plane would have.
  bool held[2];         // The parameter stays as it is.
  bool by_plane;        // The tangent plane stands in for the surface.

  // Whether each step squares the error.
  bool converges_fast() const {
    return !by_plane && !held[0] && !held[1] && stiffness[0] > 0.1 * metric[0] && stiffness[1] > 0.1 * metric[1] &&
           coupling * coupling < 0.9 * stiffness[0] * stiffness[1];
  }
};

// A saddle bends away from the point in one direction, in which the steps of the tangent plane are far too long, so
// that bend is added to its figures. It is that of the normal section: beside a pole the parameter lines bend far more
// than the surface.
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

template <class Evaluate>
class foot_search {
 public:
  foot_search(Evaluate const& evaluate, QELposition const& point, foot_limits const& limits, QELpar_pos const& start,
              QELvector (&d)[5])
      : evaluate_(evaluate),
        point_(point),
        limits_(limits),
        d_(d),
        x_{std::clamp<double>(start.u, limits.low[0], limits.high[0]),
           std::clamp<double>(start.v, limits.low[1], limits.high[1])},
        gap_(evaluate(place(), d) - point) {}

  QELpar_pos place() const { return {x_[0], x_[1]}; }

  // Returns whether the place came to rest.
  bool run() {
    constexpr int max_iterations = 50;
    constexpr double last_newton_step = 1e-7;  // The step after it would be lost in rounding.
    for (int iteration = 0; iteration < max_iterations; ++iteration) {
      foot_model const model = choose_model();
      step_to_least(model);
      QELvector const shift = d_[0] * step_[0] + d_[1] * step_[1];
      if (!std::isfinite(shift.len_sq())) return false;
      bool const cut_down = limit_step(model);
      if (shift.is_zero(100.0 * settled) || (shift.is_zero(last_newton_step) && model.converges_fast())) {
        move_to(stepped(1.0));
        return true;
      }
      switch (search_along(model, cut_down)) {
        case progress::going_on: break;
        // What is left may be no more than rounding.
        case progress::stuck: return shift.is_zero(1e4 * settled);
        case progress::hopeless: return false;
      }
    }
    return false;
  }

 private:
  enum class progress { going_on, stuck, hopeless };
  static constexpr double settled = 1e-11;  // a length

  foot_model choose_model() const {
    // Beside the short side of a patch Su and Sv are all but parallel, and still tell the way along it. This is the
    // square of the least angle between them that rounding leaves.
    constexpr double least_slant = 1e-13;
    foot_model m;
    for (int k = 0; k < 2; ++k) {
      m.metric[k] = d_[k].len_sq();
      m.pull[k] = -(gap_ % d_[k]);
    }
    for (int k = 0; k < 2; ++k) {
      // At a pole one parameter moves nothing.
      bool const at_pole = m.metric[k] <= 1e-24 * m.metric[1 - k];
      m.held[k] = at_pole || against_limit(k, m.pull[k]);
    }
    // At a centre of curvature the distance stays the same along the surface, and a step would have no end.
    m.stiffness[0] = std::max(m.metric[0] + gap_ % d_[2], 1e-3 * m.metric[0]);
    m.stiffness[1] = std::max(m.metric[1] + gap_ % d_[4], 1e-3 * m.metric[1]);
    m.coupling = d_[0] % d_[1] + gap_ % d_[3];
    // Beyond a centre of curvature the exact figures lead uphill; the tangent plane does not.
    m.by_plane = m.coupling * m.coupling >= (1.0 - least_slant) * m.stiffness[0] * m.stiffness[1];
    if (m.by_plane) {
      std::copy_n(m.metric, 2, m.stiffness);
      m.coupling = (1.0 - least_slant) * (d_[0] % d_[1]);
      if (plane_overshoots_ && !m.held[0] && !m.held[1]) bend_plane_away(d_, gap_, m.stiffness, m.coupling);
    }
    return m;
  }

  // Whether a parameter stands at a limit and would go on beyond it.
  bool against_limit(int k, double change) const {
    return (x_[k] <= limits_.low[k] && change < 0.0) || (x_[k] >= limits_.high[k] && change > 0.0);
  }

  void step_to_least(foot_model const& m) {
    for (int k = 0; k < 2; ++k) {
      step_[k] = m.held[k]       ? 0.0
                 : m.held[1 - k] ? m.pull[k] / m.stiffness[k]
                                 : (m.pull[k] * m.stiffness[1 - k] - m.pull[1 - k] * m.coupling) /
                                       (m.stiffness[0] * m.stiffness[1] - m.coupling * m.coupling);
    }
    // Where u and v are not square to each other, the way to the foot may lead over a limit that the pull itself leads
    // away from. The place then slides along it, as if that parameter were held.
    for (int k = 0; k < 2; ++k) {
      if (!against_limit(k, step_[k])) continue;
      step_[k] = 0.0;
      step_[1 - k] = m.held[1 - k] ? 0.0 : m.pull[1 - k] / (m.by_plane ? m.metric : m.stiffness)[1 - k];
    }
  }

  // Returns whether the step was too long. Where the surface is all but a line, the parameter across it races, and must
  // not hold up the one along it: that one takes what is then its best step.
  bool limit_step(foot_model const& m) {
    double const length[2] = {std::abs(step_[0]), std::abs(step_[1])};
    if (length[0] <= limits_.max_step[0] && length[1] <= limits_.max_step[1]) return false;
    int const farther = length[0] / limits_.max_step[0] < length[1] / limits_.max_step[1] ? 1 : 0;
    step_[farther] = std::copysign(limits_.max_step[farther], step_[farther]);
    int const other = 1 - farther;
    if (step_[other] != 0.0) {
      double const best = (m.pull[other] - m.coupling * step_[farther]) / m.stiffness[other];
      step_[other] = std::clamp(best, -limits_.max_step[other], limits_.max_step[other]);
    }
    return true;
  }

  QELpar_pos stepped(double share) const {
    return QELpar_pos(std::clamp(x_[0] + share * step_[0], limits_.low[0], limits_.high[0]),
                      std::clamp(x_[1] + share * step_[1], limits_.low[1], limits_.high[1]));
  }

  void move_to(QELpar_pos const& place) {
    x_[0] = place.u;
    x_[1] = place.v;
  }

  // Takes the step, or as much of it as leads no farther from the point.
  progress search_along(foot_model const& model, bool cut_down) {
    constexpr int max_halvings = 12, most_fruitless = 2, most_leaps = 3;
    constexpr double least_leap = 1e-3, kept_by_leap = 0.9;  // a length, and the share of it that half the step leaps
    constexpr double far_too_long = 0.125;                   // the share of a step that could be taken
    constexpr double relative_noise = 1e-14;
    // Far from the origin, rounding outweighs what the last steps gain.
    double const noise = settled + relative_noise * point_.from_origin().len(), before = gap_.len();
    double const allowed = before + noise;
    QELvector const from = gap_;
    double share = 1.0, last_move = foot_limits::none;
    int leaps = 0;
    for (int halvings = 0; !((gap_ = evaluate_(stepped(share), d_) - point_).len() <= allowed); share *= 0.5) {
      if (++halvings > max_halvings) return progress::stuck;
      // Half the step goes about half as far, unless there is a tear on the way. Creeping up to one gains nothing.
      double const move = (gap_ - from).len();
      leaps = move > least_leap && move > kept_by_leap * last_move ? leaps + 1 : 0;
      if (leaps == most_leaps) return progress::hopeless;
      last_move = move;
    }
    move_to(stepped(share));
    plane_overshoots_ = plane_overshoots_ || (model.by_plane && share <= far_too_long);
    // Where the derivatives are unsure, as at a pole, cut-down steps would dither to the last iteration.
    if (share < 1.0 && gap_.len() > before - noise && ++fruitless_ > most_fruitless) return progress::stuck;
    // Beside a narrow strip the foot may lie hundreds of its widths away, where it is of no use.
    strides_ = cut_down && share == 1.0 ? strides_ + 1 : 0;
    return strides_ == limits_.most_strides ? progress::hopeless : progress::going_on;
  }

  Evaluate const& evaluate_;
  QELposition const& point_;
  foot_limits const& limits_;
  QELvector (&d_)[5];
  double x_[2];
  QELvector gap_;  // From the point to the place.
  double step_[2] = {0.0, 0.0};
  int fruitless_ = 0;
  int strides_ = 0;
  bool plane_overshoots_ = false;
};

// `evaluate(uv, d)` returns the point and writes Su, Sv, Suu, Suv and Svv. The distance never grows, and a parameter
// that reaches a limit slides along it. Returns whether uv came to rest, which it does not where the surface is torn.
// `d` is left as the last evaluation wrote it.
template <class Evaluate>
bool relax_to_foot(Evaluate const& evaluate, QELposition const& point, foot_limits const& limits, QELpar_pos& uv,
                   QELvector (&d)[5]) {
  foot_search search(evaluate, point, limits, uv, d);
  bool const at_rest = search.run();
  uv = search.place();
  return at_rest;
}

template <class Evaluate>
bool relax_to_foot(Evaluate const& evaluate, QELposition const& point, foot_limits const& limits, QELpar_pos& uv) {
  QELvector d[5];
  return relax_to_foot(evaluate, point, limits, uv, d);
}

}  // namespace qel
