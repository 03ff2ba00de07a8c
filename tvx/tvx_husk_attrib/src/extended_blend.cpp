/*
 * Holds the radius laws, cross-section and side bounds of a variable blend and keeps them in step
 * as its owner, direction or coordinates change. Laws are shared and immutable, so edits go
 * through change_laws, which swaps in altered copies. One law for both sides is stored as the same
 * pointer twice, and two_radii relies on that identity. Operations that turn the blend round must
 * move the laws, the section and the bounds together, though a reflection splits this between
 * trans_data and trans_owner.
 */
#include "tvx/tvx_husk_attrib/extended_blend.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

// A null law gives a circular section.
var_cross_section default_section(var_radius const* law) {
  return var_cross_section(law && law->type() == VAR_RAD_ELLIPTICAL ? shape_elliptical : shape_circular);
}

}  // namespace

ATTRIB_VOR_VAR_BLEND::ATTRIB_VOR_VAR_BLEND(ENTITY* owner, CURVE* def_curve, opt_ref<QELinterval const> v_range,
                                           blend_laws laws, var_cross_section const* section, ffblend_end const& start,
                                           ffblend_end const& end, FACE* left, FACE* right, EDGE* seq_start,
                                           EDGE* seq_end, EDGE* loft_edge)
    : ATTRIB_VAR_BLEND(owner, def_curve, v_range, start, end, left, right, seq_start, seq_end),
      section_(section ? *section : default_section(laws.left.get())),
      loft_edge_(loft_edge) {
  // The section was already chosen from laws.left in the initializer list, which must happen
  // before the laws are moved away here. Spreading comes next, as it acts on the stored laws.
  take_laws(std::move(laws.left), std::move(laws.right));
  spread_laws_over_curve();
  if (owner) trans_blend({.inverse = true});
}

// ---- The radius objects

void ATTRIB_VOR_VAR_BLEND::take_laws(shared_law left, shared_law right) {
  // The left law is stored first because a missing right law takes its pointer. Hence the right
  // law is non-null whenever the left one is, and is_zero and blend_size dereference it on that
  // ground.
  laws_[blend_left] = std::move(left);
  laws_[blend_right] = right ? std::move(right) : laws_[blend_left];
}

template <class Change>
void ATTRIB_VOR_VAR_BLEND::change_laws(Change const& change) {
  // A null law stays null, and the change is not called for it.
  auto const changed = [&](shared_law const& law) {
    std::unique_ptr<var_radius> next = law ? law->copy() : nullptr;
    if (next) change(*next);
    return shared_law(std::move(next));
  };
  // A single shared law must be copied only once. Two separate copies of it would have different
  // addresses, and two_radii would then report two laws.
  bool const two = two_radii();
  take_laws(changed(laws_[blend_left]), two ? changed(laws_[blend_right]) : nullptr);
}

void ATTRIB_VOR_VAR_BLEND::spread_laws_over_curve() {
  if (CURVE* const defining = def_curve()) spread_laws_over(defining->equation().param_range());
}

void ATTRIB_VOR_VAR_BLEND::spread_laws_over(QELinterval const& range) {
  // An empty or unbounded range gives no ends to stretch a law between, so the laws keep the range
  // they have.
  if (!laws_[blend_left] || range.empty() || !range.finite()) return;
  change_laws([&](var_radius& law) { law.set_param_range(range.start_pt(), range.end_pt()); });
}

void ATTRIB_VOR_VAR_BLEND::spread_laws_over_single_edge() {
  // Different first and last edges mean a longer chain, which is left alone, as are holdline laws.
  if (edge_seq_start() != edge_seq_end() || radius_form() == holdline) return;
  backup();
  spread_laws_over(base_v_range());
}

