/*
 * Finds where along a coedge a point raised by a height from the face lies at a given radius from
 * another curve. Newton's method moves two parameters, t on the coedge and s on the other curve,
 * until the line between the two points is square to the curve and has the right length. Where the
 * two equations cannot be solved together, one parameter is moved alone. An empty answer means
 * that the search broke down, left the coedge too often or ran out of steps.
 */
#include "blnd/blend_attrib_concurrent/coedge_intercept.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/linear_solve.hpp"
#include "kernel/numerics/svec.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Where both parameters change the two conditions alike, one of them is moved alone, to meet the first condition that
// is not met. False where neither helps.
bool step_alone(std::array<double, 4> const& matrix, std::array<double, 2> const& missing,
                std::array<double, 2>& step) {
  // The distance has precedence, and squareness is taken when the distance is already met.
  int const row = std::abs(missing[0]) >= QELresnor ? 0 : 1;
  // Moves the parameter with the stronger effect. With a first row of 2 and 0 and 0.5 missing, t
  // moves by 0.25 and s stays.
  int const moved = std::abs(matrix[2 * row + 1]) >= std::abs(matrix[2 * row]) ? 1 : 0;
  double const rate = matrix[2 * row + moved];
  // Written as a negation so that a NaN is refused too.
  if (!(std::abs(rate) > QELresnor)) return false;
  step = {};
  step[moved] = missing[row] / rate;
  return true;
}

}  // namespace

std::optional<coedge_intercept> iterate_to_coed_intercept(COEDGE const* coedge, double from,
                                                          BOUNDED_SURFACE const* face, curve const& other,
                                                          double height, double radius) {
  constexpr int most_steps = 50;
  constexpr int most_excursions = 3;
  constexpr double longest_step = 0.25;  // as shares of the coedge
  constexpr double run_out = 0.2;
  if (!coedge || !coedge->edge() || !coedge->edge()->geometry() || !face) return std::nullopt;
  EDGE const* const edge = coedge->edge();
  relative_sense const sense = edge->sense() == coedge->sense() ? FORWARD : REVERSED;
  // The curve is turned to run with the coedge, so that t can be used on both.
  std::unique_ptr<curve> const path = edge->geometry()->trans_curve(NULL_REF, sense);
  QELinterval const range = coedge->param_range();
  // The search may overshoot for a while. A range from 0 to 10 is let out to -2 and 12.
  QELinterval const reach(range.start_pt() - run_out * range.length(), range.end_pt() + run_out * range.length());

  double t = from;
  SVEC spring(face, coedge_param_uv(coedge, t));
  // The parameters from the coedge are a first guess, which relax brings to the point on the edge.
  spring.relax(path->eval_position(t));
  double s = other.param(spring.P() + height * spring.N());
  std::array<double, 2> step = {};
  int excursions = 0;
  for (int i = 0; i < most_steps; ++i) {
    QELvector along_edge[1], along_other[2];
    path->evaluate(t, along_edge);
    QELvector const apart = spring.P() + height * spring.N() - other.evaluate(s, along_other);
    QELvector const &tangent = along_other[0], &bend = along_other[1];
    double const out_of_plane = apart % tangent;
    double const too_far = apart.len() - radius;
    // The last step must be small as well. It starts at zero, so a start that already fits is
    // accepted at once.
    if (std::abs(out_of_plane) < QELresnor * std::max(1.0, tangent.len()) && std::abs(too_far) < QELresnor &&
        std::max(std::abs(step[0]), std::abs(step[1])) < QELresabs) {
      if (edge->periodic()) t = map_param_into_interval(range, t);
      // The last member tells whether t is on the coedge itself or on its continuation.
      return coedge_intercept{t, spring.uv(), s, range >> t};
    }
    // Both cases would spoil the derivatives below, which divide by the distance and need a
    // regular surface.
    if (spring.singular() || !(apart.len() > QELresabs)) return std::nullopt;
    QELpar_vec const rate = spring.direction(along_edge[0]);
    // The chain rule: how the raised point moves with t, with the turning of the normal included.
    QELvector const centre_rate =
        rate.du * (spring.Pu() + height * spring.Nu()) + rate.dv * (spring.Pv() + height * spring.Nv());
    // The rows are the rates of the distance and of apart % tangent, the columns those by t and by
    // s.
    std::array<double, 4> const matrix = {apart % centre_rate / apart.len(), -out_of_plane / apart.len(),
                                          centre_rate % tangent, apart % bend - tangent.len_sq()};
    std::array<double, 2> const missing = {-too_far, -out_of_plane};
    // Solved on a copy, with the right-hand side in step, so that step_alone still has the matrix
    // and missing as they were.
    std::array<double, 4> solved = matrix;
    step = missing;
    if (!solve_linear_system(solved, step) && !step_alone(matrix, missing, step)) return std::nullopt;
    double const limit = longest_step * range.length();
    // Limits t to a quarter of the coedge at a time, as a nearly singular matrix can throw it far
    // off. The step in s is not limited.
    step[0] = std::clamp(step[0], -limit, limit);
    t += step[0];
    s += step[1];
    // Excursions are counted over the whole search, and the fourth ends it. A periodic edge has no
    // end to run past.
    if (!edge->periodic() && !(reach >> t) && ++excursions > most_excursions) return std::nullopt;
    // The contact has to be back on the edge at the new t before the conditions are looked at
    // again.
    spring.relax(path->eval_position(t));
  }
  return std::nullopt;
}

}  // namespace qel
