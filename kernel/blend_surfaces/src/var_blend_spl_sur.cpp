// The definition of a variable blend surface: its radii, its kinds and its record. Its slices are in var_slices.cpp.
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"

#include "kernel/base/debug.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {

namespace {

// Each name is tied to the function that restores its kind. The four functions differ in the
// object they make, as restore_var_blend reads the same fields for all of them.
subtype_registration const face_face("srfsrfblndsur", &srf_srf_v_bl_spl_sur::restore);
subtype_registration const edge_face("curve_surface_blend", &crv_srf_v_bl_spl_sur::restore);
subtype_registration const edge_edge("curve_curve_blend", &crv_crv_v_bl_spl_sur::restore);
subtype_registration const tangent_edge("free_edge_blend", &sfcv_free_bl_spl_sur::restore);

constexpr int radius_samples = 32;
// Each refinement keeps two thirds of the bracket, so 60 of them would shrink it by a factor of
// about 3e-11.
constexpr int radius_refinements = 60;

// With an edge, the edge alone is the support and the face is not part of it. The constructor of
// edge_v_bl_spl_sur then keeps the face through set_beside.
blend_support support_on(surface const& face, curve const* edge) {
  return edge ? blend_support(*edge) : blend_support(face);
}

// Moves a copy and leaves the original as it was, since the curve is shared and others may hold it
// too. Null stays null.
std::shared_ptr<curve const> moved(std::shared_ptr<curve const> const& original, QELtransf const& transf) {
  if (!original) return nullptr;
  std::unique_ptr<curve> copy = original->make_copy();
  *copy *= transf;
  return copy;
}

}  // namespace

var_blend_spl_sur::var_blend_spl_sur(blend_support left, blend_support right, bool convex, curve const& defining,
                                     QELinterval const& v_range, std::unique_ptr<var_radius> left_radius,
                                     std::unique_ptr<var_radius> right_radius, var_cross_section const* section,
                                     curve const* loft)
    : blend_spl_sur(std::move(left), std::move(right), defining, v_range, CLOSURE_UNSET),
      convex_(convex),
      section_(section ? *section : var_cross_section()),
      loft_(copy_curve(loft)),
      own_range_(v_range) {
  // The radii come after the initializers because finding the side of a holdline needs the
  // supports, the defining curve and own_range_. The envelope comes last, as set_envelope asks the
  // radii whether one is possible.
  set_radius(std::move(left_radius), std::move(right_radius));
  set_envelope(env_srf.on());
}

// A wish for an envelope is granted only for a circular section whose radius is known as a
// function of v. Otherwise the flag is cleared without an error. The approximations are dropped in
// either case.
void var_blend_spl_sur::set_envelope(bool envelope) {
  envelope_ = envelope && is_circular() && radius_law().has_radius_function();
  reset_approximations();
}

// ---- Radii

// The support on which a curve lies beside the blend. Elsewhere it may have gone on to the next face.
std::optional<blend_surface_side> var_blend_spl_sur::side_with(curve const* line) const {
  // Three places are tested, none of them at an end: over a range of 0 to 10 they are 0.3, 5 and
  // 9.7. All three must lie on a support for its side to be returned.
  constexpr double shares[] = {0.03, 0.5, 0.97};
  if (!line) return std::nullopt;
  // Falls back from the blend's own range to that of the defining curve, and to 0 to 1 where
  // neither is finite, since interpolate needs finite ends.
  QELinterval const& beside = own_range_.finite() ? own_range_ : def_curve().param_range();
  QELinterval const range = beside.finite() ? beside : QELinterval(0.0, 1.0);
  for (blend_surface_side const side : both_blend_sides) {
    surface const* const on = support(side).get_surface();
    auto const on_surface = [&](double share) {
      QELposition point;
      // The point on the defining curve is dropped onto the line first, and the line's point is
      // then measured against the surface. So the line need not be parameterized like the defining
      // curve.
      line->point_perp(def_curve().eval_position(range.interpolate(share)), point);
      return distance(on->find_foot(point).point, point) <= QELresfit;
    };
    if (on && std::ranges::all_of(shares, on_surface)) return side;
  }
  return std::nullopt;
}

