/*
 * Builds the surface that stands on a curve along the normals of a support surface. cross_surface
 * first tries analytic_cross_surface for a plane or cone and otherwise makes a stripc, whose point
 * at (u, v) is the curve's point at u moved by v * v_scale_ along the support's normal there.
 * Evaluation, the foot search and the choice of width take that normal and its derivatives from
 * normal_along. A strip needs its curve, support and pcurve in place before its half width can be
 * worked out.
 */
#include "kernel/geometry/cross_surface.hpp"

#include <optional>

#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/src/curve_on_surface.hpp"
#include "kernel/geometry/src/differences.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/geometry/src/last_evaluation.hpp"
#include "kernel/splines/surface_foot.hpp"

namespace qel {

namespace {

bs2_curve_def const* feet_of(pcurve const* path) { return path ? path->cur() : nullptr; }

// The support's normal along the strip's curve, followed by its derivatives up to an order.
void normal_along(stripc const& strip, double t, int side, int order, QELvector* normal) {
  // Orders 0 and 1 come straight from the foot: the first derivative applies the support's
  // curvatures to the velocity of the foot. At order 0 the span is empty, so no velocity is asked
  // for.
  if (order <= 1) {
    QELvector velocity[1];
    QELposition const point = strip.base_curve().evaluate(t, std::span(velocity, order), side);
    surface_foot const foot = foot_along(strip.support(), feet_of(strip.base_pcurve()), t, point, order > 0);
    normal[0] = foot.normal;
    if (order > 0) normal[1] = foot.curvatures.normal_change(foot_velocity(foot, point, velocity[0]));
    return;
  }
  // Each order above 1 is a weighted difference of the order below, taken at t and at shifted
  // parameters, so every further order multiplies the number of feet to find. The array must hold
  // order + 1 vectors.
  normal_along(strip, t, side, order - 1, normal);
  curve const& base = strip.base_curve();
  difference_rule const rule(base.param_range(), base.periodic(), t, side, order - 1);
  normal[order] = rule.own_weight() * normal[order - 1];
  for (auto const [shift, weight] : rule.terms()) {
    QELvector near[max_surface_order + 1];
    normal_along(strip, t + shift, 0, order - 1, near);
    normal[order] += weight * near[order - 1];
  }
}

// A first guess, for which a procedural curve's approximation will do.
double rough_param(curve const& along, QELposition const& point) {
  if (!CUR_is_intcurve(along)) return along.param(point);
  auto const& procedural = as<intcurve>(along);
  // A reversed intcurve runs through its spline with the parameter's sign changed, so the spline's
  // answer is negated.
  double const t = (procedural.reversed() ? -1.0 : 1.0) * procedural.cur()->nearest_param(point);
  return along.subsetted() && !(along.param_range() >> t) ? along.param(point) : t;
}

// Narrow enough that neighbouring normals do not cross.
double half_width_of(stripc const& strip) {
  QELinterval range = strip.base_curve().param_range();
  // An endless curve is judged on the stretch within 10 of its parameter nearest to zero.
  if (!range.finite()) range &= enlarge_interval(QELinterval(range.clamp(0.0)), 10.0);
  double width = d3_large_value;
  for (double const fraction : {0.15, 0.5, 0.85}) {
    double const t = range.interpolate(fraction), speed = strip.base_curve().eval_deriv_len(t);
    QELvector normal[2];
    normal_along(strip, t, 0, 1, normal);
    // Speed over the rate of the normal is the distance at which normals leaning together would
    // meet, and a tenth of it is taken. Speed 10 and rate 1, over a range longer than 1, give a
    // width of 1. QELresnor guards the division where the normal is constant.
    width = std::min(width, 0.1 * speed * std::min(range.length(), 1.0 / std::max(normal[1].len(), QELresnor)));
  }
  return std::max(width, 10.0 * QELresabs);
}

// Null means that neither a plane nor a cone fits and a strip is needed. The side that the result
// faces is settled afterwards by cross_surface.
std::unique_ptr<surface> analytic_cross_surface(curve const& along, normal_pattern const& normals) {
  if (CUR_is_straight(along)) {
    if (!normals.constant) return nullptr;
    return std::make_unique<plane>(along.eval_position(normals.t), cross(along.eval_deriv(normals.t), normals.normal));
  }
  if (!CUR_is_ellipse(along)) return nullptr;
  auto const& arc = as<ellipse>(along);
  if (normals.in_plane) return std::make_unique<plane>(arc.centre, arc.normal);
  if (normals.constant) return std::make_unique<cone>(arc, 0.0, 1.0);
  if (!normals.turning) return nullptr;
  double const rising = dot(normals.normal, arc.normal);
  double const widening = dot(normals.normal, normalise(arc.eval_position(normals.t) - arc.centre));
  // A normal and its opposite give the same ruling, so signs are chosen to keep the cosine from
  // going negative: rising -0.8 and widening 0.6 become sine -0.6 and cosine 0.8.
  return std::make_unique<cone>(arc, widening * sign_of(rising), std::fabs(rising));
}

}  // namespace

stripc::stripc(curve const& along, surface const& support, opt_ref<pcurve const> on_support)
    : curve_(along.make_copy()), support_(support.copy_surf()) {
  if (along.undefined()) sys_error(CURVE_UNDEFINED);
  if (support.undefined()) sys_error(SURFACE_UNDEFINED);
  // An undefined pcurve counts as none, and a new one is then built if the support is parametric
  // and the range is a stretch.
  if (on_support && !on_support->undefined()) {
    pcurve_ = std::make_shared<pcurve>(*on_support);
  } else if (support.parametric() && is_stretch(along.param_range())) {
    pcurve_ = std::make_shared<pcurve>(along, support);
  }
  half_width_ = half_width_of(*this);
}

std::size_t stripc::size() const {
  return sizeof(*this) + curve_->size() + support_->size() + (pcurve_ ? pcurve_->size() : 0);
}

std::unique_ptr<surface> stripc::copy_surf() const { return std::make_unique<stripc>(*this); }

stripc& stripc::negate() {
  // Points and derivatives from evaluate stay as they are; find_foot answers the flag by swapping
  // the factors of its cross product.
  reversed_ = !reversed_;
  return *this;
}

stripc& stripc::operator*=(QELtransf const& transf) {
  curve_ = transformed_copy(*curve_, transf);
  support_ = transformed_copy(*support_, transf);
  if (pcurve_) pcurve_ = std::make_shared<pcurve>(pcurve(*pcurve_) *= transf);
  // Scaling leaves half_width_ and the values of v alone, and v_scale_ carries the change of
  // length.
  v_scale_ *= transf.scaling();
  // The cross product of mirrored derivatives points opposite to the mirrored normal, so a
  // reflection must flip the flag to keep the strip's side.
  reversed_ = reversed_ != transf.reflect();
  return *this;
}

bool stripc::same_shape(surface const& other, double tol) const {
  if (other.type() != stripc_type) return false;
  auto const& that = static_cast<stripc const&>(other);
  return reversed_ == that.reversed_ && *curve_ == *that.curve_ &&
         same_surfaces(*support_, /*first_reversed=*/false, *that.support_, /*second_reversed=*/false, tol);
}

QELposition stripc::evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side, int) const {
  QELvector along[max_curve_order], normal[max_surface_order + 1];
  QELposition const point = curve_->evaluate(uv.u, std::span(along, order), u_side);
  normal_along(*this, uv.u, u_side, order, normal);
  // The surface is linear in v, so derivatives taken more than once in v are zero and come from
  // this fill. At order 2 the loop sets Su, Sv, Suu and Suv, and Svv stays zero.
  std::fill_n(derivatives, derivatives_up_to(order), QELvector());
  for (int i = 1; i <= order; ++i) {
    derivatives[derivative_index(i, 0)] = along[i - 1] + uv.v * v_scale_ * normal[i];
    derivatives[derivative_index(i - 1, 1)] = v_scale_ * normal[i - 1];
  }
  return point + uv.v * v_scale_ * normal[0];
}

