/*
 * Defines surfaces by a rule over other geometry: a surface at a fixed distance from a progenitor,
 * a ruled surface between two curves, and the sum of two curves. Each evaluates its parts exactly
 * and combines their derivatives. The parts may be shared between definitions, so transforming and
 * extending put changed copies in their place. They are held without limits, and the ranges kept
 * beside them say what counts. offset_surface() prefers a surface of the same simple kind and
 * builds a procedural one only when there is none.
 */
#include "kernel/geometry/procedural_surfaces.hpp"

#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/discontinuity_info.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/src/curve_on_surface.hpp"
#include "kernel/geometry/src/geometry_support.hpp"

namespace qel {

namespace {

subtype_registration const offset_registration("offset_surface", &off_spl_sur::restore);
subtype_registration const ruled_registration("rulesur", &ruled_spl_sur::restore);
subtype_registration const sum_registration("sum_surface", &sum_spl_sur::restore);

closed_forms form_of_patch(surface const& shape, int direction, QELinterval const& range) {
  closed_forms const form = shape.natural_form(direction);
  // A surface that closes on itself is open again once the limits cut a part out of it, as with
  // half a cylinder.
  return limits_keep_whole(shape.natural_range(direction), form, range) ? form : OPEN;
}

// Extends a curve that other definitions may share.
QELinterval extend_shared(std::shared_ptr<curve const>& shape, QELinterval const& own, QELinterval const& wanted) {
  // If the curve already covers what is wanted, no copy is made and the sharing goes on.
  if (own >> wanted) return own;
  auto grown = shape->make_copy();
  QELinterval const reached = extend_stretch(*grown, own, wanted);
  shape = std::move(grown);
  return reached;
}

// Moves a signed radius, and says whether anything is left.
bool offset_radius(double& radius, double distance, double least = 0.0) {
  // The sign must be taken before the radius moves, or passing through zero would go unnoticed. A
  // radius of -5 moved by 2 leaves -3, which passes, but moved by 6 it becomes 1 and fails.
  double const sense = sign_of(radius);
  radius += distance;
  return sense * radius > least + QELresabs;
}

std::unique_ptr<surface> offset_circular_cone(cone const& original, double distance) {
  auto moved = std::make_unique<cone>(original);
  double const old_radius = original.base.major_axis_length();
  // The outward normal of a cone leans against its axis, so an offset changes the radius by the
  // cosine and moves the base by the sine. With cosine 0.8, sine 0.6, radius 4 and distance 5, the
  // radius becomes 8 and the base moves back by 3.
  double radius = old_radius + distance * original.cosine_angle;
  moved->base.centre -= distance * original.sine_angle * original.base.normal;
  if (radius <= QELresabs) {
    // A cylinder has no apex to pass, and its zero sine could not be divided by below.
    if (original.cylinder()) return nullptr;
    // The base has passed the apex, so slides to where the cone is.
    moved->base.centre += (old_radius - radius) * original.cosine_angle / original.sine_angle * original.base.normal;
    // The base has moved along the cone, so limits measured from the old one would no longer fit.
    moved->unlimit_u();
    radius = old_radius;
  }
  moved->base.major_axis *= radius / old_radius;
  return moved;
}

}  // namespace

// ---- off_spl_sur

off_spl_sur::off_spl_sur(surface const& progenitor, QELpar_box const& range, double distance)
    : progenitor_(progenitor.unsubset()), distance_(distance) {
  if (!std::isfinite(distance)) sys_error(SURFACE_BAD_DATA);
  for (int const d : {u_direction, v_direction}) {
    // Both directions need a proper stretch, because the progenitor is held without limits and the
    // ranges set here are all that bounds the offset.
    if (!is_stretch(range.range(d))) sys_error(SURFACE_BAD_RANGE);
    set_range(d, range.range(d));
    set_form(d, form_of_patch(progenitor, d, range.range(d)));
  }
}

use_handle<spl_sur> off_spl_sur::copy() const { return new off_spl_sur(*this); }

QELposition off_spl_sur::evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                                        int v_side) const {
  surface_derivs base;
  // The normal is built from first derivatives, so each derivative of the offset needs one order
  // more of the progenitor.
  base.order = order + 1;
  base.P = progenitor_->evaluate(uv, base.order, base.d, u_side, v_side);
  normal_derivs normals;
  if (evaluate_normal_derivs(base, normals, order) < 0) {
    // Where the derivatives give no normal, the progenitor is asked for its own. That one already
    // has the right sense, whereas the one made from derivatives has to be turned if the
    // parameters are left-handed.
    normals.N = progenitor_->eval_normal(uv);
  } else if (progenitor_->left_handed_uv()) {
    normals.negate();
  }
  for (int k = 0; k < derivatives_up_to(order); ++k) derivatives[k] = base.d[k] + distance_ * normals.d[k];
  return base.P + distance_ * normals.N;
}

