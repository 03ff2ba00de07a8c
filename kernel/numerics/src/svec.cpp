/*
 * Evaluates a surface point with its derivatives and normal on demand, and converts directions and
 * points in space to surface parameters. Where the two first derivatives are nearly parallel, or
 * one is very short, the formulas that divide by their cross product fail, so `singular` is tested
 * first and the surface itself is asked instead. The derivative getters fill the cache through
 * `get_data`, and the normals build on that cache one level higher.
 */
#include "kernel/numerics/svec.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/base/messages/numerics.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/numerics/cvec.hpp"

namespace qel {

namespace {

constexpr double singular_ratio = 1e-9;  // of the area element to the square of the longer derivative

int side_for_surface(int side) { return side == SVEC::no_side ? 0 : side; }

}  // namespace

QELpar_pos SVEC::base_uv() const {
  if (!has_params()) return uv_;
  return {reduce_to_range(bounded_->u_range(), sf().natural_period(u_direction), uv_.u),
          reduce_to_range(bounded_->v_range(), sf().natural_period(v_direction), uv_.v)};
}

int SVEC::get_data(int level) const {
  level = std::clamp(level, 0, max_level);
  if (level > level_ && bounded_ && has_params()) {
    point_ = sf().evaluate(uv_, level, derivatives_, side_for_surface(side_[0]), side_for_surface(side_[1]));
    level_ = level;
  }
  return level_;
}

void SVEC::evaluate_or_raise(int level) const {
  if (!bounded_) sys_error(NUMERICS_NO_GEOMETRY);
  if (get_data(level) < level) sys_error(NUMERICS_NO_PARAMETER);
}

int SVEC::get_normals(int level) const {
  level = std::clamp(level, 0, max_normal_level);
  // The normal's derivatives of some order need the surface's of one order more. A negative result
  // means there is nothing to evaluate.
  if (level <= normal_level_ || get_data(level + 1) < 0) return normal_level_;
  surface_derivs derivs;
  derivs.order = level + 1;
  std::copy_n(derivatives_, derivatives_up_to(derivs.order), derivs.d);
  normal_derivs normals;
  int const reached = singular() ? -1 : evaluate_normal_derivs(derivs, normals, level);
  if (reached < 0) {
    normals = normal_derivs();
    normals.N = sf().eval_normal(uv_);
  } else if (sf().left_handed_uv()) {
    normals.negate();
  }
  normal_ = normals.N;
  std::copy_n(normals.d, derivatives_up_to(max_normal_level), normal_derivatives_);
  // With the fallback just the normal is known, so level 0 is recorded and its derivatives are
  // zeroed or default values are not counted as reached.
  return normal_level_ = std::max(reached, 0);
}

bool SVEC::singular() const {
  // Comparing an area with a squared length makes the test independent of scale. Perpendicular
  // derivatives of lengths 1 and 1e-10 give 1e-10 against 1e-9, which is singular.
  return cross(Pu(), Pv()).len() <= singular_ratio * std::max(Pu().len_sq(), Pv().len_sq());
}

double SVEC::kn(QELvector const& along) const {
  need(2);
  if (singular()) return -sf().eval_curvature(uv_, along);
  QELpar_vec const d = direction(along);
  double const length_sq = (d.du * Pu() + d.dv * Pv()).len_sq();
  if (length_sq == 0.0) return 0.0;
  // The part of the second derivative along the normal, over the squared speed. For d = (1, 0), a
  // Pu of length 2 and Puu with 8 along N, this is 2.
  return dot(d.du * d.du * Puu() + 2.0 * d.du * d.dv * Puv() + d.dv * d.dv * Pvv(), N()) / length_sq;
}

QELpar_vec SVEC::direction(QELvector const& vector) const {
  if (singular()) return sf().param_dir(vector, uv_);
  QELvector const area = cross(Pu(), Pv());
  // A part of the vector along the normal drops out of both products. The division is sound
  // because `singular` has ruled out a zero area.
  return QELpar_vec(triple_product(vector, Pv(), area), triple_product(Pu(), vector, area)) / area.len_sq();
}

int SVEC::param_derivs(std::span<QELvector const> curve_derivatives, std::span<QELpar_vec> found) const {
  std::size_t const wanted = std::min(curve_derivatives.size(), found.size());
  if (wanted == 0 || singular()) return 0;
  QELpar_vec const d = found[0] = direction(curve_derivatives[0]);
  if (wanted == 1) return 1;
  // Takes away what the surface's own bending adds to the curve's second derivative; the rest is
  // the second parameter derivative seen through Pu and Pv.
  found[1] = direction(curve_derivatives[1] - d.du * d.du * Puu() - 2.0 * d.du * d.dv * Puv() - d.dv * d.dv * Pvv());
  return 2;
}

QELpar_pos SVEC::foot_of(QELposition const& point) const {
  if (!bounded_) sys_error(NUMERICS_NO_GEOMETRY);
  // Present parameters serve as the starting guess and the result is not moved by periods. Without
  // them it is brought into the bounds.
  return has_params() ? sf().param(point, uv_) : SVEC(bounded_, sf().param(point)).base_uv();
}

bool SVEC::parametrise(QELposition const& point) {
  overwrite(foot_of(point));
  return singular();
}

bool SVEC::relax(QELposition const& point) {
  SVEC const foot(bounded_, foot_of(point));
  QELvector const gap = point - foot.P();
  // The gap must run along the normal. The allowance grows with the distance, so at a gap of 100
  // it is 100 times QELresabs, and a NaN fails.
  if (!(perpendicular_part(gap, foot.N()).len() <= QELresabs * std::max(1.0, gap.len()))) return false;
  *this = foot;
  return true;
}

}  // namespace qel