radius_forms ATTRIB_VOR_VAR_BLEND::radius_form() const {
  if (!laws_[blend_left]) return unknown_radius_form;
  switch (laws_[blend_left]->type()) {
    case VAR_RAD_TWO_ENDS: return two_ends;
    case VAR_RAD_FUNCTIONAL: return functional;
    case VAR_RAD_FIXED_WIDTH: return fixed_width;
    case VAR_RAD_HOLDLINE: return holdline;
    case VAR_RAD_FIXED_DISTANCE: return fixed_distance;
    // An elliptical law also lands here, so callers cannot tell it from a missing law by the form.
    default: return unknown_radius_form;
  }
}

bs2_curve_def const* ATTRIB_VOR_VAR_BLEND::function_of(blend_surface_side side) const {
  // The cast gives null for a missing law as well as for one of another type. The returned
  // function belongs to the law, so do not keep it across a change of the laws.
  auto const* const law = dynamic_cast<var_rad_functional const*>(laws_[side].get());
  return law ? &law->function() : nullptr;
}

bs2_curve_ptr ATTRIB_VOR_VAR_BLEND::make_function(blend_surface_side side) const {
  return laws_[side] ? laws_[side]->make_bs2() : nullptr;
}
bs2_curve_ptr ATTRIB_VOR_VAR_BLEND::make_left_radius_bs2() const { return make_function(blend_left); }
bs2_curve_ptr ATTRIB_VOR_VAR_BLEND::make_right_radius_bs2() const { return make_function(blend_right); }

bool ATTRIB_VOR_VAR_BLEND::set_radius(radius_forms form, double start_radius, double end_radius, double right_start,
                                      double right_end) {
  // Written as negated comparisons so that NaN is refused too.
  if (form != two_ends || !(start_radius >= 0.0) || !(end_radius >= 0.0)) return false;
  var_rad_two_ends const left(start_radius, end_radius), right(right_start, right_end);
  // The default right radii of -1 pass null, which makes the right side share the left law.
  return set_radius(&left, right_start > 0.0 && right_end > 0.0 ? &right : nullptr);
}

bool ATTRIB_VOR_VAR_BLEND::set_radius(radius_forms form, bs2_curve_ptr left, bs2_curve_ptr right) {
  if (form != functional || !left) return false;
  var_rad_functional const left_law(std::move(left));
  if (!right) return set_radius(&left_law, nullptr);
  var_rad_functional const right_law(std::move(right));
  return set_radius(&left_law, &right_law);
}

bool ATTRIB_VOR_VAR_BLEND::set_radius(var_radius const* left, var_radius const* right) {
  backup();
  // The left law must not be null. The caller keeps its objects, since only copies are stored, and
  // passing the same object twice counts as one law.
  take_laws(left->copy(), right && right != left ? right->copy() : nullptr);
  // A blend surface that already exists gets radius objects of its own, so it has to be told of
  // the new laws.
  if (blend_splsur()) {
    blend_splsur()->set_radius(make_radius_object(), two_radii() ? make_radius_object(blend_right) : nullptr);
  }
  return true;
}

std::unique_ptr<var_radius> ATTRIB_VOR_VAR_BLEND::local_make_radius_object(blend_surface_side side) const {
  return laws_[side] ? laws_[side]->copy() : nullptr;
}

bool ATTRIB_VOR_VAR_BLEND::calibrate_radius(segend* start, segend* end) {
  // If the base class fails, the laws stay uncalibrated. Otherwise they are calibrated to the
  // range it leaves in rad_param_range.
  if (!ATTRIB_VAR_BLEND::calibrate_radius(start, end)) return false;
  backup();
  change_laws([this](var_radius& law) { law.calibrate(rad_param_range()); });
  return true;
}

void ATTRIB_VOR_VAR_BLEND::uncalibrate_radius() {
  ATTRIB_VAR_BLEND::uncalibrate_radius();
  backup();
  change_laws([](var_radius& law) { law.uncalibrate(); });
}

double ATTRIB_VOR_VAR_BLEND::eval_end_radius(bool at_start) const {
  // -1 signals that there is no law, as 0 is a valid radius.
  return laws_[blend_left] ? laws_[blend_left]->end_radius(end_from_flag(at_start)) : -1.0;
}

