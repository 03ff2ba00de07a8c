/*
 * Ties a spline in the parameter plane to the surface it lies on and to the tolerance of its fit.
 * Copies get a spline of their own but share the surface, which is therefore replaced and never
 * altered in place. Either part may be absent: surf() and shape() then raise an error, while
 * trimming, bounding and asking for the range cope with a missing spline.
 */
#include "kernel/geometry/pcurve.hpp"

#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

pcurve::pcurve() = default;

pcurve::pcurve(bs2_curve_ptr shape, double fitol, surface const& on)
    : shape_(std::move(shape)), surface_(on.copy_surf()), fitol_(std::max(fitol, 0.0)) {}

pcurve::pcurve(curve const& space_curve, surface const& on, double fitol)
    : pcurve(space_curve, space_curve.param_range(), on, fitol) {}

pcurve::pcurve(curve const& space_curve, QELinterval const& range, surface const& on, double fitol,
               opt_ref<QELpar_pos const> start_guess)
    : pcurve(construct_bs2_curve(space_curve, range, on, fitol, start_guess), fitol > 0.0 ? fitol : QELresfit, on) {}

pcurve::pcurve(curve const& space_curve, int index) {
  // Without such a parameter curve the object stays as default construction left it, with neither
  // spline nor surface.
  if (auto const own = space_curve.pcur(index, true)) *this = std::move(*own);
}

pcurve::pcurve(pcurve const& other)
    : shape_(bs2_curve_copy(other.cur())), surface_(other.surface_), fitol_(other.fitol_) {}

pcurve::pcurve(pcurve&& other) noexcept = default;
pcurve::~pcurve() = default;

pcurve& pcurve::operator=(pcurve other) noexcept {
  shape_ = std::move(other.shape_);
  surface_ = std::move(other.surface_);
  fitol_ = other.fitol_;
  return *this;
}

surface const& pcurve::surf() const {
  if (!surface_) sys_error(SURFACE_UNDEFINED);
  return *surface_;
}

bs2_curve_def const& pcurve::shape() const {
  if (!shape_) sys_error(CURVE_UNDEFINED);
  return *shape_;
}

std::size_t pcurve::size() const {
  // The holders of a shared surface split its size, so three of them count a third each and a sum
  // over them counts it about once.
  return sizeof(*this) + bs2_curve_size(cur()) + (surface_ ? surface_->size() / surface_.use_count() : 0);
}

QELpar_pos pcurve::eval_position(double t) const { return shape().position(t); }

QELpar_pos pcurve::eval_position(QELposition const& point, double t) const {
  return surf().param(point, eval_position(t));
}

QELpar_vec pcurve::eval_deriv(double t, int side) const { return shape().derivative(t, side); }

void pcurve::eval(double t, QELpar_pos& uv, opt_ref<QELpar_vec> first, opt_ref<QELpar_vec> second) const {
  bs2_curve_eval(t, &shape(), uv, first.get(), second.get());
}

double pcurve::param(QELpar_pos const& uv) const { return shape().nearest_param(uv); }

QELinterval pcurve::param_range() const { return shape_ ? shape_->range() : QELinterval(); }

QELpar_box pcurve::bound(QELinterval const& range) const {
  if (!shape_ || range.empty()) return {};
  QELinterval const asked = range.finite() ? range : range & param_range();
  QELpar_box box(eval_position(asked.start_pt()), eval_position(asked.end_pt()));
  // A stretch too short to cut out is boxed by its two ends alone. Otherwise the first box only
  // sets the scale for the second: a hull of 3 by 4 has a diagonal of 5, so 0.005 is passed on.
  if ((periodic() ? asked : asked & param_range()).length() > 2.0 * spline_knot_tolerance) {
    bs2_curve_def const part = shape_->subset(asked);
    QELpar_box const hull = bs2_curve_box(&part);
    box |= bs2_curve_box(&part, 1e-3 * (hull.high() - hull.low()).len());
  }
  return box;
}

pcurve& pcurve::negate() {
  bs2_curve_reverse(shape_.get());
  return *this;
}

// negate() returns a reference, so without the move the result would be copied a second time.
pcurve pcurve::operator-() const { return std::move(pcurve(*this).negate()); }

void pcurve::reparam(double start, double end) { bs2_curve_reparam(start, end, shape_.get()); }

void pcurve::shift(QELpar_vec const& offset) {
  if (shape_) shape_->translate(offset);
}

void pcurve::trim(QELinterval const& range) {
  if (!shape_ || (periodic() ? range : range & param_range()).length() <= 2.0 * spline_knot_tolerance) return;
  *shape_ = shape_->subset(range);
}

std::unique_ptr<pcurve> pcurve::split(double t) {
  if (periodic()) {
    // A loop cut once stays one piece, which now starts at t. A null result therefore does not
    // mean that nothing has changed.
    trim({t, t + param_period()});
    return nullptr;
  }
  QELinterval const range = param_range();
  // The negative tolerance asks for t to lie well inside, because trim() ignores stretches this
  // short and would leave a piece whole.
  if (!range.contains(t, -2.0 * spline_knot_tolerance)) return nullptr;
  auto front = std::make_unique<pcurve>(*this);
  front->trim({range.start_pt(), t});
  trim({t, range.end_pt()});
  return front;
}

void pcurve::set_surface(surface const& on) { surface_ = on.copy_surf(); }

pcurve& pcurve::operator*=(QELtransf const& transf) {
  // Other parameter curves may share the surface, so a transformed copy takes its place. The
  // spline is in parameters and stays, but the tolerance is a length: 0.01 becomes 0.02 at double
  // scale.
  if (surface_) surface_ = transformed_copy(*surface_, transf);
  fitol_ *= transf.scaling();
  return *this;
}

void pcurve::save() const {
  bs2_curve_save(cur());
  write_real(fitol_);
  save_surface(surface_.get());
}

pcurve pcurve::restore() {
  pcurve restored;
  restored.shape_ = bs2_curve_restore();
  restored.fitol_ = read_real();
  restored.surface_ = restore_surface();
  return restored;
}

void pcurve::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, "parameter curve on %s ", surface_ ? surface_->type_name().c_str() : "no surface");
  bs2_curve_debug(cur(), leader, file);
}

}  // namespace qel
