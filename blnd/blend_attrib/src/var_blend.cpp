/*
 * A face-face blend whose radius varies along a defining curve, given by its two end values or by
 * a function stored as a bs2 curve. The attribute holds the radius, the v range and the curve,
 * while the blend surface is built when an evaluation needs it. Setters for the radius and the
 * range pass the change on to a surface that already exists. set_var_blends puts such blends on a
 * list of edges by way of a prototype without an owner.
 */
#include "blnd/blend_attrib/var_blend.hpp"

#include <cmath>

#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/named_entities.hpp"
#include "blnd/blend_attrib/radius_functions.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

ATTRIB_VAR_BLEND::ATTRIB_VAR_BLEND(ENTITY* owner, CURVE* def_curve, opt_ref<QELinterval const> v_range,
                                   ffblend_end const& start, ffblend_end const& end, FACE* left, FACE* right,
                                   EDGE* seq_start, EDGE* seq_end)
    : ATTRIB_FFBLEND(owner, start, end, left, right), seq_start_(seq_start), seq_end_(seq_end) {
  EDGE const* const edge = blended_edge();
  // A curve given by the caller takes precedence. Only one borrowed from the edge has its
  // direction worked out from the edge's sense.
  if (!def_curve && edge) {
    def_curve = edge->geometry();
    reversed_ = def_curve && edge->sense() == REVERSED;
  }
  take_def_curve(def_curve);
  v_range_ = v_range ? *v_range : v_range_from_edge();
  rad_range_ = v_range_;
  if (owner) trans_blend({.inverse = true});
}

ATTRIB_VAR_BLEND::ATTRIB_VAR_BLEND(ATTRIB_VAR_BLEND const& source) = default;
ATTRIB_VAR_BLEND::ATTRIB_VAR_BLEND(ATTRIB_VAR_BLEND&& source) = default;
ATTRIB_VAR_BLEND::~ATTRIB_VAR_BLEND() = default;

void ATTRIB_VAR_BLEND::take_def_curve(CURVE* def_curve) {
  // Keeping the same curve must not register this attribute as its owner a second time. Otherwise
  // the new curve is registered before the old one is released, and either may be null.
  if (def_curve == def_crv_) return;
  if (def_curve) def_curve->add_owner(this);
  if (CURVE* const old = std::exchange(def_crv_, def_curve)) old->remove_owner(this);
}

// ---- The radius

bs2_curve_ptr ATTRIB_VAR_BLEND::make_left_radius_bs2() const {
  if (radius_form_ == functional) return bs2_curve_copy(left_rad_fcn_.get());
  if (radius_form_ != two_ends) return nullptr;
  // The radius is the first coordinate of each point, the one that eval_end_radius reads back as u
  // from a radius function.
  return bs2_curve_make_line({start_rad_, 1.0}, {end_rad_, 2.0}, base_v_range());
}

bs2_curve_ptr ATTRIB_VAR_BLEND::make_right_radius_bs2() const {
  return two_radii() ? bs2_curve_copy(right_rad_fcn_.get()) : make_left_radius_bs2();
}

bool ATTRIB_VAR_BLEND::set_radius(radius_forms form, double start_radius, double end_radius, double right_start,
                                  double right_end) {
  // Radii for the right side are refused, and nothing has changed by then. Ends 2 and 5 with right
  // values of 0 are accepted; a right value of 3 gives false.
  if (form != two_ends || right_start > 0.0 || right_end > 0.0) return false;
  backup();
  left_rad_fcn_.reset();
  right_rad_fcn_.reset();
  radius_form_ = two_ends;
  start_rad_ = start_radius;
  end_rad_ = end_radius;
  set_surface_radius();
  return true;
}

bool ATTRIB_VAR_BLEND::set_radius(radius_forms form, bs2_curve_ptr left, bs2_curve_ptr right) {
  // Needs a left function and no right one. A refusal comes before the backup and leaves the old
  // radius in place.
  if (form != functional || !left || right) return false;
  backup();
  left_rad_fcn_ = std::move(left);
  right_rad_fcn_.reset();
  radius_form_ = functional;
  set_surface_radius();
  return true;
}