void var_blend_spl_sur::set_radius(std::unique_ptr<var_radius> left, std::unique_ptr<var_radius> right) {
  if (!left) sys_error(VRBLN_BAD_RADIUS);
  radii_[blend_left] = std::move(left);
  // Without a right law both sides share one object. change_radii and restore_var_blend keep up
  // this sharing.
  radii_[blend_right] = right ? std::shared_ptr<var_radius const>(std::move(right)) : radii_[blend_left];
  for (std::shared_ptr<var_radius const> const& law : radii_) {
    // The first holdline found settles which side is held, and the loop ends there. With a shared
    // law a second pass would only meet the same line again.
    if (law->type() != VAR_RAD_HOLDLINE) continue;
    curve const* const line = static_cast<var_rad_holdline const&>(*law).holdline();
    std::optional<blend_surface_side> const side = side_with(line);
    if (!side) sys_error(VRBLN_HOLDLINE_OFF_FACES);
    hold_to(*side, line);
    break;
  }
  // A new law may rule out the envelope that the old one allowed, so the flag is tested again.
  // This also drops the approximations made with the old radii.
  set_envelope(envelope_);
}

void var_blend_spl_sur::change_radii(std::function<void(var_radius&)> const& change) {
  // Asked before the loop, because replacing the left law parts the two entries for a moment, and
  // one shared law could then pass for two. The loop relies on the left side coming first, since
  // the right one takes over its new law.
  bool const two = two_radii();
  for (blend_surface_side const side : both_blend_sides) {
    if (side == blend_right && !two) {
      radii_[side] = radii_[blend_left];
      continue;
    }
    // The laws are shared as const, so a copy is changed and put in place of the old one. Whoever
    // else holds the old law keeps it unchanged.
    std::unique_ptr<var_radius> law = radii_[side]->copy();
    change(*law);
    radii_[side] = std::move(law);
  }
}

void var_blend_spl_sur::set_radius_bounds(QELinterval const& bounds) {
  change_radii([&](var_radius& law) { law.set_bounds(bounds); });
}

// Laying the law over another interval changes the radius at a given v, so slices approximated
// before no longer apply.
void var_blend_spl_sur::calibrate_radius(double start, double end) {
  change_radii([&](var_radius& law) { law.calibrate(QELinterval(start, end)); });
  reset_approximations();
}

void var_blend_spl_sur::uncalibrate_radius() {
  change_radii([](var_radius& law) { law.uncalibrate(); });
}

// On a closed defining curve v may be a turn away from the law's range, and this brings it back.
// Both radius and end_law look up their laws through here, so a law should not be evaluated with a
// bare v.
double var_blend_spl_sur::law_param(blend_surface_side side, double v) const {
  return radii_[side]->turn_with_law(v, def_curve().natural_period());
}

// A circular form is not enough: two laws, an elliptical law or a fixed distance each rule out a
// circle too. set_envelope depends on this.
bool var_blend_spl_sur::is_circular() const {
  return section_.is_circular() && !two_radii() && radius_law().type() != VAR_RAD_ELLIPTICAL &&
         radius_law().type() != VAR_RAD_FIXED_DISTANCE;
}

double var_blend_spl_sur::radius(double v, blend_surface_side side) const {
  if (radii_[side]->has_radius_function()) return radii_[side]->radius(law_param(side, v));
  // Without a radius function the radius has to be taken from a slice at v. Where no slice can be
  // made the result is 0, and extreme_radius counts that like any other value.
  v_bl_contacts const slice = eval_springs(v, 0);
  return slice.made() ? slice.radius[side] : 0.0;
}

