/*
 * Defines curves by a rule that is evaluated exactly: a path in the parameters of a surface, the
 * projection of a curve onto a surface, and offsets along a surface normal or within a plane. The
 * last three share a base that holds a progenitor without limits, while range() says which stretch
 * of it counts. Extending grows the progenitor or path first, then the surfaces and parameter
 * curves that go with it. The two free functions return a moved copy or a circle where the offset
 * has that form, and a procedural curve otherwise.
 */
#include "kernel/geometry/procedural_curves.hpp"

#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/discontinuity_info.hpp"
#include "kernel/geometry/src/curve_on_surface.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

// Constructing these objects is what pairs each name with its restore function. Nothing else here
// refers to them.
subtype_registration const par_registration("parameter_curve", &par_int_cur::restore);
subtype_registration const proj_registration("projected_curve", &proj_int_cur::restore);
subtype_registration const normal_offset_registration("curve_offset_on_surface", &normal_offset_int_cur::restore);
subtype_registration const planar_offset_registration("offset_curve", &planar_offset_int_cur::restore);

// Turns a side along the curve into a side along one surface parameter. If u falls as t grows,
// coming from above in t means coming from below in u, so a rate of -3 turns side 1 into -1. A
// parameter at rest has no side.
int side_of_motion(double rate, int side) { return rate > 0.0 ? side : rate < 0.0 ? -side : 0; }

// The feet of a curve that has grown, on a surface that is made to grow under them.
bs2_curve_ptr regrown_feet(curve const& shape, QELinterval const& range, surface& on, bs2_curve_def const& old_feet) {
  // The old feet, simply prolonged, are a first guess at where the new ones will lie. The surface
  // must grow under that guess before real feet can be found beyond its old edge.
  bs2_curve_def continued = old_feet;
  continued.extend(range);
  extend_surface_under(on, continued, old_feet.range());
  // Starting from a foot that is already known keeps the new feet on the same branch of the
  // surface as the old ones.
  double const anchor = old_feet.range().start_pt();
  bs2_curve_ptr feet = construct_bs2_curve_from(anchor, old_feet.position(anchor), shape, range, on);
  // The true feet may stray from the guess, so the surface is grown once more to lie under them.
  extend_surface_under(on, *feet, old_feet.range());
  return feet;
}

}  // namespace

// ---- par_int_cur

par_int_cur::par_int_cur(surface const& on, bs2_curve_ptr path, bool as_first) : defining_side_(as_first ? 0 : 1) {
  if (!path || on.undefined()) sys_error(CURVE_UNDEFINED);
  // The range has to be read here, because the next line gives the path away.
  QELinterval const range = path->range();
  set_surface(defining_side_, on, std::move(path));
  set_range(range, CLOSURE_UNSET);
}

par_int_cur::par_int_cur(bs3_curve_ptr approximation, double fitol, surface const& on, bs2_curve_ptr path,
                         bool as_first)
    : par_int_cur(on, std::move(path), as_first) {
  // An approximation over another range would not match the path parameter for parameter, so it is
  // dropped without an error. The exact definition is enough to evaluate the curve.
  if (approximation && approximation->range() == range()) {
    set_approximation(std::move(approximation), fitol > 0.0 ? fitol : QELresfit);
  }
}

use_handle<int_cur> par_int_cur::copy() const { return new par_int_cur(*this); }