bool ATTRIB_VOR_VAR_BLEND::is_zero() const {
  return laws_[blend_left] && laws_[blend_left]->is_zero(QELresabs) && laws_[blend_right]->is_zero(QELresabs);
}

double ATTRIB_VOR_VAR_BLEND::blend_size(bool at_start) const {
  if (blend_splsur()) return blend_splsur()->end_radius(at_start);
  if (!laws_[blend_left]) return 0.0;
  // A reversed blend has its start at the last edge of the sequence. Only the owner at that end of
  // the chain may use the law's end radius; an edge further in evaluates the law at the end of its
  // own range.
  EDGE const* const chain_end = at_start != reversed() ? edge_seq_start() : edge_seq_end();
  QELinterval const range = v_param_range();
  auto const size = [&](var_radius const& law) {
    return owner() == chain_end ? law.end_radius(end_from_flag(at_start))
                                : law.radius(at_start ? range.start_pt() : range.end_pt());
  };
  // The larger side counts, and negative values are cut off at 0: sizes of -1 and 3 give 3.
  return std::max({0.0, size(*laws_[blend_left]), size(*laws_[blend_right])});
}

// ---- The shape

bool ATTRIB_VOR_VAR_BLEND::is_VOR_VAR_CHAMFER() const {
  if (section_.form() == shape_chamfer) return true;
  // A rounded chamfer whose two section values are both practically zero is flat, so it counts as
  // a chamfer when the version switch allows.
  return flat_variable_blends_are_chamfers() && section_.form() == shape_rounded_chamfer &&
         std::max(std::fabs(section_.left_value()), std::fabs(section_.right_value())) < QELresabs;
}

bl_continuity ATTRIB_VOR_VAR_BLEND::continuity(blend_side) const {
  switch (section_.continuity()) {
    case section_position_continuous: return position_continuous;
    case section_slope_continuous: return slope_continuous;
    default: return curvature_continuous;
  }
}

void ATTRIB_VOR_VAR_BLEND::set_bounds(blend_side_bounds const& left, blend_side_bounds const& right) {
  backup();
  bounds_[blend_left] = left;
  bounds_[blend_right] = right;
}

// ---- Changes of the owner and of direction

void ATTRIB_VOR_VAR_BLEND::exchange_sizes() {
  // Each law exchanges its own two sides, which is what matters when one law serves both and the
  // swap below has no effect. With two laws, the swap hands each side the other's.
  change_laws([](var_radius& law) { law.exchange_sides(); });
  std::swap(laws_[blend_left], laws_[blend_right]);
  section_.reverse();
}

void ATTRIB_VOR_VAR_BLEND::set_support_faces(FACE* left, FACE* right, bool reversed) {
  ATTRIB_VAR_BLEND::set_support_faces(left, right, reversed);
  if (!reversed) return;
  exchange_sizes();
  std::swap(bounds_[blend_left], bounds_[blend_right]);
}

void ATTRIB_VOR_VAR_BLEND::trans_data(QELtransf const& transform) {
  change_laws([&](var_radius& law) { law.transform(transform); });
  section_.transform(transform);
  // A mirror turns left into right. Only the sizes are exchanged here; the bounds are swapped in
  // trans_owner.
  if (transform.reflect()) exchange_sizes();
}

void ATTRIB_VOR_VAR_BLEND::trans_owner(QELtransf const& transform) {
  ATTRIB_VAR_BLEND::trans_owner(transform);
  if (transform.reflect()) std::swap(bounds_[blend_left], bounds_[blend_right]);
}

void ATTRIB_VOR_VAR_BLEND::reverse() {
  ATTRIB_VAR_BLEND::reverse();
  change_laws([](var_radius& law) {
    law.reverse();
    // Parameters change sign along a reversed curve, so a law over [2, 5] ends up over [-5, -2].
    law.set_param_range(-law.param_range().end_pt(), -law.param_range().start_pt());
  });
  std::swap(laws_[blend_left], laws_[blend_right]);
  std::swap(bounds_[blend_left], bounds_[blend_right]);
  section_.reverse();
}

}  // namespace qel