// The least value of sign * radius, times the sign.
double var_blend_spl_sur::extreme_radius(QELinterval const& range, blend_surface_side side, double sign) const {
  // With sign 1 this looks for the minimum and with -1 for the maximum. Radii from 2 to 5 then
  // become -5 to -2, the least is -5, and the sign turns it back into 5.
  auto const value = [&](double v) { return sign * radius(v, side); };
  // An unbounded or empty range cannot be sampled, so one radius stands for it: that in the middle
  // of the blend's range, or at 0 if that is empty as well.
  if (!range.finite() || range.empty()) return radius(v_range().empty() ? 0.0 : v_range().mid_pt(), side);
  int best = 0;
  double least = value(range.start_pt());
  for (int i = 1; i <= radius_samples; ++i) {
    double const here = value(range.interpolate(double(i) / radius_samples));
    if (here < least) best = i, least = here;
  }
  // A constant or linear law has its extremes at the ends of the range, and both ends are among
  // the samples, so there is nothing to refine.
  if (radii_[side]->type() == VAR_RAD_TWO_ENDS || radii_[side]->type() == VAR_RAD_CONST) return sign * least;
  // The bracket reaches from the sample before the best to the one after it, cut off at the ends
  // of the range. Over 0 to 32 a best sample at 5 gives 4 to 6, and one at 0 gives 0 to 1.
  double low = range.interpolate(std::max(best - 1.0, 0.0) / radius_samples);
  double high = range.interpolate(std::min(best + 1.0, double(radius_samples)) / radius_samples);
  // A ternary search. From the bracket 4 to 6, a is taken at 4.67 and b at 5.33, and if a is less
  // the bracket becomes 4 to 5.33. As least also keeps the best sample, refining cannot make the
  // result worse, even where the bracket holds several dips.
  for (int i = 0; i < radius_refinements && high - low > QELresnor; ++i) {
    double const third = (high - low) / 3.0, a = value(low + third), b = value(high - third);
    (a < b ? high : low) = a < b ? high - third : low + third;
    least = std::min({least, a, b});
    if (std::abs(a - b) <= QELresmch) break;
  }
  return sign * least;
}

double var_blend_spl_sur::minimum_radius(QELinterval const& range, blend_surface_side side) const {
  return extreme_radius(range, side, 1.0);
}

double var_blend_spl_sur::maximum_radius(QELinterval const& range, blend_surface_side side) const {
  return extreme_radius(range, side, -1.0);
}

double var_blend_spl_sur::minimum_radius(QELinterval const& range) const {
  double const left = minimum_radius(range, blend_left);
  // The second search is skipped when both sides share a law, since each search takes at least 33
  // evaluations for a finite range, and each of these may need a slice.
  return two_radii() ? std::min(left, minimum_radius(range, blend_right)) : left;
}

double var_blend_spl_sur::maximum_radius(QELinterval const& range) const {
  double const left = maximum_radius(range, blend_left);
  return two_radii() ? std::max(left, maximum_radius(range, blend_right)) : left;
}

// The larger of the two at one end of the blend's own edge, with its slope.
radius_derivs var_blend_spl_sur::end_law(bool at_start) const {
  // The ends meant are those of the blend's own edge, not of v_range. Where there is no own range,
  // those of the law are used.
  QELinterval const& own = own_range_.empty() ? radius_law().param_range() : own_range_;
  double const v = at_start ? own.start_pt() : own.end_pt();
  if (!radius_law().has_radius_function()) {
    v_bl_contacts const slice = eval_springs(v, 1);
    if (!slice.made()) return {};
    int const larger = slice.radius[blend_right] > slice.radius[blend_left] ? blend_right : blend_left;
    return {slice.radius[larger], {slice.radius_rate[larger][0]}};
  }
  // The law is evaluated from within the edge, with side 1 at the start and -1 at the end. From
  // the other side a functional law would give the slope of its extension. On equal radii the left
  // law is returned.
  int const inwards = at_start ? 1 : -1;
  radius_derivs const left = radii_[blend_left]->eval(law_param(blend_left, v), inwards);
  radius_derivs const right = radii_[blend_right]->eval(law_param(blend_right, v), inwards);
  return right.r > left.r ? right : left;
}

double var_blend_spl_sur::end_radius(bool at_start) const { return end_law(at_start).r; }

double var_blend_spl_sur::end_rad_slope(bool at_start) const { return end_law(at_start).d[0]; }

// The comparison is strict, so a tolerance of 0 is never met, not even by a radius of exactly 0.
bool var_blend_spl_sur::zero_end_radius(bool at_start, double tol) const {
  return std::abs(end_radius(at_start)) < tol;
}