QELposition par_int_cur::evaluate_exact(double t, std::span<QELvector> derivatives, int side) const {
  // The local arrays have room for two derivatives, so at most two may be asked for.
  int const order = static_cast<int>(derivatives.size());
  QELpar_vec p[2];
  QELpar_pos const uv = given_pcur(defining_side_)->evaluate(t, std::span(p, order), side);
  QELvector d[derivatives_up_to(2)];
  QELposition const point =
      surf(defining_side_)->evaluate(uv, order, d, side_of_motion(p[0].du, side), side_of_motion(p[0].dv, side));
  // This is the chain rule, with d holding the surface derivatives in the order u, v, uu, uv, vv.
  if (order > 0) derivatives[0] = p[0].du * d[0] + p[0].dv * d[1];
  if (order > 1) {
    // For parameter rates of 2 in u and 1 in v, the curvature terms are 4 times uu, 4 times uv and
    // 1 times vv. The first two terms come from the bending of the path itself.
    derivatives[1] = p[1].du * d[0] + p[1].dv * d[1] + p[0].du * p[0].du * d[2] + 2.0 * p[0].du * p[0].dv * d[3] +
                     p[0].dv * p[0].dv * d[4];
  }
  return point;
}

std::vector<double> par_int_cur::discontinuities(int order) const {
  bs2_curve_def const& path = *given_pcur(defining_side_);
  discontinuity_info found;
  for (int each = 1; each <= std::min(order, max_spline_derivative); ++each)
    found.merge(path.discontinuities(each), each);
  // A smooth path still loses smoothness where it crosses a joint of the surface, so those
  // parameters are added to the path's own.
  found.merge(joints_crossed(path, *surf(defining_side_), order), order);
  return found.all_discontinuities(order);
}

bool par_int_cur::reparam(QELinterval const& range) {
  reparam_common(range);
  return true;
}

void par_int_cur::extend(QELinterval const& wanted) {
  if (form() != OPEN) return;
  // The work is done on a copy of the path, for the surface may not reach as far as wanted. If
  // [0,3] is wanted but only [0,2] can be covered, the path is cut back to [0,2] before it
  // replaces the old one.
  bs2_curve_def path = *given_pcur(defining_side_);
  path.extend(wanted);
  QELinterval const reached = extend_surface_under(*writable_surf(defining_side_), path, range());
  if (reached == range()) return;
  *given_pcur(defining_side_) = path.subset(reached);
  // The parameter curve on the other surface has to cover the same range. The old range is still
  // needed here, so set_range() comes last.
  if (int const other = 1 - defining_side_; given_pcur(other)) {
    given_pcur(other)->extend(reached);
    extend_surface_under(*writable_surf(other), *given_pcur(other), range());
  }
  set_range(reached, OPEN);
}

void par_int_cur::save_data() const {
  save_common();
  write_int(defining_side_);
}

void par_int_cur::restore_data() {
  restore_common();
  defining_side_ = read_int(0, 1);
  // Evaluation uses both the surface and the path on this side without testing them, so neither
  // may be missing.
  if (!surf(defining_side_) || !given_pcur(defining_side_)) restore_failed("curve lacks its parameter curve");
}

use_handle<subtype_object> par_int_cur::restore() {
  use_handle<par_int_cur> const restored = new par_int_cur;
  restored->restore_data();
  return restored;
}

// ---- derived_int_cur

derived_int_cur::derived_int_cur(curve const& progenitor, QELinterval const& range)
    : progenitor_(progenitor.unsubset()) {
  // The progenitor is held without its limits, so the stretch must be recorded here or it would be
  // lost.
  set_range(range, form_of_stretch(progenitor, range));
}

derived_int_cur::derived_int_cur(derived_int_cur const& other)
    : int_cur(other), progenitor_(other.progenitor_->make_copy()) {}

std::vector<double> derived_int_cur::discontinuities(int order) const {
  // Cutting to the range first leaves out the joints of the progenitor that lie beyond this curve.
  return progenitor_->subset(range())->discontinuities(order);
}

void derived_int_cur::transform(QELtransf const& transf) {
  int_cur::transform(transf);
  *progenitor_ *= transf;
}

void derived_int_cur::extend(QELinterval const& wanted) {
  if (form() != OPEN) return;
  QELinterval const reached = extend_stretch(*progenitor_, range(), wanted);
  // The form is worked out afresh, since it depends on how much of the progenitor the new range
  // takes in.
  if (reached != range()) set_range(reached, form_of_stretch(*progenitor_, reached));
}