std::vector<double> off_spl_sur::discontinuities(int direction, int order) const {
  // A jump in a derivative of the progenitor shows one order lower in the offset, again because
  // the normal uses up one derivative. Asking for order 1 therefore looks at the progenitor up to
  // order 2.
  return progenitor_->subset(range())->discontinuities(direction, order + 1);
}

// Parallel surfaces have their feet at the same parameters, and the progenitor's are cheaper to find.
QELpar_pos off_spl_sur::relax_to_foot(QELposition const& point, QELpar_pos const& guess,
                                      QELpar_box const& bounds) const {
  QELpar_pos const uv = progenitor_->param(point, guess);
  return bounds >> uv ? bounds.clamp(uv) : spl_sur::relax_to_foot(point, guess, bounds);
}

void off_spl_sur::transform(QELtransf const& transf) {
  spl_sur::transform(transf);
  progenitor_ = transformed_copy(*progenitor_, transf);
  distance_ *= transf.scaling();
}

void off_spl_sur::extend(QELpar_box const& wanted) {
  auto grown = progenitor_->subset(range());
  // Joining the old range ensures that extending never makes the surface smaller, whatever the
  // progenitor could reach.
  QELpar_box const reached = extend_surface(*grown, wanted) | range();
  // The limits served only to say where growth starts. They go before the copy is stored, as the
  // constructor also strips them.
  grown->unlimit();
  progenitor_ = std::move(grown);
  for (int const d : {u_direction, v_direction}) {
    set_range(d, reached.range(d));
    set_form(d, form_of_patch(*progenitor_, d, reached.range(d)));
  }
}

void off_spl_sur::save_data() const {
  progenitor_->save_surface();
  write_interval(u_range());
  write_interval(v_range());
  write_real(distance_);
}

use_handle<subtype_object> off_spl_sur::restore() {
  auto const progenitor = required_part(restore_surface());
  // Braces make the two reads happen from left to right, so u comes before v as it was written.
  // Parentheses would leave the order open.
  QELpar_box const range{read_interval(), read_interval()};
  // The constructor runs its checks and works out the forms again, which is why the forms are not
  // saved.
  return new off_spl_sur(*progenitor, range, read_real());
}

std::unique_ptr<surface> offset_surface(surface const* original, QELbox const& region, double distance) {
  if (!original || original->undefined()) return nullptr;
  if (distance == 0.0) return original->copy_surf();
  if (is_plane(original)) {
    return transformed_copy(*original, translate_transf(distance * as<plane>(original)->normal));
  }
  if (is_cone(original) && as<cone>(original)->circular()) {
    return offset_circular_cone(*as<cone>(original), distance);
  }
  if (is_sphere(original)) {
    auto ball = std::make_unique<sphere>(*as<sphere>(original));
    return offset_radius(ball->radius, distance) ? std::move(ball) : nullptr;
  }
  if (is_torus(original)) {
    auto ring = std::make_unique<torus>(*as<torus>(original));
    // If the major radius is negative, the minor radius must stay larger than its size: with -3, a
    // minor radius of 5 may shrink to 4 but not to 2.
    return offset_radius(ring->minor_radius, distance, std::max(0.0, -ring->major_radius)) ? std::move(ring) : nullptr;
  }
  if (auto const* offset = spl_sur_of<off_spl_sur>(*original)) {
    surface const& base = offset->progenitor();
    // An offset of an offset is taken from the first progenitor, so definitions do not nest. If
    // the two surfaces differ in handedness the new distance counts the other way: 3 followed by 2
    // gives 5 or 1.
    double const sense = original->left_handed_uv() == base.left_handed_uv() ? 1.0 : -1.0;
    auto const sum = make_handle<off_spl_sur>(base, original->param_range(), offset->distance() + sense * distance);
    return std::make_unique<spline>(sum, original->left_handed_uv());
  }
  // A point of the offset lies within the distance of its foot, so the region is widened by that
  // much to catch all the feet that matter. If the surface has none there, the result is null.
  QELpar_box const range = original->param_range(enlarge_box(region, std::fabs(distance)));
  if (range.empty()) return nullptr;
  return std::make_unique<spline>(make_handle<off_spl_sur>(*original, range, distance), original->left_handed_uv());
}