bool var_blend_spl_sur::zero_end_rad_slope(bool at_start, double tol) const {
  return std::abs(end_rad_slope(at_start)) < tol;
}

void var_blend_spl_sur::set_beside(blend_surface_side side, surface const& face) {
  beside_[side] = std::make_shared<BOUNDED_SURFACE>(&face, face.param_range());
}

// ---- As a spl_sur

std::size_t var_blend_spl_sur::size() const {
  return sizeof(*this) + blend_size() + radii_[blend_left]->size() + (two_radii() ? radii_[blend_right]->size() : 0) +
         (loft_ ? loft_->size() : 0);
}

// A section turns with the defining curve, and an envelope leans with the slope of the radius, so they feel a jump of
// one higher order.
std::vector<double> var_blend_spl_sur::discontinuities(int direction, int order) const {
  if (direction == u_direction) return section_discontinuities(order);
  int const extra = envelope_ ? 1 : 0;
  // For order 1 an envelope asks for the base's jumps at order 3 and the laws' at order 2. Without
  // an envelope these are 2 and 1.
  std::vector<double> found = blend_spl_sur::discontinuities(direction, order + 1 + extra);
  for (blend_surface_side const side : both_blend_sides) {
    for (double const v : radii_[side]->discontinuities(order + extra)) {
      // The negative tolerance shrinks the range, so that jumps of the laws at its very ends are
      // left out.
      if (v_range().contains(v, -QELresnor)) found.push_back(v);
    }
  }
  // unique compares neighbours only, so the values must be sorted first. Repeats are to be
  // expected: a shared law is asked once for each side and gives its jumps twice.
  std::ranges::sort(found);
  auto const repeated = std::ranges::unique(found, [](double a, double b) { return std::abs(a - b) <= QELresnor; });
  found.erase(repeated.begin(), repeated.end());
  return found;
}

void var_blend_spl_sur::transform(QELtransf const& transf) {
  blend_spl_sur::transform(transf);
  change_radii([&](var_radius& law) { law.transform(transf); });
  section_.transform(transf);
  loft_ = moved(loft_, transf);
  for (std::shared_ptr<curve const>& held : held_to_) held = moved(held, transf);
  for (blend_surface_side const side : both_blend_sides) {
    if (!beside_[side]) continue;
    std::unique_ptr<surface> const face = beside_[side]->sf().copy_surf();
    set_beside(side, *face *= transf);
  }
  // Flipped instead of set, because a second reflection undoes the first.
  if (transf.reflect()) mirrored_ = !mirrored_;
}

// The order of the fields is the format, and restore_var_blend has to read them in step. The last
// flag tells whether a second law follows. Missing curves and faces are written as null, so their
// places in the record stay fixed.
void var_blend_spl_sur::save_data() const {
  save_blend();
  for (bool const flag : {convex_, envelope_, mirrored_, two_radii()}) write_int(flag);
  save_radius(radii_[blend_left].get());
  if (two_radii()) save_radius(radii_[blend_right].get());
  section_.save();
  save_curve(loft_.get());
  for (std::shared_ptr<curve const> const& held : held_to_) save_curve(held.get());
  for (auto const& face : beside_) save_surface(face ? &face->sf() : nullptr);
  write_interval(own_range_);
}

// Takes the envelope flag and the held lines as they were saved, without going through set_radius,
// which would work them out again from the laws.
void var_blend_spl_sur::restore_var_blend() {
  restore_blend();
  for (bool* const flag : {&convex_, &envelope_, &mirrored_}) *flag = read_int(0, 1) != 0;
  bool const two = read_int(0, 1) != 0;
  radii_[blend_left] = restore_radius();
  radii_[blend_right] = two ? restore_radius() : radii_[blend_left];
  if (!radii_[blend_left] || !radii_[blend_right]) restore_failed("a variable blend has no radius");
  section_ = var_cross_section::restore();
  loft_ = restore_curve();
  for (std::shared_ptr<curve const>& held : held_to_) held = restore_curve();
  for (blend_surface_side const side : both_blend_sides) {
    if (std::unique_ptr<surface> const face = restore_surface()) set_beside(side, *face);
  }
  own_range_ = read_interval();
}