void derived_int_cur::save_derived() const {
  save_common();
  progenitor_->save_curve();
}

void derived_int_cur::restore_derived() {
  restore_common();
  progenitor_ = required_part(restore_curve());
}

// ---- proj_int_cur

proj_int_cur::proj_int_cur(curve const& projected, QELinterval const& range, surface const& target,
                           opt_ref<QELpar_pos const> start_guess)
    : proj_int_cur(projected, range, nullptr, 0.0, target,
                   start_guess ? construct_bs2_curve(projected, range, target, 0.0, start_guess) : nullptr, true) {}

proj_int_cur::proj_int_cur(curve const& projected, QELinterval const& range, bs3_curve_ptr approximation, double fitol,
                           surface const& target, bs2_curve_ptr target_pcur, bool as_first)
    : derived_int_cur(projected, range), target_side_(as_first ? 0 : 1) {
  if (target.undefined()) sys_error(SURFACE_UNDEFINED);
  // A caller may leave out the feet, and they are then found here. A surface without parameters
  // has to do without them, so code that uses them must allow for null.
  if (!target_pcur && target.parametric()) target_pcur = construct_bs2_curve(projected, range, target);
  set_surface(target_side_, target, std::move(target_pcur));
  if (approximation && approximation->range() == range) {
    set_approximation(std::move(approximation), fitol > 0.0 ? fitol : QELresfit);
  }
}

void proj_int_cur::set_other_surface(surface const& other, bs2_curve_ptr pcur) {
  set_surface(1 - target_side_, other, std::move(pcur));
}

use_handle<int_cur> proj_int_cur::copy() const { return new proj_int_cur(*this); }

QELposition proj_int_cur::evaluate_exact(double t, std::span<QELvector> derivatives, int side) const {
  QELposition const point = progenitor().evaluate(t, derivatives, side);
  surface_foot const foot = foot_along(*surf(target_side_), given_pcur(target_side_), t, point, !derivatives.empty());
  // The foot moves at another speed than the point above it. A point 2 from the centre of a sphere
  // of radius 1, moving sideways at speed 4, has a foot that moves at speed 2.
  if (!derivatives.empty()) derivatives[0] = foot_velocity(foot, point, derivatives[0]);
  return foot.point;
}

void proj_int_cur::extend(QELinterval const& wanted) {
  // The old range and feet must be taken before the base class extends the curve, for they tell
  // afterwards whether it grew and where to continue from.
  QELinterval const own = range();
  bs2_curve_ptr const old_feet = bs2_curve_copy(given_pcur(target_side_));
  derived_int_cur::extend(wanted);
  if (range() == own) return;
  if (old_feet) {
    *given_pcur(target_side_) = *regrown_feet(progenitor(), range(), *writable_surf(target_side_), *old_feet);
    set_form(form());
  }
  // On the other surface the prolonged parameter curve only shows where the surface has to grow.
  // It is then dropped, as nothing ties its new ends to the projected curve, while the surface
  // stays.
  if (int const other = 1 - target_side_; given_pcur(other)) {
    given_pcur(other)->extend(range());
    extend_surface_under(*writable_surf(other), *given_pcur(other), own);
    set_surface(other, *surf(other), nullptr);
  }
}

void proj_int_cur::save_data() const {
  save_derived();
  write_int(target_side_);
}

use_handle<subtype_object> proj_int_cur::restore() {
  use_handle<proj_int_cur> const restored = new proj_int_cur;
  restored->restore_derived();
  restored->target_side_ = read_int(0, 1);
  // Only the surface is required, because a projection may have been saved without feet.
  if (!restored->surf(restored->target_side_)) restore_failed("projection lacks its surface");
  return restored;
}

// ---- normal_offset_int_cur