bool ATTRIB_VAR_BLEND::set_radius(var_radius const* left, var_radius const* right) {
  if (left->type() == VAR_RAD_TWO_ENDS) {
    set_radius(two_ends, left->end_radius(at_start), left->end_radius(at_end));
  } else {
    set_radius(functional, left->make_bs2());
  }
  // The left law has been stored by now. A right law is accepted only if it is the same object as
  // the left.
  if (right && right != left) bl_sys_error(BL_INTERNAL_ERR, blended_edge());
  return true;
}

void ATTRIB_VAR_BLEND::set_surface_radius() {
  // Without a surface there is nothing to update, as the stored radius is enough to make a law
  // later.
  if (!blend_splsur_) return;
  if (std::unique_ptr<var_radius> law = make_radius_object()) blend_splsur_->set_radius(std::move(law));
}

std::unique_ptr<var_radius> ATTRIB_VAR_BLEND::local_make_radius_object(blend_surface_side side) const {
  if (radius_form_ == functional) {
    bs2_curve_def const* const function = side == blend_left ? left_radius_bs2() : right_radius_bs2();
    return function ? std::make_unique<var_rad_functional>(bs2_curve_copy(function)) : nullptr;
  }
  if (radius_form_ != two_ends) return nullptr;
  auto law = std::make_unique<var_rad_two_ends>(start_rad_, end_rad_);
  // The two-ends law has to be told its range, while a functional law brings the range of its
  // curve.
  law->set_param_range(v_range_.start_pt(), v_range_.end_pt());
  return law;
}

double ATTRIB_VAR_BLEND::eval_end_radius(bool at_start) const {
  if (radius_form_ == two_ends) return at_start ? start_rad_ : end_rad_;
  // A negative radius tells the caller that none has been set.
  if (radius_form_ != functional || !left_rad_fcn_) return -1.0;
  QELinterval const range = left_rad_fcn_->range();
  return left_rad_fcn_->position(at_start ? range.start_pt() : range.end_pt()).u;
}

double ATTRIB_VAR_BLEND::eval_end_rad_slope(bool at_start) {
  // The slope is known only to the surface, so it is built first; if that yields none, the answer
  // is 0.
  make_blend_surf();
  return blend_splsur_ ? blend_splsur_->end_rad_slope(at_start) : 0.0;
}

// ---- The chain and its defining curve

VERTEX* ATTRIB_VAR_BLEND::end_vertex(bool at_start) const {
  EDGE const* const edge = blended_edge();
  if (!edge) return nullptr;
  return at_start ? edge->start() : edge->end();
}

bool ATTRIB_VAR_BLEND::vtx_is_blended(bool at_start) const {
  return find<ATTRIB_VBLEND>(end_vertex(at_start)) != nullptr;
}

CURVE* ATTRIB_VAR_BLEND::def_curve() {
  // Adopts the edge's curve on first use. This changes the attribute, hence the backup.
  if (!def_crv_ && blended_edge() && blended_edge()->geometry()) {
    backup();
    take_def_curve(blended_edge()->geometry());
  }
  return def_crv_;
}

QELposition ATTRIB_VAR_BLEND::def_crv_end_pos(bool at_start) {
  // A reversed curve runs against v, so its parameter is minus v. For v from 2 to 5 the range
  // becomes -5 to -2, and the start of the blend is at its upper end, -2.
  QELinterval const range = reversed_ ? -v_param_range() : v_param_range();
  return def_curve()->equation().eval_position(at_start != reversed_ ? range.start_pt() : range.end_pt());
}

QELvector ATTRIB_VAR_BLEND::def_crv_end_tan(bool at_start) {
  QELinterval const range = reversed_ ? -v_param_range() : v_param_range();
  return def_curve()->equation().eval_deriv(at_start != reversed_ ? range.start_pt() : range.end_pt());
}

// ---- Ranges

void ATTRIB_VAR_BLEND::set_v_range(QELinterval const& range) {
  backup();
  v_range_ = range;
  // The radius range follows the v range until the radius is calibrated, and from then on it stays
  // fixed.
  if (!calibrated_) rad_range_ = range;
  if (!blend_splsur_) return;
  blend_splsur_->set_v_range(range.start_pt(), range.end_pt());
  blend_splsur_->set_own_range(range);
}

