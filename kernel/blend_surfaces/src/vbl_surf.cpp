/*
 * Fills a ring of sides with one smooth patch and presents it as a spline surface. Each setter
 * turns a curve, a parameter curve or a point into a function of s from 0 to 1 that yields
 * position, derivative and normal. The first call that needs the patch spans it from these
 * functions and then drops them, so the sides have to be set before any evaluation, inversion, fit
 * or save. From then on the shared patch answers every query, while the parameter ranges may grow
 * beyond its domain.
 */
#include "kernel/blend_surfaces/vbl_surf.hpp"

#include "kernel/base/debug.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/base/messages/model.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/blend_surfaces/src/vbl_patch.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/grid_box.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/splines/surface_foot.hpp"

namespace qel {

namespace {

subtype_registration const registration("vertex_patch", &VBL_SURF::restore);

constexpr double fit_share = 5e-3;      // of the size of the patch
constexpr double longest_step = 0.4;    // of an inversion, in the domain
constexpr double sure_margin = 0.02;    // round the polygon
constexpr double continuation = 0.9;    // how far an inversion follows the patch beyond its range
constexpr double most_growth = 2.0;     // of the range, on each side
constexpr double usable_guess = 100.0;  // how far a parameter curve may be from its curve, in QELresfit

using neighbour_normal = std::function<QELunit_vector(double t, QELposition const& point, QELvector const& derivative)>;

// Where the side ends, on the turn of a periodic curve that makes it the right arc.
double end_of_arc(curve const& shape, double t0, double t1, vbl_side_kind kind) {
  double const turn = shape.natural_period();
  if (turn == 0.0) return t1;
  QELinterval const limits = shape.param_range();
  // A bounded piece of a closed curve: both ends are brought into its limits and their difference
  // is laid off from t0. With limits 0 to 4, a turn of 6, t0 = 1 and t1 = 9, the end becomes 1 + 3
  // - 1 = 3.
  if (!shape.periodic()) return t0 + reduce_to_range(limits, turn, t1) - reduce_to_range(limits, turn, t0);
  // A spring side runs towards increasing t, however long the arc: with a turn of 6, going from 5
  // to 1 ends at 7.
  if (kind == vbl_spring_side) return t1 < t0 ? t1 + turn : t1;
  // Other sides take the shorter way round. With a turn of 6, going from 1 to 5.5 ends at -0.5.
  // The tolerance leaves an arc of exactly half a turn as the caller gave it.
  return std::abs(t1 - t0) > 0.5 * turn + QELresnor ? nearest_periodic(t1, turn, t0) : t1;
}

// Zero fullness alone does not make a side positional; one smooth end is enough to ask for
// tangency.
bool is_tangent(vbl_side_style const& style) { return style.fullness > 0.0 || style.smooth0 || style.smooth1; }

vbl_boundary styled(vbl_side_style const& style) {
  vbl_boundary boundary;
  boundary.tangent = is_tangent(style);
  boundary.fullness = style.fullness;
  boundary.creased_corners = !style.smooth0 + !style.smooth1;
  boundary.facing = style.facing;
  return boundary;
}

// Without normals, the side is met in position only.
vbl_boundary along_curve(curve const& shape, double t0, double t1, vbl_side_style const& style,
                         neighbour_normal normal) {
  vbl_boundary boundary = styled(style);
  boundary.tangent = boundary.tangent && normal;
  // Dropping the function spares a positional side the foot searches on its neighbour; its samples
  // carry null_unitvec instead.
  if (!boundary.tangent) normal = nullptr;
  t1 = end_of_arc(shape, t0, t1, style.kind);
  // The sampler holds its own copy of the curve, since it is called only when the patch is
  // spanned, perhaps after the caller's curve has gone.
  boundary.at = [path = std::shared_ptr<curve const>(shape.make_copy()), t0, t1, normal](double s) {
    double const t = interpolate(s, t0, t1);
    QELvector derivative[1];
    // Takes the derivative from within the arc at either end, which matters where the curve has a
    // kink there. Going from 5 down to 2, s = 0 gives -1, the side below 5.
    QELposition const point = path->evaluate(t, derivative, (s < 0.5) == (t0 < t1) ? +1 : -1);
    // The factor turns a derivative by t into one by s, and reverses it on a side that runs
    // backwards. The normal function still gets the derivative by t.
    return vbl_boundary::sample{point, (t1 - t0) * derivative[0],
                                normal ? normal(t, point, derivative[0]) : null_unitvec};
  };
  return boundary;
}

vbl_boundary along_image(pcurve const& path, double t0, double t1, vbl_side_style const& style) {
  vbl_boundary boundary = styled(style);
  // Unlike along_curve, this uses t0 and t1 as they stand, so the caller has to choose the turn.
  boundary.at = [path, t0, t1](double s) {
    double const t = interpolate(s, t0, t1);
    QELpar_pos const uv = path.eval_position(t);
    QELpar_vec const rate = (t1 - t0) * path.eval_deriv(t);
    surface_derivs const at = path.surf().eval_derivs(uv, 1);
    // The chain rule carries the rate in the parameter plane over to space.
    return vbl_boundary::sample{at.P, rate.du * at.Su() + rate.dv * at.Sv(), path.surf().eval_normal(uv)};
  };
  return boundary;
}

}  // namespace

VBL_SURF::VBL_SURF(int sides) : sides_(sides) {
  if (sides < 1 || sides > max_sides) sys_error(VERTEX_PATCH_BAD_SIDE);
  boundaries_.resize(sides);
  // One or two sides take the box of the three-sided domain.
  QELpar_box const box = vbl_domain(std::max(sides, 3)).range();
  set_u_range(box.u_range());
  set_v_range(box.v_range());
}

VBL_SURF::VBL_SURF(VBL_SURF const& other) = default;
VBL_SURF::~VBL_SURF() = default;

QELpar_pos VBL_SURF::corner(int side) const {
  // The double remainder lets callers step backwards past side 0: with 5 sides, -1 gives 4.
  return vbl_domain(sides_).on_side((side % sides_ + sides_) % sides_, 0.0);
}

void VBL_SURF::set_boundary(int side, vbl_boundary boundary) {
  // Tests the size of the list rather than sides_, so that setting a side after the patch is made
  // raises too, the list then being empty.
  if (side < 0 || side >= static_cast<int>(boundaries_.size())) sys_error(VERTEX_PATCH_BAD_SIDE);
  boundaries_[side] = std::move(boundary);
}

void VBL_SURF::set_geometry(int side, opt_ref<curve const> shape, double t0, double t1, pcurve const& on_neighbour,
                            vbl_side_style const& style) {
  if (!shape) return set_boundary(side, along_image(on_neighbour, t0, t1, style));
  auto const normal = [path = on_neighbour, turn = shape->natural_period()](double t, QELposition const& point, auto&) {
    surface const& neighbour = path.surf();
    if (!neighbour.parametric()) return neighbour.point_normal(point);
    // end_of_arc may have moved t on to another turn, where the parameter curve is not defined.
    QELpar_pos const guess = path.eval_position(reduce_to_range(path.param_range(), turn, t));
    bool const usable = same_point(neighbour.eval_position(guess), point, usable_guess * QELresfit);
    // A guess too far from the point could lead the search to the wrong part of the neighbour, so
    // it is then made without one.
    return neighbour.find_foot(point, usable ? opt_ref(guess) : NULL_REF, {.beyond_edges = true}).normal;
  };
  set_boundary(side, along_curve(*shape, t0, t1, style, normal));
}

void VBL_SURF::set_geometry(int side, curve const& shape, double t0, double t1, surface const& neighbour,
                            vbl_side_style const& style) {
  auto const normal = [own = std::shared_ptr<surface const>(neighbour.copy_surf())](double, QELposition const& point,
                                                                                    auto&) {
    return own->find_foot(point, NULL_REF, {.beyond_edges = true}).normal;
  };
  set_boundary(side, along_curve(shape, t0, t1, style, normal));
}

void VBL_SURF::set_geometry(int side, curve const& shape, QELunit_vector const& normal, double t0, double t1,
                            vbl_side_style const& style) {
  set_boundary(side, along_curve(shape, t0, t1, style, [normal](double, auto&, auto&) { return normal; }));
}

void VBL_SURF::set_geometry(int side, curve const& shape, double t0, double t1, double fullness) {
  // With no normal function the side is met in position only, whatever the fullness.
  set_boundary(side, along_curve(shape, t0, t1, {.fullness = fullness}, nullptr));
}

void VBL_SURF::set_geometry(int side, QELposition const& point, QELunit_vector const& normal_before,
                            QELunit_vector const& normal_after, vbl_side_style const& style) {
  vbl_boundary boundary;
  boundary.is_point = true;
  boundary.facing = style.facing;
  boundary.at = [=](double s) {
    // The side stays at one point, so its derivative is zero and only the normal changes, jumping
    // at s = 0.5 from normal_before to normal_after.
    return vbl_boundary::sample{point, {}, !is_tangent(style) ? null_unitvec : s < 0.5 ? normal_before : normal_after};
  };
  set_boundary(side, std::move(boundary));
}

bool VBL_SURF::make_sur() const {
  if (!patch_) patch_ = vbl_patch::span(boundaries_);
  // After a failure the boundaries are kept, so a caller can replace a side and try again.
  if (patch_) boundaries_.clear();
  return patch_ != nullptr;
}

vbl_patch const& VBL_SURF::patch() const {
  // Do not hold the reference across a call of transform, which replaces the patch.
  if (!patch_ && !make_sur()) sys_error(VERTEX_PATCH_NOT_MADE);
  return *patch_;
}

std::size_t VBL_SURF::size() const { return sizeof(*this) + common_size() + (patch_ ? patch_->size() : 0); }

use_handle<spl_sur> VBL_SURF::copy() const { return new VBL_SURF(*this); }

QELposition VBL_SURF::evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int, int) const {
  return patch().evaluate(uv, order, derivatives);
}