normal_offset_int_cur::normal_offset_int_cur(curve const& on_surface, QELinterval const& range, surface const& support,
                                             double distance)
    : derived_int_cur(on_surface, range), support_(support.copy_surf()), distance_(distance) {
  // Without parameters on the support there are no feet, and feet_ stays null.
  if (support.parametric()) feet_ = construct_bs2_curve(on_surface, range, support);
}

use_handle<int_cur> normal_offset_int_cur::copy() const { return new normal_offset_int_cur(*this); }

QELposition normal_offset_int_cur::evaluate_exact(double t, std::span<QELvector> derivatives, int side) const {
  QELposition const point = progenitor().evaluate(t, derivatives, side);
  surface_foot const foot = foot_along(*support_, feet_.get(), t, point, !derivatives.empty());
  if (!derivatives.empty()) {
    // The offset point also moves because the normal turns. On a sphere of radius 5 with an
    // outward normal, an offset of 1 makes the first derivative 6/5 of the original.
    derivatives[0] += distance_ * foot.curvatures.normal_change(foot_velocity(foot, point, derivatives[0]));
  }
  return point + distance_ * foot.normal;
}

void normal_offset_int_cur::transform(QELtransf const& transf) {
  derived_int_cur::transform(transf);
  support_ = transformed_copy(*support_, transf);
  distance_ *= transf.scaling();
}

void normal_offset_int_cur::extend(QELinterval const& wanted) {
  derived_int_cur::extend(wanted);
  // The base class has already grown the progenitor. If the feet cover the new range there is
  // nothing left to do, and without feet there is nothing to rebuild.
  if (!feet_ || feet_->range() == range()) return;
  // The support is grown as a copy and put in place only after the feet have been found on it, so
  // the surface held until then is never altered.
  auto grown = support_->copy_surf();
  feet_ = regrown_feet(progenitor(), range(), *grown, *feet_);
  support_ = std::move(grown);
}

void normal_offset_int_cur::save_data() const {
  save_derived();
  support_->save_surface();
  bs2_curve_save(feet_.get());
  write_real(distance_);
}

use_handle<subtype_object> normal_offset_int_cur::restore() {
  use_handle<normal_offset_int_cur> const restored = new normal_offset_int_cur;
  restored->restore_derived();
  restored->support_ = required_part(restore_surface());
  restored->feet_ = bs2_curve_restore();
  restored->distance_ = read_real();
  return restored;
}

std::unique_ptr<curve> make_offset_curve(surface const& support, curve const& on_surface, double distance) {
  // An offset curve that cannot be made, as here or for a circle shrunk to its centre, is reported
  // by null.
  if (on_surface.type() == degenerate_curve_type) return nullptr;
  normal_pattern const normals(on_surface, support, nullptr);
  // If the normal is the same all along the curve, the offset is just the curve moved. A distance
  // of zero takes this way too and gives a plain copy.
  if (normals.constant || distance == 0.0) {
    return transformed_copy(on_surface, translate_transf(distance * normals.normal));
  }
  if (normals.turning) {
    auto circle = std::make_unique<ellipse>(as<ellipse>(on_surface));
    QELvector const radius = circle->eval_position(normals.t) - circle->centre;
    // Only the radial part of the normal changes the radius, the rest lifts the circle along its
    // axis. With radius 2, distance 5 and a normal of 0.6 outwards and 0.8 upwards, the factor is
    // 2.5, so the radius becomes 5 and the centre rises by 4.
    circle->major_axis *= 1.0 + distance * dot(normals.normal, radius) / radius.len_sq();
    circle->centre += distance * dot(normals.normal, circle->normal) * circle->normal;
    return circle->major_axis.is_zero() ? nullptr : std::move(circle);
  }
  return std::make_unique<intcurve>(
      make_handle<normal_offset_int_cur>(on_surface, on_surface.param_range(), support, distance));
}

// ---- planar_offset_int_cur

