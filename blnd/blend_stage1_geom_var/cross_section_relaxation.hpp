// Finding the section of a variable blend one of whose contacts is tied to a curve.
#pragma once

#include "kernel/numerics/cvec.hpp"
#include "kernel/numerics/relax.hpp"
#include "kernel/numerics/svec.hpp"

namespace qel {

class var_radius;

// Stands for the length of a range that gives none.
inline constexpr double unbounded_length = 1000.0;

// The four unknowns are the parameters of the free contact, of the curve that carries the tied one, and of the defining
// curve. The ball lies against both supports in the plane across the defining curve. The evaluators stay the caller's;
// they give the first guess, and are left at the solution.
class VB_RELAX final : public RELAX {
 public:
  // The radii are laws of the defining curve's parameter, and may be the same object. A ball lies behind its supports
  // when `negate` is set.
  VB_RELAX(SVEC& constrained, SVEC& free, CVEC& contact, CVEC& defining, var_radius const& constrained_radius,
           var_radius const& free_radius, bool negate);

  // The parameter of the section on the defining curve.
  double param() const { return defining_.t(); }

  void eval_f() override;
  void eval_df() override;
  void overwrite(double const* x) override;
  void initialize_params(double* x) override;
  void eval_param_ranges(double* lengths) override;
  QELposition av_pos() override;
  bool positions_equal() override;

 private:
  struct signed_radius {
    double value = 0.0;
    double slope = 0.0;
  };

  signed_radius radius_of(var_radius const& law) const;
  void evaluate_radii();

  SVEC& constrained_;
  SVEC& free_;
  CVEC& contact_;
  CVEC& defining_;
  var_radius const& constrained_law_;
  var_radius const& free_law_;
  bool negate_;

  signed_radius constrained_radius_;
  signed_radius free_radius_;
  QELposition centre_;
  QELvector offset_;  // From the centre to the free contact.
};

}  // namespace qel
