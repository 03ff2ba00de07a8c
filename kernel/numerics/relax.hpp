// Damped Newton iteration on a few equations that say two or more points should coincide.
//
// A subclass holds the state. `overwrite` moves it to new parameters; `eval_f` and `eval_df` then write `f` and `df`.
// If they write nothing, the state counts as lost and the iteration steps back. On success the subclass is left at the
// solution.
#pragma once

#include "kernel/base/vector.hpp"

namespace qel {

class RELAX_EQNS {
 public:
  static constexpr int max_unknowns = 6;

  explicit RELAX_EQNS(int unknowns);
  virtual ~RELAX_EQNS() = default;

  int size() const { return unknowns_; }
  bool relax();

  virtual void eval_f() = 0;
  virtual void eval_df() = 0;
  virtual void overwrite(double const* x) = 0;
  virtual void initialize_params(double* x) = 0;
  // The length of each parameter's range, which bounds a step; 0 for no bound.
  virtual void eval_param_ranges(double* lengths) = 0;
  // How many full steps may be taken before each must lower the residual.
  virtual int max_unchecked_steps() const { return 2; }
  // Whether the state is a solution, given the distance that the last step moved it.
  virtual bool test_success(double moved) = 0;
  // One point that stands for the state.
  virtual QELposition av_pos() = 0;

 protected:
  double f[max_unknowns] = {};
  double df[max_unknowns][max_unknowns] = {};  // df[equation][unknown]

 private:
  double residual_at(double const* x);
  bool newton_step(double* step);

  int unknowns_;
};

class RELAX : public RELAX_EQNS {
 public:
  using RELAX_EQNS::RELAX_EQNS;

  // The state has come to rest and its points coincide.
  bool test_success(double moved) override;
  virtual bool positions_equal() = 0;
};

}  // namespace qel