// An empty stored range means that none is known yet, so the base range stands in.
QELinterval ATTRIB_VAR_BLEND::v_param_range() const { return v_range_.empty() ? base_v_range() : v_range_; }
QELinterval ATTRIB_VAR_BLEND::rad_param_range() const { return calibrated_ ? rad_range_ : base_v_range(); }

void ATTRIB_VAR_BLEND::uncalibrate_radius() {
  set_field(calibrated_, false);
  if (blend_splsur_) blend_splsur_->uncalibrate_radius();
}

// ---- The surface

void ATTRIB_VAR_BLEND::remove_geometry() {
  // Surface, cached geometry and contacts go together, since contacts left behind would belong to
  // a surface that no longer exists.
  backup();
  blend_splsur_.reset();
  set_cached_geom(nullptr);
  contacts_ = list_of_contacts();
}

// This query and the next two do not build the surface. Without one, the blend counts as circular,
// its end radius as not zero and its end slope as zero.
bool ATTRIB_VAR_BLEND::is_circular() const { return !blend_splsur_ || blend_splsur_->is_circular(); }

bool ATTRIB_VAR_BLEND::zero_end_radius(bool at_start, double tolerance) const {
  return blend_splsur_ && blend_splsur_->zero_end_radius(at_start, tolerance);
}

bool ATTRIB_VAR_BLEND::zero_end_rad_slope(bool at_start, double tolerance) const {
  return !blend_splsur_ || blend_splsur_->zero_end_rad_slope(at_start, tolerance);
}

v_bl_contacts ATTRIB_VAR_BLEND::eval_springs(double v, int level) {
  make_blend_surf();
  return blend_splsur_ ? blend_splsur_->eval_springs(v, level) : v_bl_contacts();
}

// ---- As a face-face blend

bl_continuity ATTRIB_VAR_BLEND::continuity(blend_side) const {
  if (section_form_ == shape_curvature_continuous) return curvature_continuous;
  // The smaller weight decides for both sides: weights of 0 and 1 give position continuity,
  // weights of 1 and 1 slope continuity.
  bool const weightless = std::min(left_thumbweight_, right_thumbweight_) < QELresnor;
  return section_form_ == shape_thumbweights && weightless ? position_continuous : slope_continuous;
}

bool ATTRIB_VAR_BLEND::is_zero() const {
  // Both ends must be exactly 0, so a blend from 0 to 2 is not zero. A radius function is held
  // against QELresabs instead.
  if (radius_form_ == two_ends) return start_rad_ == 0.0 && end_rad_ == 0.0;
  return radius_form_ == functional && bs2_radius_is_zero(left_rad_fcn_.get(), QELresabs) &&
         (!two_radii() || bs2_radius_is_zero(right_rad_fcn_.get(), QELresabs));
}

// ---- Setting

void set_var_blends(ENTITY_LIST const& edges, double start_radius, double end_radius, double start_setback,
                    double end_setback, CURVE* def_curve, EDGE* seq_start, EDGE* seq_end, double start_setback_diff,
                    double end_setback_diff, bool start_setback_diff_set, bool end_setback_diff_set,
                    double start_stop_angle, double end_stop_angle) {
  ffblend_end const start{start_setback, start_setback_diff, start_setback_diff_set, start_stop_angle};
  ffblend_end const end{end_setback, end_setback_diff, end_setback_diff_set, end_stop_angle};
  // The prototype has no owner, so its constructor finds no edge to take a curve from and skips
  // the inverse transform.
  scoped_entity<ATTRIB_VAR_BLEND> const prototype(
      new ATTRIB_VAR_BLEND(nullptr, def_curve, NULL_REF, start, end, nullptr, nullptr, seq_start, seq_end));
  prototype->set_radius(two_ends, start_radius, end_radius);

  for (ENTITY* edge : edges) {
    // Must run before set_ffblends, while the lookup still gives the edge's old blend.
    if (ATTRIB_VAR_BLEND* const old = find_var_ffblend_attrib(edge)) old->update_sequence_for_lose();
  }
  prototype->set_ffblends(edges);
  for (ENTITY* edge : edges) {
    ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(edge);
    if (!blend) continue;
    // The prototype knew no edge, so the sense and the v range are set here for each blend from
    // its own edge.
    blend->set_edge_sense();
    blend->set_v_range(blend->base_v_range());
    follow_named_entities(blend);
  }
}

}  // namespace qel