surface_foot stripc::find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess, foot_request request) const {
  constexpr double overhang = 0.1;  // Of the curve's range.
  // The normal's second derivative is costly, and hardly counts close to the curve. Far away it does, but the change
  // since the last step will do.
  std::optional<double> last_u;
  QELvector last_turn, bend;
  auto const evaluate_cheaply = [&](QELpar_pos const& uv, QELvector* d) {
    QELvector along[2], normal[2];
    QELposition const base = curve_->evaluate(uv.u, along);
    normal_along(*this, uv.u, 0, 1, normal);
    // The first call has no earlier normal to compare with. When u has hardly moved the previous
    // estimate is kept, as the quotient would be mostly noise.
    if (last_u && std::fabs(uv.u - *last_u) > QELresfit) bend = (normal[1] - last_turn) / (uv.u - *last_u);
    last_u = uv.u;
    last_turn = normal[1];
    d[0] = along[0] + uv.v * v_scale_ * normal[1];
    d[1] = v_scale_ * normal[0];
    d[2] = along[1] + uv.v * v_scale_ * bend;
    d[3] = v_scale_ * normal[1];
    d[4] = QELvector();
    return base + uv.v * v_scale_ * normal[0];
  };
  surface_foot foot;
  foot.uv = guess ? *guess : QELpar_pos(rough_param(*curve_, point), 0.0);
  foot_limits limits;
  if (QELinterval const natural = curve_->natural_range(); is_stretch(natural)) {
    limits.max_step[u_direction] = 0.25 * natural.length();
    // Far past its ends a procedural curve wanders anywhere, and is very slow to evaluate.
    if (CUR_is_intcurve(*curve_) && curve_->natural_period() == 0.0) {
      // A natural range of [0, 10] lets the search go from -1 to 11.
      limits.low[u_direction] = natural.interpolate(-overhang);
      limits.high[u_direction] = natural.interpolate(1.0 + overhang);
    }
  }
  QELvector d[derivatives_up_to(2)];
  last_evaluation last;
  relax_to_foot([&](QELpar_pos const& uv, QELvector* into) { return last.keep(uv, evaluate_cheaply(uv, into), into); },
                point, limits, foot.uv, d);
  // The last evaluation serves for point and normal if it can be carried to the foot. Parallel
  // derivatives give no normal, so in that case both are evaluated afresh.
  bool const carried = last.carry_to(foot.uv, foot.point) && !cross(d[0], d[1]).is_zero();
  foot.uv.u = choose_turn(u_direction, foot.uv.u, guess);
  if (!carried) foot.point = eval_position(foot.uv);
  foot.normal = carried ? normalise(reversed_ ? cross(d[1], d[0]) : cross(d[0], d[1])) : eval_normal(foot.uv);
  if (request.curvatures) foot.curvatures = eval_prin_curv(foot.uv);
  return foot;
}