void var_blend_spl_sur::debug(char const* leader, FILE* file) const {
  blend_spl_sur::debug(leader, file);
  orvo_fprintf(file, "\n%s%s, %s\n", leader, convex_ ? "convex" : "concave", envelope_ ? "envelope" : "sections");
  for (blend_surface_side const side : both_blend_sides) {
    if (side == blend_left || two_radii()) radii_[side]->debug(leader, file);
  }
  section_.debug(leader, file);
}

// ---- The kinds

srf_srf_v_bl_spl_sur::srf_srf_v_bl_spl_sur(surface const& left, surface const& right, bool convex,
                                           curve const& defining, QELinterval const& v_range,
                                           std::unique_ptr<var_radius> left_radius,
                                           std::unique_ptr<var_radius> right_radius, var_cross_section const* section,
                                           curve const* loft)
    : var_blend_spl_sur(blend_support(left), blend_support(right), convex, defining, v_range, std::move(left_radius),
                        std::move(right_radius), section, loft) {}

use_handle<spl_sur> srf_srf_v_bl_spl_sur::copy() const { return new srf_srf_v_bl_spl_sur(*this); }

use_handle<subtype_object> srf_srf_v_bl_spl_sur::restore() {
  use_handle<srf_srf_v_bl_spl_sur> const restored(new srf_srf_v_bl_spl_sur);
  restored->restore_var_blend();
  return restored;
}

edge_v_bl_spl_sur::edge_v_bl_spl_sur(surface const& left, curve const* left_edge, surface const& right,
                                     curve const* right_edge, bool convex, curve const& defining,
                                     QELinterval const& v_range, std::unique_ptr<var_radius> left_radius,
                                     std::unique_ptr<var_radius> right_radius, var_cross_section const* section,
                                     curve const* loft)
    : var_blend_spl_sur(support_on(left, left_edge), support_on(right, right_edge), convex, defining, v_range,
                        std::move(left_radius), std::move(right_radius), section, loft) {
  // The face beside an edge is in neither support, so it is kept here. Without an edge the face is
  // itself the support, and nothing is kept for that side.
  if (left_edge) set_beside(blend_left, left);
  if (right_edge) set_beside(blend_right, right);
}

use_handle<spl_sur> crv_srf_v_bl_spl_sur::copy() const { return new crv_srf_v_bl_spl_sur(*this); }

use_handle<subtype_object> crv_srf_v_bl_spl_sur::restore() {
  use_handle<crv_srf_v_bl_spl_sur> const restored(new crv_srf_v_bl_spl_sur);
  restored->restore_var_blend();
  return restored;
}

use_handle<spl_sur> crv_crv_v_bl_spl_sur::copy() const { return new crv_crv_v_bl_spl_sur(*this); }

use_handle<subtype_object> crv_crv_v_bl_spl_sur::restore() {
  use_handle<crv_crv_v_bl_spl_sur> const restored(new crv_crv_v_bl_spl_sur);
  restored->restore_var_blend();
  return restored;
}

sfcv_free_bl_spl_sur::sfcv_free_bl_spl_sur(surface const& left, curve const* left_edge, surface const& right,
                                           curve const* right_edge, bool convex, curve const& defining,
                                           QELinterval const& v_range, std::unique_ptr<var_radius> left_radius,
                                           std::unique_ptr<var_radius> right_radius, var_cross_section const* section,
                                           curve const* loft)
    : var_blend_spl_sur(blend_support(left), blend_support(right), convex, defining, v_range, std::move(left_radius),
                        std::move(right_radius), section, loft) {
  // The edge is no support here: both supports are faces, and the blend is held to the edge on one
  // of them. If both edges are given, the left one is taken.
  hold_to(left_edge ? blend_left : blend_right, left_edge ? left_edge : right_edge);
}

use_handle<spl_sur> sfcv_free_bl_spl_sur::copy() const { return new sfcv_free_bl_spl_sur(*this); }

use_handle<subtype_object> sfcv_free_bl_spl_sur::restore() {
  use_handle<sfcv_free_bl_spl_sur> const restored(new sfcv_free_bl_spl_sur);
  restored->restore_var_blend();
  return restored;
}

}  // namespace qel