std::unique_ptr<bs3_surf_def> VBL_SURF::make_approximation(double& achieved) const {
  auto const sample = [&](QELpar_pos const& uv, QELvector& su, QELvector& sv, QELvector& suv) {
    QELvector d[derivatives_up_to(2)];
    QELposition const point = patch().evaluate(uv, 2, d);
    // The mixed derivative is the fourth entry, so second order is asked for although the other
    // second derivatives go unused.
    su = d[0], sv = d[1], suv = d[3];
    return point;
  };
  double const tolerance = fit_share * patch().rough_box().diagonal();
  bs3_surface_ptr fitted = bs3_surface_fit(sample, range(), tolerance, {}, {}, &achieved);
  // The error reported is at least twice the tolerance: with a tolerance of 1 and a fit good to
  // 0.3, it is 2.
  achieved = 2.0 * std::max(achieved, tolerance);
  return fitted;
}

QELpar_pos VBL_SURF::relax_to_foot(QELposition const& point, QELpar_pos const& guess, QELpar_box const& bounds) const {
  foot_limits limits;
  for (int const direction : {u_direction, v_direction}) {
    QELinterval const allowed = bounds.range(direction) & enlarge_interval(range(direction), continuation);
    limits.low[direction] = allowed.start_pt();
    limits.high[direction] = allowed.end_pt();
    limits.max_step[direction] = longest_step;
  }
  QELpar_pos foot = guess;
  auto const anywhere = [&](QELpar_pos const& uv, QELvector* d) { return patch().evaluate(uv, 2, d); };
  // Outside the polygon the patch may fold back, so a search that starts within it first tries to stay there.
  auto const confined = [&](QELpar_pos const& uv, QELvector* d) {
    // A point this far away makes any step out of the polygon look worse than staying inside.
    return patch().domain().contains(uv, sure_margin) ? anywhere(uv, d) : QELposition(d3_large_value, 0.0, 0.0);
  };
  if (!patch().domain().contains(bounds.clamp(guess), sure_margin) ||
      !qel::relax_to_foot(confined, point, limits, foot)) {
    // The result of this search is not checked, so the foot may be only the best found;
    // estimate_param therefore measures the gap itself.
    qel::relax_to_foot(anywhere, point, limits, foot);
  }
  return foot;
}