// ---- ruled_spl_sur

ruled_spl_sur::ruled_spl_sur(curve const& first, curve const& second, closed_forms closure)
    : rails_{first.unsubset(), second.unsubset()}, unit_ranges_{first.param_range(), second.param_range()} {
  if (!unit_ranges_[0].finite() || !unit_ranges_[1].finite() || unit_ranges_[0].empty() || unit_ranges_[1].empty()) {
    sys_error(CURVE_BAD_RANGE);
  }
  if (closure == CLOSURE_UNSET) {
    // The surface closes in u only if both rails do, since one open rail leaves a gap.
    closure = first.periodic() && second.periodic() ? PERIODIC : first.closed() && second.closed() ? CLOSED : OPEN;
  }
  // Both parameters start out from 0 to 1, and u is mapped onto each rail's own range. For a rail
  // over [2,6], u = 0.25 means 3.
  set_u_range({0.0, 1.0});
  set_v_range({0.0, 1.0});
  set_form(u_direction, closure);
}

std::size_t ruled_spl_sur::size() const {
  return sizeof(*this) + common_size() + rails_[0]->size() + rails_[1]->size();
}

use_handle<spl_sur> ruled_spl_sur::copy() const { return new ruled_spl_sur(*this); }

QELposition ruled_spl_sur::evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                                          int) const {
  QELposition ends[2];
  QELvector along[2][max_curve_order];
  for (int const r : {0, 1}) {
    ends[r] = rails_[r]->evaluate(unit_ranges_[r].interpolate(uv.u), std::span(along[r], order), u_side);
    double factor = 1.0;
    // The factor grows before it is used, so the k-th derivative takes the k-th power of the
    // length. On a range of length 4 the first derivative is multiplied by 4 and the second by 16.
    for (int k = 0; k < order; ++k) along[r][k] *= factor *= unit_ranges_[r].length();
  }
  std::fill_n(derivatives, derivatives_up_to(order), QELvector());
  for (int i = 1; i <= order; ++i) {
    // The surface is linear in v. Derivatives in u alone blend those of the rails, one step in v
    // gives their difference, and two or more steps in v leave the zeros filled in above.
    derivatives[derivative_index(i, 0)] = interpolate(uv.v, along[0][i - 1], along[1][i - 1]);
    derivatives[derivative_index(i - 1, 1)] = i == 1 ? ends[1] - ends[0] : along[1][i - 2] - along[0][i - 2];
  }
  return interpolate(uv.v, ends[0], ends[1]);
}

std::vector<double> ruled_spl_sur::discontinuities(int direction, int order) const {
  if (direction == v_direction) return {};
  discontinuity_info found;
  for (int const r : {0, 1}) {
    QELinterval const& unit = unit_ranges_[r];
    // After extending, u may run beyond 0 to 1, so the current range is mapped onto the rail.
    // Joints are mapped back: 5 on a rail over [2,6] becomes u = 0.75.
    for (double const t : rails_[r]->subset(u_range() * unit.length() + unit.start_pt())->discontinuities(order)) {
      found.add_discontinuity((t - unit.start_pt()) / unit.length(), order);
    }
  }
  return found.all_discontinuities(order);
}

std::unique_ptr<curve> ruled_spl_sur::param_line(surface const& owner, int running_direction,
                                                 double other_value) const {
  if (running_direction == u_direction) return spl_sur::param_line(owner, running_direction, other_value);
  QELvector d[2];
  QELposition const root = evaluate({other_value, 0.0}, 1, d);
  // Where the rails meet, the line in v shrinks to a point and there is no curve to return.
  return d[1].is_zero() ? nullptr : std::make_unique<straight>(root, d[1], d[1].len());
}

void ruled_spl_sur::transform(QELtransf const& transf) {
  spl_sur::transform(transf);
  for (auto& each : rails_) each = transformed_copy(*each, transf);
}

