/*
 * Answers questions about a blend's shape for a support and the one after it: the section at a
 * parameter, the centre and normal there, the parameter nearest a point, and the range along the
 * blend. Spline surfaces, analytic surfaces and a ball at rest each answer in their own way. The
 * surface kinds draw sections as parameter lines through section_line, while the ball builds an
 * arc from its two contact points. Extending a spline blend grows the surface first and then
 * renews the springs and pcurves of both supports, because these must cover the new range.
 */
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"

#include <cmath>
#include <numbers>

#include "blnd/blend_util_error/blend_messages.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/blend_surfaces/spring_int_cur.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/pcurve.hpp"

namespace qel {

namespace {

constexpr double turn = 2.0 * std::numbers::pi;

// A spring runs along its blend, which has grown already. To extend it would be to extend another copy of the blend.
bool run_along(surface const& grown, curve& line) {
  // Any other kind of curve is refused with false, and the caller then extends it in the ordinary
  // way.
  auto const* const spring = int_cur_of<spring_int_cur>(line);
  if (!spring) return false;
  auto& renewed = static_cast<intcurve&>(line);
  // The sense is read first because the assignment below replaces the whole curve, and the new one
  // has to run the same way.
  bool const reversed = renewed.reversed();
  renewed = intcurve(new spring_int_cur(grown, spring->side()), reversed);
  return true;
}

// After the geometry has grown, the contact of one support has to cover it again.
void follow_extension(support_entity& support, surface const& grown, blend_support const& side,
                      QELinterval const& range, bool periodic) {
  bl_point_curve& spring = *support.point_curve;
  if (!spring.cur()) {
    // A point has nothing to extend, so a new one is made with the same place and tolerance over
    // the wider range.
    support.point_curve = std::make_unique<bl_point_curve>(spring.point(), range, periodic, spring.tolerance());
  } else {
    if (!run_along(grown, *spring.cur())) extend_curve(*spring.cur(), range);
    // The limits are lifted before the pcurve is taken again, so that the stored pcurve belongs to
    // the grown curve.
    spring.cur()->unlimit();
    spring.pp_pcur().pc = spring.cur()->pcur(1);
  }
  if (!support.pp_pcur) return;
  // The support gets its own copy of the side's curve, not a share in it.
  if (bs2_curve_def const* path = side.get_bs2_curve())
    support.pp_pcur->set_bs2(std::make_unique<bs2_curve_def>(*path));
  if (side.get_surface()) support.pp_pcur->sf = side.get_surface();
}

}  // namespace

blend_geom::blend_geom(support_entity* support, std::unique_ptr<surface> shape)
    : surface_(std::move(shape)), support_(support) {}
blend_geom::~blend_geom() = default;

// Only the contact's parameter counts, and the rest is left to the eval_ent_ent of the kind in
// hand.
void blend_geom::eval_xcrv_info(blend_int const* contact, opt_ref<QELposition> reference, opt_ref<QELposition> spine,
                                opt_ref<QELunit_vector> normal) const {
  eval_ent_ent(contact->param(), reference, spine, normal);
}

// The fallback for a kind that does not define its own growth: asking it to extend is an internal
// error.
void blend_geom::extend(QELinterval const&) { sys_error(BL_INTERNAL_ERR); }

void blend_geom::full_size(SizeAccumulator& total, bool count_self) const {
  if (count_self) total += sizeof(*this);
  total += surface_->size();
}

// `runs_in_u` means that the line runs along u with v fixed at `t`, and otherwise the reverse.
std::unique_ptr<bl_point_curve> blend_geom::section_line(bool runs_in_u, double t, bool negate) const {
  std::unique_ptr<curve> line = surface_->param_line(runs_in_u ? u_direction : v_direction, t);
  if (!line) {
    // With no line to be had, the section becomes a single point, evaluated at the middle of the
    // other parameter, with a nominal range of 0 to 1.
    QELpar_pos const uv = runs_in_u ? QELpar_pos(surface_->param_range_u().mid_pt(), t)
                                    : QELpar_pos(t, surface_->param_range_v().mid_pt());
    return std::make_unique<bl_point_curve>(surface_->eval_position(uv), QELinterval(0.0, 1.0), false, QELresabs);
  }
  // Negation must come before the pcurve is taken, or line and pcurve would run in opposite
  // directions.
  if (negate) line->negate();
  std::unique_ptr<pcurve> path = line->pcur(1);
  return std::make_unique<bl_point_curve>(std::move(path), std::move(line), surface_.get(), QELresabs);
}

// ---- On a blend spline surface

blend_geom_spl::blend_geom_spl(support_entity* support, std::unique_ptr<surface> shape, bool first_is_left)
    : blend_geom(support, std::move(shape)), first_is_left_(first_is_left) {}

// The surface must hold a blend spline, since the result is dereferenced without a test.
blend_spl_sur const& blend_geom_spl::blend_spline() const { return *spl_sur_of<blend_spl_sur>(sf()); }

std::unique_ptr<bl_point_curve> blend_geom_spl::cross_curve(blend_int const* contact) const {
  // Sections run in u at a fixed v, and are turned round unless the surface's parameters are
  // left-handed.
  return section_line(true, contact->param(), !sf().left_handed_uv());
}

void blend_geom_spl::eval_ent_ent(double t, opt_ref<QELposition> reference, opt_ref<QELposition> spine,
                                  opt_ref<QELunit_vector> normal) const {
  // Derivatives cost more, so they are asked for only when the caller wants the normal.
  v_bl_contacts const section = blend_spline().eval_section(t, normal ? 1 : 0);
  reference.set(section.reference);
  spine.set(section.centre());
  if (normal) *normal = section.normal;
}

QELinterval blend_geom_spl::range() const { return sf().param_range_v(); }
double blend_geom_spl::period() const { return sf().param_period_v(); }

double blend_geom_spl::ref_param(QELposition const& near, opt_ref<double const> guess) const {
  CVEC on_spine = blend_spline().spine_cvec();
  // A guess replaces the starting parameter of the relaxation, which can decide which of several
  // near places is found.
  if (guess) on_spine.overwrite(*guess);
  on_spine.estimate_and_relax(near);
  double t = on_spine.base_t();
  // Whole periods bring the result closest to the middle of the range: with period 6, middle 13
  // and t = 1, two periods are added and the answer is 13.
  if (double const period = blend_spline().def_curve().param_period(); period > 0.0)
    t += period * std::round((range().mid_pt() - t) / period);
  return t;
}

void blend_geom_spl::extend(QELinterval const& wanted) {
  // Uniting the wanted range with the present one means that the surface grows but never shrinks.
  extend_surface(sf(), QELpar_box(sf().param_range_u(), range() | wanted));
  sf().unlimit();
  support_entity& first = *support();
  // The first support may lie on either side, so the flag decides which side's data goes to it and
  // which to the next. range() is read again below and by now gives the grown range.
  blend_surface_side const side = first_is_left_ ? blend_left : blend_right;
  blend_surface_side const other = first_is_left_ ? blend_right : blend_left;
  follow_extension(first, sf(), blend_spline().support(side), range(), sf().periodic_v());
  follow_extension(*first.next(), sf(), blend_spline().support(other), range(), sf().periodic_v());
}

// ---- On an analytic surface

blend_geom_par::blend_geom_par(support_entity* support, std::unique_ptr<surface> shape, bool along_v)
    : blend_geom(support, std::move(shape)), along_v_(along_v) {}
blend_geom_par::~blend_geom_par() = default;

std::unique_ptr<bl_point_curve> blend_geom_par::cross_curve(blend_int const* contact) const {
  // The section runs across the blend, in u when the blend runs along v. Swapping the two
  // parameters also swaps the handedness, so the test for turning it round depends on both.
  return section_line(along_v_, contact->param(), along_v_ != sf().left_handed_uv());
}

void blend_geom_par::eval_ent_ent(double t, opt_ref<QELposition> reference, opt_ref<QELposition> spine,
                                  opt_ref<QELunit_vector> normal) const {
  // Three points at 0, one third and two thirds of the way across define the circle. The far end
  // is avoided because a section that closes on itself would give the first point twice.
  QELinterval const across = along_v_ ? sf().param_range_u() : sf().param_range_v();
  auto const at = [&](double fraction) {
    double const s = across.start_pt() + fraction * across.length();
    return along_v_ ? QELpar_pos(s, t) : QELpar_pos(t, s);
  };
  surface_derivs const middle = sf().eval_derivs(at(1.0 / 3.0), 1);
  QELposition const from = sf().eval_position(at(0.0));
  QELposition const to = sf().eval_position(at(2.0 / 3.0));

  // The circle through the three points.
  QELposition centre = middle.P;
  QELvector axis = sf().eval_normal(at(1.0 / 3.0));
  // When all three points coincide the section has shrunk to a point, which then serves as the
  // centre, with the surface normal as axis.
  if (!same_point(middle.P, from) || !same_point(middle.P, to)) {
    QELvector const a = middle.P - from;
    QELvector const b = to - from;
    axis = cross(a, b);
    QELvector const across_b = cross(b, axis);
    // From the middle of the chord, go square to it until all three points are equally far. For
    // points (0,0), (0,2) and (2,0) in that order, the chord's middle is (1,0), the step is (0,1)
    // and the centre (1,1).
    centre = from + 0.5 * b + 0.5 * dot(middle.P - to, a) / dot(a, across_b) * across_b;
  }
  reference.set(centre);
  spine.set(centre);
  QELvector const along = along_v_ ? middle.Sv() : middle.Su();
  // The cross product may point either way, so it is turned to agree with the direction in which
  // the blend runs.
  if (normal) *normal = normalise(dot(axis, along) < 0.0 ? -axis : axis);
}

QELinterval blend_geom_par::range() const { return along_v_ ? sf().param_range_v() : sf().param_range_u(); }
double blend_geom_par::period() const { return along_v_ ? sf().param_period_v() : sf().param_period_u(); }

double blend_geom_par::ref_param(QELposition const& near, opt_ref<double const> guess) const {
  QELpar_pos uv;
  if (guess) {
    // The guess covers only the parameter along the blend, so the search starts midway across.
    QELpar_pos const from = along_v_ ? QELpar_pos(sf().param_range_u().mid_pt(), *guess)
                                     : QELpar_pos(*guess, sf().param_range_v().mid_pt());
    uv = sf().find_foot(near, from).uv;
  } else {
    uv = sf().find_foot(near).uv;
  }
  return along_v_ ? uv.v : uv.u;
}

bl_point_curve* blend_geom_par::spine() {
  // The spine is made on first demand and kept, so later calls return the same object.
  if (spine_) return spine_.get();
  if (is_sphere(&sf())) {
    QELposition const& centre = as<sphere>(sf()).centre;
    // A sphere's spine is just its centre, repeated over a periodic range of one turn about zero.
    spine_ = std::make_unique<bl_point_curve>(centre, QELinterval(-0.5 * turn, 0.5 * turn), true, QELresabs);
  } else if (is_cone(&sf()) || is_torus(&sf())) {
    std::unique_ptr<curve> path;
    // For a cone or torus the path comes from blend_surface_radius. If that leaves none, or for
    // another surface, the result is null and callers must allow for it.
    blend_surface_radius(sf(), path);
    if (path) spine_ = std::make_unique<bl_point_curve>(std::move(path), nullptr, nullptr, QELresabs);
  }
  return spine_.get();
}

void blend_geom_par::full_size(SizeAccumulator& total, bool count_self) const {
  blend_geom::full_size(total, count_self);
  // The spine counts towards the size only once it has been made.
  if (spine_) spine_->full_size(total);
}

// ---- On a ball that stands still

blend_geom_ball::blend_geom_ball(support_entity* support, std::unique_ptr<surface> shape, double start)
    : blend_geom(support, std::move(shape)), start_(start) {
  QELposition const& centre = as<sphere>(sf()).centre;
  // range() and period() look at the supports' springs, so these must be in place before the ball
  // is constructed.
  spine_ = std::make_unique<bl_point_curve>(centre, range(), period() > 0.0, QELresabs);
}
blend_geom_ball::~blend_geom_ball() = default;

curve const& blend_geom_ball::circle() const {
  // One contact of the ball may be a single point. The other must then be a curve, since it
  // supplies the parameters for the whole blend.
  curve const* const first = support()->point_curve->cur();
  return first ? *first : *support()->next()->point_curve->cur();
}

std::unique_ptr<bl_point_curve> blend_geom_ball::cross_curve(blend_int const* contact) const {
  support_entity const* const first = support();
  // The first support's `reversed` tells which of the two is on the left, so the arc goes from
  // right to left whichever comes first.
  support_entity const* const left = first->reversed ? first : first->next();
  support_entity const* const right = first->reversed ? first->next() : first;
  QELposition const& centre = spine_->point();
  QELvector const from = right->point_curve->eval_position(contact->param()) - centre;
  QELvector const to = left->point_curve->eval_position(contact->param()) - centre;
  // With a ratio of 1 the ellipse is a circle whose zero angle is at the right contact, so
  // limiting it to the angle between the two leaves just the arc.
  auto section = std::make_unique<ellipse>(centre, cross(from, to), from, 1.0);
  section->limit({0.0, angle_between(from, to)});
  return std::make_unique<bl_point_curve>(std::unique_ptr<pcurve>(), std::move(section), nullptr, QELresabs);
}

void blend_geom_ball::eval_ent_ent(double t, opt_ref<QELposition> reference, opt_ref<QELposition> spine,
                                   opt_ref<QELunit_vector> normal) const {
  QELposition const& centre = spine_->point();
  reference.set(centre);
  spine.set(centre);
  if (!normal) return;
  // The section plane holds the centre and both contacts. When these are in line the product is
  // zero, and the direction of the circle itself is used instead.
  QELvector const across = cross(support()->point_curve->eval_position(t) - centre,
                                 support()->next()->point_curve->eval_position(t) - centre);
  QELunit_vector const along = circle().eval_direction(t);
  *normal = across.is_zero() ? along : normalise(dot(across, along) < 0.0 ? -across : across);
}

QELinterval blend_geom_ball::range() const { return circle().param_range(); }
double blend_geom_ball::period() const { return circle().param_period(); }

double blend_geom_ball::ref_param(QELposition const& near, opt_ref<double const> guess) const {
  // The centre is equally far from every point of the circle, so no foot is meaningful there and
  // the stored start is returned.
  return same_point(near, spine_->point()) ? start_ : circle().foot_param(near, guess);
}

}  // namespace qel