QELpar_pos VBL_SURF::estimate_param(QELposition const& point, QELpar_box const& within) const {
  // On a narrow arm of the patch the nearest landmark may lie round the other side.
  QELpar_pos best = within.mid();
  double least = d3_large_value;
  for (QELpar_pos const& landmark : patch().nearest_landmarks(point, within)) {
    QELpar_pos const foot = relax_to_foot(point, landmark, within);
    double const gap = distance(point, patch().evaluate(foot, 0, nullptr));
    // A later landmark has to win by more than QELresmch, so between equal feet the earlier one
    // stays and rounding does not decide.
    if (gap < least - QELresmch) least = gap, best = foot;
    if (least < QELresabs) break;
  }
  return best;
}

// Hardly a patch is asked for more than its box, for which a fit would cost too much.
QELbox VBL_SURF::bound(QELpar_box const& wanted) const {
  constexpr int steps = 8;
  // Only an unbounded request is cut to the range; a finite one may reach beyond it and is sampled
  // there.
  QELpar_box const asked = wanted.finite() ? wanted : wanted & range();
  if (asked.empty()) return {};
  std::vector<QELposition> points;
  for (int i = 0; i <= steps; ++i) {
    for (int j = 0; j <= steps; ++j) {
      QELpar_pos const uv(asked.u_range().interpolate(double(i) / steps),
                          asked.v_range().interpolate(double(j) / steps));
      points.push_back(patch().evaluate(uv, 0, nullptr));
    }
  }
  return box_of_grid(points, steps + 1);
}

