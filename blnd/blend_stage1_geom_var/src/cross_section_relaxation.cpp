/*
 * Poses a blend's cross section as four equations in four unknowns for RELAX: u and v of the free
 * contact, and the parameters of the contact curve and the defining curve. The other contact is no
 * unknown, since overwrite relaxes it to the point on the contact curve. New unknowns must go
 * through initialize_params or overwrite before eval_f and eval_df, which read the positions and
 * radii held in the members.
 */
#include "blnd/blend_stage1_geom_var/cross_section_relaxation.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/blend_surfaces/var_radius.hpp"

namespace qel {

namespace {

double length_or_unbounded(QELinterval const& range) {
  return range.length() > QELresnor ? unbounded_length : range.length();
}

}  // namespace

VB_RELAX::VB_RELAX(SVEC& constrained, SVEC& free, CVEC& contact, CVEC& defining, var_radius const& constrained_radius,
                   var_radius const& free_radius, bool negate)
    : RELAX(4),
      constrained_(constrained),
      free_(free),
      contact_(contact),
      defining_(defining),
      constrained_law_(constrained_radius),
      free_law_(free_radius),
      negate_(negate) {}

// Value and slope change sign together: radius 3 with slope 0.5 becomes -3 and -0.5 when negate_
// is set.
VB_RELAX::signed_radius VB_RELAX::radius_of(var_radius const& law) const {
  double const sign = negate_ ? -1.0 : 1.0;
  return {sign * law.radius(defining_.t()), sign * law.slope(defining_.t())};
}

void VB_RELAX::evaluate_radii() {
  constrained_radius_ = radius_of(constrained_law_);
  free_radius_ = radius_of(free_law_);
}

// The constrained point is taken as it stands, so the caller must already have relaxed it to the
// contact point.
void VB_RELAX::initialize_params(double* x) {
  if (!free_.has_params()) free_.parametrise(free_.P());
  x[0] = free_.u();
  x[1] = free_.v();
  x[2] = contact_.t();
  x[3] = defining_.t();
  evaluate_radii();
}

// The contact curve has to move before constrained_ is relaxed to its new point, and the defining
// curve before the radii are read at its new parameter.
void VB_RELAX::overwrite(double const* x) {
  free_.overwrite(x[0], x[1]);
  contact_.overwrite(x[2]);
  defining_.overwrite(x[3]);
  constrained_.relax(contact_.P());
  evaluate_radii();
}

// At a solution f[0] and f[1] make the offset normal to the free surface, f[2] puts the centre one
// signed radius along that normal, and f[3] puts it in the plane normal to the defining curve.
void VB_RELAX::eval_f() {
  centre_ = contact_.P() + constrained_radius_.value * constrained_.N();
  offset_ = free_.P() - centre_;
  f[0] = dot(offset_, free_.Pu());
  f[1] = dot(offset_, free_.Pv());
  f[2] = dot(offset_, free_.N()) + free_radius_.value;
  f[3] = dot(centre_ - defining_.P(), defining_.Pt());
}

void VB_RELAX::eval_df() {
  eval_f();
  QELpar_vec const foot_rate = constrained_.direction(contact_.Pt());
  QELvector const normal_rate = foot_rate.du * constrained_.Nu() + foot_rate.dv * constrained_.Nv();
  QELvector const by_contact = contact_.Pt() + constrained_radius_.value * normal_rate;
  QELvector const by_defining = constrained_radius_.slope * constrained_.N();

  QELvector const& Pu = free_.Pu();
  QELvector const& Pv = free_.Pv();
  QELunit_vector const& N = free_.N();
  double const rows[4][4] = {
      {dot(Pu, Pu) + dot(offset_, free_.Puu()), dot(Pu, Pv) + dot(offset_, free_.Puv()), -dot(by_contact, Pu),
       -dot(by_defining, Pu)},
      {dot(Pu, Pv) + dot(offset_, free_.Puv()), dot(Pv, Pv) + dot(offset_, free_.Pvv()), -dot(by_contact, Pv),
       -dot(by_defining, Pv)},
      {dot(Pu, N) + dot(offset_, free_.Nu()), dot(Pv, N) + dot(offset_, free_.Nv()), -dot(by_contact, N),
       free_radius_.slope - dot(by_defining, N)},
      {0.0, 0.0, dot(defining_.Pt(), by_contact),
       dot(defining_.Pt(), by_defining - defining_.Pt()) + dot(centre_ - defining_.P(), defining_.Ptt())}};
  for (int equation = 0; equation < 4; ++equation) std::copy_n(rows[equation], 4, df[equation]);
}

void VB_RELAX::eval_param_ranges(double* lengths) {
  lengths[0] = length_or_unbounded(free_.bsf()->u_range());
  lengths[1] = length_or_unbounded(free_.bsf()->v_range());
  lengths[2] = length_or_unbounded(contact_.bcu()->range());
  lengths[3] = unbounded_length;
}

QELposition VB_RELAX::av_pos() {
  eval_f();
  return centre_;
}

bool VB_RELAX::positions_equal() { return std::fabs(f[2]) < QELresfit; }

}  // namespace qel