void ruled_spl_sur::extend(QELpar_box const& wanted) {
  // The rulings are straight, so v can grow without any change to the rails.
  set_v_range(v_range() | wanted.v_range());
  if (form(u_direction) != OPEN) return;
  QELinterval reached = u_range() | wanted.u_range();
  for (int const r : {0, 1}) {
    double const start = unit_ranges_[r].start_pt(), scale = unit_ranges_[r].length();
    if (scale == 0.0) continue;
    // Each rail is asked only for what the earlier one could reach, and what both reach counts. If
    // u up to 1.5 is wanted on a rail over [2,6], it must go to 8. If it stops at 7, u ends at
    // 1.25.
    reached &= (extend_shared(rails_[r], u_range() * scale + start, reached * scale + start) - start) * (1.0 / scale);
  }
  // The unit ranges stay as they were, so old parameters keep their points and only the range of u
  // widens.
  set_u_range(u_range() | reached);
}

void ruled_spl_sur::save_data() const {
  save_common();
  for (int const r : {0, 1}) {
    rails_[r]->save_curve();
    write_interval(unit_ranges_[r]);
  }
}

use_handle<subtype_object> ruled_spl_sur::restore() {
  use_handle<ruled_spl_sur> const restored = new ruled_spl_sur;
  restored->restore_common();
  for (int const r : {0, 1}) {
    restored->rails_[r] = required_part(restore_curve());
    restored->unit_ranges_[r] = read_interval();
  }
  return restored;
}

// ---- sum_spl_sur

sum_spl_sur::sum_spl_sur(curve const& u_curve, QELinterval const& u_range, curve const& v_curve,
                         QELinterval const& v_range)
    : curves_{u_curve.unsubset(), v_curve.unsubset()} {
  if (!is_stretch(u_range) || !is_stretch(v_range)) sys_error(SURFACE_BAD_RANGE);
  set_u_range(u_range);
  set_v_range(v_range);
  for (int const d : {u_direction, v_direction}) set_form(d, form_of_stretch(*curves_[d], range(d)));
}

std::size_t sum_spl_sur::size() const {
  return sizeof(*this) + common_size() + curves_[0]->size() + curves_[1]->size();
}

use_handle<spl_sur> sum_spl_sur::copy() const { return new sum_spl_sur(*this); }

QELposition sum_spl_sur::evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                                        int v_side) const {
  QELvector in_u[max_curve_order], in_v[max_curve_order];
  // Points cannot be added, so the second curve counts as a vector from the origin.
  QELposition const point = curves_[0]->evaluate(uv.u, std::span(in_u, order), u_side) +
                            curves_[1]->evaluate(uv.v, std::span(in_v, order), v_side).from_origin();
  // The two curves do not affect each other, so the mixed derivative stays zero.
  std::fill_n(derivatives, derivatives_up_to(order), QELvector());
  for (int k = 1; k <= order; ++k) {
    derivatives[derivative_index(k, 0)] = in_u[k - 1];
    derivatives[derivative_index(0, k)] = in_v[k - 1];
  }
  return point;
}

std::vector<double> sum_spl_sur::discontinuities(int direction, int order) const {
  return curves_[direction]->subset(range(direction))->discontinuities(order);
}

std::unique_ptr<curve> sum_spl_sur::param_line(surface const&, int running_direction, double other_value) const {
  // Holding one parameter fixed makes that curve a constant shift, so the line is simply the other
  // curve moved.
  QELvector const shift = curves_[1 - running_direction]->eval_position(other_value).from_origin();
  return transformed_copy(*curves_[running_direction], translate_transf(shift));
}

void sum_spl_sur::transform(QELtransf const& transf) {
  spl_sur::transform(transf);
  curves_[0] = transformed_copy(*curves_[0], transf);
  // Only one of the two may take the translation, or the sum would move twice: a shift by 5 would
  // move the surface by 10.
  curves_[1] = transformed_copy(*curves_[1], transf * translate_transf(-transf.translation()));
}

void sum_spl_sur::extend(QELpar_box const& wanted) {
  for (int const d : {u_direction, v_direction}) {
    if (form(d) != OPEN) continue;
    set_range(d, extend_shared(curves_[d], range(d), wanted.range(d)));
    set_form(d, form_of_stretch(*curves_[d], range(d)));
  }
}

void sum_spl_sur::save_data() const {
  for (int const d : {u_direction, v_direction}) {
    curves_[d]->save_curve();
    write_interval(range(d));
  }
}

use_handle<subtype_object> sum_spl_sur::restore() {
  auto const u_curve = required_part(restore_curve());
  QELinterval const u_range = read_interval();
  auto const v_curve = required_part(restore_curve());
  // Only one read is left among the arguments, so their unspecified order of evaluation cannot mix
  // up the data.
  return new sum_spl_sur(*u_curve, u_range, *v_curve, read_interval());
}

}  // namespace qel
