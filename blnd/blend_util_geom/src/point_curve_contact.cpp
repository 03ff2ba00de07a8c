/*
 * Represents the contact of a blend as a curve or, when there is no curve, as a fixed point with a
 * range of its own. bl_point_curve answers the usual curve queries by forwarding to cur_ if it is
 * set and otherwise from the stored point, range and periodic flag. Its companion, a bl_pp_pcur,
 * gives the matching position in parameter space from a pcurve, a spline or a constant uv. Both
 * own their curves but only point to the surface, which must outlive them.
 */
#include "blnd/blend_util_geom/point_curve_contact.hpp"

#include <utility>

#include "kernel/base/size_accumulator.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

bl_pp_pcur::bl_pp_pcur() = default;

bl_pp_pcur::bl_pp_pcur(QELpar_pos const& position, surface const* on) : uv(position), sf(on) {}

bl_pp_pcur::bl_pp_pcur(std::unique_ptr<bs2_curve_def> spline, surface const* on) : bs2(std::move(spline)), sf(on) {}

bl_pp_pcur::bl_pp_pcur(std::unique_ptr<pcurve> parameter_curve, surface const* on)
    : sf(on), pc(std::move(parameter_curve)) {}

// The curves are duplicated, but the copy points to the same surface as the original.
bl_pp_pcur::bl_pp_pcur(bl_pp_pcur const& other)
    : uv(other.uv), bs2(bs2_curve_copy(other.bs2.get())), sf(other.sf), pc(copy_pcurve(other.pc.get())) {}

bl_pp_pcur::bl_pp_pcur(bl_pp_pcur&& other) noexcept = default;

bl_pp_pcur& bl_pp_pcur::operator=(bl_pp_pcur other) noexcept {
  uv = other.uv;
  bs2 = std::move(other.bs2);
  sf = other.sf;
  pc = std::move(other.pc);
  return *this;
}

bl_pp_pcur::~bl_pp_pcur() = default;

// The pcurve takes precedence over the spline, and the constant uv, which ignores t, is the last
// resort.
QELpar_pos bl_pp_pcur::eval_position(double t) const {
  if (pc) return pc->eval_position(t);
  return bs2 ? bs2_curve_position(t, bs2.get()) : uv;
}

// Each call returns a new object owned by the caller. A spline needs the surface to become a
// pcurve, so without one, or with only a uv, the result is null.
std::unique_ptr<pcurve> bl_pp_pcur::pcur() const {
  if (pc) return copy_pcurve(pc.get());
  return bs2 && sf ? std::make_unique<pcurve>(bs2_curve_copy(bs2.get()), 0.0, *sf) : nullptr;
}

void bl_pp_pcur::set_bs2(std::unique_ptr<bs2_curve_def> spline) { bs2 = std::move(spline); }

void bl_pp_pcur::negate() {
  bs2_curve_reverse(bs2.get());
  if (pc) pc->negate();
}

// An enclosing object passes false for count_self, because its own sizeof already includes this
// member.
void bl_pp_pcur::full_size(SizeAccumulator& total, bool count_self) const {
  total += (count_self ? sizeof(*this) : 0) + bs2_curve_size(bs2.get()) + (pc ? pc->size() : 0);
}

// With no curve to ask, the range and the periodic flag must come from the caller.
bl_point_curve::bl_point_curve(QELposition const& position, QELinterval const& range, bool periodic, double tol)
    : point_(position), range_(range), periodic_(periodic), tolerance_(tol) {}

bl_point_curve::bl_point_curve(std::unique_ptr<curve> cur, std::unique_ptr<bs2_curve_def> spline, surface const* on,
                               double tol)
    : cur_(std::move(cur)), companion_(std::move(spline), on), tolerance_(tol) {}

bl_point_curve::bl_point_curve(std::unique_ptr<pcurve> parameter_curve, std::unique_ptr<curve> cur, surface const* on,
                               double tol)
    : cur_(std::move(cur)), companion_(std::move(parameter_curve), on), tolerance_(tol) {}

bl_point_curve::bl_point_curve(bl_point_curve const& other)
    : point_(other.point_),
      cur_(copy_curve(other.cur())),
      companion_(other.companion_),
      range_(other.range_),
      periodic_(other.periodic_),
      tolerance_(other.tolerance_) {}

bl_point_curve::~bl_point_curve() = default;

// Takes ownership and drops the old curve. After a null, the queries answer from point_, range_
// and periodic_ again.
void bl_point_curve::set_cur(std::unique_ptr<curve> cur) { cur_ = std::move(cur); }

QELposition bl_point_curve::eval_position(double t) const { return cur_ ? cur_->eval_position(t) : point_; }

// A point has no tangent, so callers must be ready for the null vector.
QELunit_vector bl_point_curve::eval_tangent(double t) const { return cur_ ? cur_->eval_direction(t) : null_unitvec; }

void bl_point_curve::closest_point(QELposition const& position, QELposition& foot, opt_ref<QELparameter const> guess,
                                   opt_ref<QELparameter> actual) const {
  if (cur_) {
    cur_->point_perp(position, foot, NULL_REF, guess, actual);
  } else {
    foot = point_;
  }
}

bool bl_point_curve::closed() const { return cur_ ? cur_->closed() : periodic_; }

bool bl_point_curve::periodic() const { return cur_ ? cur_->periodic() : periodic_; }

QELinterval bl_point_curve::param_range() const { return cur_ ? cur_->param_range() : range_; }

// For a periodic point the whole range is one period: a range from 0 to 4 gives 4. A point that is
// not periodic gives 0.
double bl_point_curve::param_period() const {
  if (cur_) return cur_->param_period();
  return periodic_ ? range_.length() : 0.0;
}

// Curve, range and companion are reversed together so that one parameter still refers to the same
// place in all of them.
void bl_point_curve::negate() {
  if (cur_) cur_->negate();
  range_.negate();
  companion_.negate();
}

void bl_point_curve::full_size(SizeAccumulator& total, bool count_self) const {
  total += (count_self ? sizeof(*this) : 0) + (cur_ ? cur_->size() : 0);
  companion_.full_size(total, false);
}

}  // namespace qel