planar_offset_int_cur::planar_offset_int_cur(curve const& planar, QELinterval const& range,
                                             QELunit_vector const& normal, double distance)
    : derived_int_cur(planar, range), normal_(normal), distance_(distance) {
  if (!is_direction(normal) || !std::isfinite(distance)) sys_error(CURVE_BAD_DATA);
}

use_handle<int_cur> planar_offset_int_cur::copy() const { return new planar_offset_int_cur(*this); }

QELposition planar_offset_int_cur::evaluate_exact(double t, std::span<QELvector> derivatives, int side) const {
  QELvector d[3];
  // The offset depends on the tangent, so the progenitor is asked for one derivative more than the
  // caller wants. The array of three therefore allows two.
  QELposition const point = progenitor().evaluate(t, std::span(d, derivatives.size() + 1), side);
  // The lower limit on the speed keeps the divisions below from failing where the curve stands
  // still.
  double const speed = std::max(d[0].len(), QELresmch);
  QELvector const tangent = d[0] / speed;
  double const speed_rate = dot(tangent, d[1]);
  // The first derivative is speed times tangent. Differentiating that product once and twice, and
  // solving for the newest rate of the tangent, gives the expressions here and in the table that
  // follows.
  QELvector const turning = (d[1] - speed_rate * tangent) / speed;
  double const speed_acceleration = dot(turning, d[1]) + dot(tangent, d[2]);
  QELvector const tangent_rates[] = {turning,
                                     (d[2] - speed_acceleration * tangent - 2.0 * speed_rate * turning) / speed};
  for (std::size_t k = 0; k < derivatives.size(); ++k) {
    derivatives[k] = d[k] + distance_ * cross(tangent_rates[k], normal_);
  }
  // The offset goes along tangent cross normal, which points outwards on a circle that runs
  // anticlockwise about the normal. At radius 2 and distance 1 the point lies 3 from the centre.
  return point + distance_ * cross(tangent, normal_);
}

void planar_offset_int_cur::transform(QELtransf const& transf) {
  derived_int_cur::transform(transf);
  // A reflection reverses the cross product of tangent and normal, so the normal is turned to keep
  // the offset on the image of its old side.
  normal_ = transf.reflect() ? -(normal_ * transf) : normal_ * transf;
  distance_ *= transf.scaling();
}

void planar_offset_int_cur::save_data() const {
  save_derived();
  write_vector(normal_);
  write_real(distance_);
}

use_handle<subtype_object> planar_offset_int_cur::restore() {
  use_handle<planar_offset_int_cur> const restored = new planar_offset_int_cur;
  restored->restore_derived();
  restored->normal_ = read_unit_vector();
  restored->distance_ = read_real();
  return restored;
}

std::unique_ptr<curve> sg_offset_planar_curve(curve const& planar, QELinterval const& range, double distance,
                                              QELunit_vector const& normal) {
  if (CUR_is_straight(planar)) {
    auto line = transformed_copy(planar, translate_transf(distance * cross(planar.eval_direction(0.0), normal)));
    line->limit(range);
    return line;
  }
  if (CUR_is_ellipse(planar) && as<ellipse>(planar).circular()) {
    auto circle = std::make_unique<ellipse>(as<ellipse>(planar));
    // The circle grows if its normal agrees with the given one and shrinks otherwise: radius 5 and
    // distance 2 give 7 or 3. This matches the side that planar_offset_int_cur takes.
    double const radius = circle->major_axis_length() + sign_of(dot(circle->normal, normal)) * distance;
    if (radius <= QELresabs) return nullptr;
    circle->major_axis = radius * normalise(circle->major_axis);
    circle->limit(range);
    return circle;
  }
  // A range that is no proper stretch gives way to the curve's own range.
  QELinterval const stretch = is_stretch(range) ? range : planar.param_range();
  return std::make_unique<intcurve>(make_handle<planar_offset_int_cur>(planar, stretch, normal, distance));
}

}  // namespace qel
