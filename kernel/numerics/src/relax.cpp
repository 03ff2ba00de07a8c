/*
 * Drives the equations of a subclass to zero by Newton steps that are shortened when they
 * overshoot. Each round solves for a step at the present state, tries it at falling shares, and
 * asks the subclass whether the state reached is a solution. The derivatives are taken wherever
 * the last residual was evaluated, so the subclass must stand at `x` when a step is computed.
 */
#include "kernel/numerics/relax.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kernel/base/messages/numerics.hpp"
#include "kernel/numerics/linear_solve.hpp"

namespace qel {

namespace {

constexpr int max_iterations = 60;
constexpr int max_halvings = 10;
constexpr double longest_step = 0.25;  // of a parameter's range
constexpr double unwritten = std::numeric_limits<double>::quiet_NaN();

}  // namespace

RELAX_EQNS::RELAX_EQNS(int unknowns) : unknowns_(unknowns) {
  if (unknowns < 1 || unknowns > max_unknowns) sys_error(NUMERICS_BAD_SIZE);
}

// Not finite when the state is lost.
double RELAX_EQNS::residual_at(double const* x) {
  overwrite(x);
  // Equations left unwritten stay NaN, which makes the sum NaN and marks the state as lost.
  std::fill_n(f, unknowns_, unwritten);
  eval_f();
  double sum = 0.0;
  for (int i = 0; i < unknowns_; ++i) sum += f[i] * f[i];
  return std::sqrt(sum);
}

bool RELAX_EQNS::newton_step(double* step) {
  int const n = unknowns_;
  // Zeroing first lets `eval_df` skip entries that are zero.
  for (int i = 0; i < n; ++i) std::fill_n(df[i], n, 0.0);
  eval_df();
  double matrix[max_unknowns * max_unknowns];
  for (int i = 0; i < n; ++i) {
    std::copy_n(df[i], n, matrix + i * n);
    step[i] = -f[i];
  }
  if (!solve_linear_system(std::span(matrix, n * n), std::span(step, n))) return false;

  double lengths[max_unknowns] = {};
  eval_param_ranges(lengths);
  double excess = 1.0;
  for (int i = 0; i < n; ++i) {
    if (lengths[i] > 0.0) excess = std::max(excess, std::abs(step[i]) / (longest_step * lengths[i]));
  }
  // One factor for all unknowns keeps the direction of the step. A step of 1 in a range of length
  // 2 is twice the 0.5 allowed, so the whole step is halved.
  for (int i = 0; i < n; ++i) step[i] /= excess;
  return true;
}

bool RELAX_EQNS::relax() {
  double x[max_unknowns], step[max_unknowns], next[max_unknowns];
  initialize_params(x);
  double residual = residual_at(x);
  if (!std::isfinite(residual)) return false;
  for (int iteration = 0; iteration < max_iterations; ++iteration) {
    // No step to take is a success only if the equations already hold.
    if (!newton_step(step)) return residual < QELresabs && test_success(0.0);
    QELposition const before = av_pos();
    double share = 1.0;
    for (int halvings = 0;; ++halvings, share *= 0.5) {
      // After eleven shares, from 1 down to 1/1024, the subclass is moved back to `x` before it is
      // judged.
      if (halvings > max_halvings) return residual_at(x) < QELresabs && test_success(0.0);
      for (int i = 0; i < unknowns_; ++i) next[i] = x[i] + share * step[i];
      double const reached = residual_at(next);
      if (std::isfinite(reached) && (reached <= residual || iteration < max_unchecked_steps())) {
        residual = reached;
        break;
      }
    }
    std::copy_n(next, unknowns_, x);
    // Dividing by the share judges the full step, so a move made small by halving does not pass
    // for rest: 1 at a share of 0.25 counts as 4.
    if (test_success(distance(before, av_pos()) / share)) return true;
  }
  return false;
}

bool RELAX::test_success(double moved) { return moved < 0.1 * QELresabs && positions_equal(); }

}  // namespace qel