void VBL_SURF::transform(QELtransf const& transf) {
  // Copies of this surface share the patch, so a new one is made rather than moving theirs.
  // Calling patch() first also means that boundaries never need transforming.
  patch_ = std::make_shared<vbl_patch>(patch().transformed(transf));
  spl_sur::transform(transf);
}

void VBL_SURF::extend(QELpar_box const& wanted) {
  QELpar_box const original = patch().domain().range();
  for (int const d : {u_direction, v_direction}) {
    // Growth is limited from the patch's own domain, not the present range, so repeated calls
    // cannot creep outwards. The union keeps the range from shrinking.
    set_range(d, range(d) | (wanted.range(d) & enlarge_interval(original.range(d), most_growth)));
  }
}

void VBL_SURF::save_data() const {
  patch().save();
  if (get_save_version_number() >= first_version_with_extensions) return save_common();
  for (int const d : {u_direction, v_direction}) {
    // The older format has no place for the ranges, and restore would fall back on the domain's
    // box, so an extended surface is refused.
    if (range(d) != patch().domain().range().range(d)) sys_error(MODEL_BAD_SAVE_VERSION);
  }
}

use_handle<subtype_object> VBL_SURF::restore() {
  auto const patch = std::make_shared<vbl_patch>(vbl_patch::restore());
  use_handle<VBL_SURF> const restored(new VBL_SURF(patch->sides()));
  // Leaves the same state as make_sur does, so a restored patch refuses new boundaries.
  restored->boundaries_.clear();
  restored->patch_ = patch;
  if (get_restore_version_number() >= first_version_with_extensions) restored->restore_common();
  return restored;
}

void VBL_SURF::debug(char const* leader, FILE* file) const {
  spl_sur::debug(leader, file);
  // Looks at patch_ directly, since patch() would make the surface, or raise, merely to print it.
  orvo_fprintf(file, "\n%s%d sides%s", leader, sides_, patch_ ? "" : ", not made yet");
}

}  // namespace qel