QELinterval stripc::natural_range(int direction) const {
  // The curve's limits become the strip's natural ends in u, though find_foot searches by the
  // curve's own natural range.
  return direction == u_direction ? curve_->param_range() : QELinterval(-half_width_, half_width_);
}

closed_forms stripc::natural_form(int direction) const {
  return direction == u_direction && curve_->closed() ? curve_->natural_form() : OPEN;
}

QELpar_box stripc::param_range(QELbox const& box) const {
  QELpar_box range = param_range();
  // A point of the strip can lie as far as its half width from its curve point, so the box must
  // grow by that length before the curve is tested against it.
  if (!range.finite()) range.range(u_direction) &= curve_->param_range(enlarge_box(box, half_width_ * v_scale_));
  return range;
}

QELbox stripc::bound(QELpar_box const& range) const {
  if (range.empty()) return {};
  QELinterval const across = range.v_range().finite() ? range.v_range() : natural_range(v_direction);
  // No point lies further from the curve than the larger distance across: v from -2 to 5 at scale
  // 1 grows the box by 5, and v from -4 to -1 grows it by 4.
  return enlarge_box(curve_->bound(range.u_range()), v_scale_ * std::max(-across.start_pt(), across.end_pt()));
}

std::unique_ptr<curve> stripc::whole_param_line(int running_direction, double other_value) const {
  if (running_direction == u_direction) return make_offset_curve(*support_, *curve_, other_value * v_scale_);
  QELvector normal[1];
  normal_along(*this, other_value, 0, 0, normal);
  // With v_scale_ as its parameter scale, the line's parameter equals v.
  return std::make_unique<straight>(curve_->eval_position(other_value), normal[0], v_scale_);
}

void stripc::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, "strip across a %s along ", support_->type_name().c_str());
  curve_->debug(leader, file);
  debug_limits(leader, file);
}

void stripc::save_data() const {
  // restore_data reads in this same order. A strip without a pcurve writes a default one so that
  // the layout does not vary.
  curve_->save_curve();
  support_->save_surface();
  (pcurve_ ? *pcurve_ : pcurve()).save();
  write_real(v_scale_);
  write_real(half_width_);
  write_logical(reversed_, "forward", "reversed");
}

stripc stripc::restore_data() {
  auto const along = required_part(restore_curve());
  auto const support = required_part(restore_surface());
  stripc strip(*along, *support, pcurve::restore());
  strip.v_scale_ = read_real();
  // The saved width replaces the one just computed by the constructor, so the range in v comes
  // back as it was.
  strip.half_width_ = read_real();
  strip.reversed_ = read_logical("forward", "reversed");
  if (strip.v_scale_ <= 0.0 || strip.half_width_ <= 0.0) restore_failed("strip has no width");
  return strip;
}

std::unique_ptr<surface> cross_surface(curve const& along, surface const& support, opt_ref<pcurve const> on_support) {
  if (along.undefined() || along.type() == degenerate_curve_type) return nullptr;
  if (CUR_is_ellipse(along) && as<ellipse>(along).major_axis.is_zero()) return nullptr;
  normal_pattern const normals(along, support, feet_of(on_support.get()));
  std::unique_ptr<surface> crossing = analytic_cross_surface(along, normals);
  if (!crossing) return std::make_unique<stripc>(along, support, on_support);
  // At v = 0 a strip's normal is the curve's direction crossed with the support's normal. Planes
  // and cones are turned to agree, so callers meet one convention whichever kind they get.
  QELvector const right = cross(along.eval_deriv(normals.t), normals.normal);
  if (dot(crossing->point_normal(along.eval_position(normals.t)), right) < 0.0) crossing->negate();
  return crossing;
}

}  // namespace qel
