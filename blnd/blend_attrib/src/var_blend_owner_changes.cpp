// What becomes of a variable-radius blend when its edge is moved, merged or reversed.
#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/radius_functions.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

// Each curve is approximated over its range to within QELresfit, and the two approximations are
// then handed to the spline code to connect. A null result means that they cannot be joined, and a
// missing curve counts as not joinable.
bool joinable(CURVE const* first, QELinterval const& first_range, CURVE const* second,
              QELinterval const& second_range) {
  if (!first || !second) return false;
  bs3_curve_ptr a = bs3_curve_make_cur(first->equation(), first_range.start_pt(), first_range.end_pt(), QELresfit);
  bs3_curve_ptr b = bs3_curve_make_cur(second->equation(), second_range.start_pt(), second_range.end_pt(), QELresfit);
  return bs3_curve_connect(a, b) != nullptr;
}

// Lengthens a radius law past one end by a stretch of constant radius. The result is null if the
// law's own radius at that end differs from it by more than QELresabs, since the radius would jump
// at the joint. The stretch is measured as a share of the law's range: for a law over [0, 10] and
// a share of 0.25 it covers [10, 12.5] at the end or [-2.5, 0] at the start.
std::unique_ptr<var_radius> extended_law(var_radius const& law, blend_end end, double radius, double share) {
  if (std::fabs(law.end_radius(end) - radius) > QELresabs) return nullptr;
  QELinterval const range = law.param_range();
  double const length = share * range.length();
  var_rad_two_ends level(radius, radius);
  level.set_param_range(end == at_start ? range.start_pt() - length : range.end_pt(),
                        end == at_start ? range.start_pt() : range.end_pt() + length);
  // The piece with the lower parameters goes first, so the order of the arguments depends on the
  // end that grows.
  std::unique_ptr<var_radius> joined =
      end == at_start ? var_radius_connect(level, law) : var_radius_connect(law, level);
  auto const* const old = dynamic_cast<var_rad_functional const*>(&law);
  // The extension settings of a functional law are set again on the joined one. The static_cast
  // relies on a functional law still being functional after the join.
  if (joined && old) {
    static_cast<var_rad_functional&>(*joined).set_const_extensions(old->constant_extension(at_start),
                                                                   old->constant_extension(at_end));
  }
  return joined;
}

}  // namespace

// Gives the ends at which two edges share a vertex, or nothing if they share none. The order of
// the candidates matters when two edges meet at both vertices, as two halves of a circle do: the
// joint from this edge's end to the other's start is then preferred.
std::optional<ATTRIB_VAR_BLEND::edge_joint> ATTRIB_VAR_BLEND::joint_of(EDGE const* edge, EDGE const* other) {
  for (edge_joint const joint :
       {edge_joint{at_end, at_start}, {at_end, at_end}, {at_start, at_end}, {at_start, at_start}}) {
    VERTEX* const own_end = joint.end == at_start ? edge->start() : edge->end();
    if (own_end == (joint.other_end == at_start ? other->start() : other->end())) return joint;
  }
  return std::nullopt;
}

// The ends of the chain are updated before the base class moves the attribute, because the
// comparison needs the old owner.
void ATTRIB_VAR_BLEND::move(ENTITY* new_owner) {
  if (owner() == seq_start_ || owner() == seq_end_) share_sequence_ends(new_owner);
  ATTRIB_FFBLEND::move(new_owner);
}

// The new owner takes the place of this blend's edge at the ends of the whole chain.
void ATTRIB_VAR_BLEND::share_sequence_ends(ENTITY* new_owner) {
  // Both answers are taken before the loop, which may reach this blend first and overwrite the
  // very members they depend on. Without a defining curve there is no chain to tell, so this blend
  // alone is updated.
  bool const was_start = owner() == seq_start_;
  bool const was_end = owner() == seq_end_;
  for (ENTITY* user : def_crv_ ? std::vector<ENTITY*>(def_crv_->owners()) : std::vector<ENTITY*>{this}) {
    auto* const blend = entity_cast<ATTRIB_VAR_BLEND>(user);
    if (!blend) continue;
    if (was_start) blend->set_edge_seq_start(entity_cast<EDGE>(new_owner));
    if (was_end) blend->set_edge_seq_end(entity_cast<EDGE>(new_owner));
  }
}

std::vector<ENTITY*> ATTRIB_VAR_BLEND::named_entities() const { return {seq_start_, seq_end_}; }

// A chain of one edge names it as both start and end, hence two separate tests. The cast is
// unchecked, so a successor has to be an edge or null.
void ATTRIB_VAR_BLEND::replace_named(ENTITY const* entity, ENTITY* successor) {
  if (seq_start_ == entity) set_edge_seq_start(static_cast<EDGE*>(successor));
  if (seq_end_ == entity) set_edge_seq_end(static_cast<EDGE*>(successor));
}

// Acts when this blend's edge survives and takes in another edge at a shared vertex. The joint
// decides which end of the chain is concerned, then the chain end, the radius law or the parameter
// range is adapted, and the base class finishes the merge. If the blend's own edge is to be
// deleted, nothing is done here.
void ATTRIB_VAR_BLEND::merge_owner(ENTITY* other, bool delete_owner) {
  EDGE* const edge = blended_edge();
  EDGE* const going_edge = entity_cast<EDGE>(other);
  if (delete_owner || !edge || !going_edge) return;
  std::optional<edge_joint> const joint = joint_of(edge, going_edge);
  if (!joint) return;

  backup();
  auto* const any_blend = find<ATTRIB_BLEND>(going_edge);
  auto* const going = entity_cast<ATTRIB_VAR_BLEND>(any_blend);
  // Chain ends follow the direction of the chain, not of the edge. For a reversed blend, a joint
  // at the start of its edge therefore lies towards the end of the chain.
  bool const at_chain_start = (joint->end == at_start) != reversed_;
  // This has to be read before the chain end is overwritten below, as it later decides whether the
  // range or the radius law grows.
  bool const ended_here = (at_chain_start ? edge_seq_start() : edge_seq_end()) == edge;
  // If the other edge has a variable blend, the end of its chain away from the joint becomes the
  // end of this one. Otherwise, or if that end is the edge being merged in, this edge takes the
  // place, so that the chain does not name the merged edge there.
  EDGE* far_end = nullptr;
  if (going)
    far_end = (joint->other_end == at_start) != going->reversed_ ? going->edge_seq_end() : going->edge_seq_start();
  (at_chain_start ? seq_start_ : seq_end_) = far_end && far_end != going_edge ? far_end : edge;

  ATTRIB_CONST_ROUND const* const round = entity_cast<ATTRIB_CONST_ROUND>(any_blend);
  if (ended_here && round) carry_radius_over(going_edge, round->radius(), joint->end);
  if (!ended_here) {
    take_far_range(going, going_edge, joint->end, joint->other_end);
  } else if (any_blend && !continues_curve_of(going, going_edge)) {
    return;
  }
  calibrated_ = false;
  ATTRIB_FFBLEND::merge_owner(other, false);
}

// Stretches the radius laws of the whole chain by the length of a constant round that is taken in.
// The laws grow in proportion: an edge of length 2 beside a defining curve of length 8 adds a
// quarter to each range. A chain of one edge is measured by that edge instead.
void ATTRIB_VAR_BLEND::carry_radius_over(EDGE const* going, double radius, blend_end end) {
  std::vector<ATTRIB_VAR_BLEND*> chain{this};
  double length = blended_edge()->length();
  if (def_crv_ && edge_seq_start() != edge_seq_end()) {
    chain.clear();
    for (ENTITY* user : def_crv_->owners()) {
      if (auto* const blend = entity_cast<ATTRIB_VAR_BLEND>(user)) chain.push_back(blend);
    }
    QELinterval const whole = def_crv_->equation().param_range();
    length = def_crv_->equation().length(whole.start_pt(), whole.end_pt());
  }
  for (ATTRIB_VAR_BLEND* blend : chain) {
    std::unique_ptr<var_radius> laws[2];
    for (blend_surface_side const side : both_blend_sides) {
      if (side == blend_right && !blend->two_radii()) continue;
      std::unique_ptr<var_radius> const law = blend->make_radius_object(side);
      // A blend that runs against this one sees the joint at its other end. With the joint at the
      // start, a blend of equal sense grows at its start and one of opposite sense at its end.
      bool const extends_start = (end == at_start) == (blend->reversed_ == reversed_);
      if (law) laws[side] = extended_law(*law, extends_start ? at_start : at_end, radius, going->length() / length);
      // This is reached both when a side has no law and when its radius at the joint does not
      // match the round's. With two radii, both have to match.
      if (!laws[side]) bl_sys_error(BL_INCOMP_RADII_AT_MERGE_VERTEX, blended_edge(), going);
    }
    blend->set_radius(laws[blend_left].get(), laws[blend_right].get());
  }
}

// Moves the end of this blend's range at the joint out to the far end of the edge taken in and
// keeps the opposite end. An own range of [2, 5] whose end meets the start of [5, 8] becomes [2,
// 8].
void ATTRIB_VAR_BLEND::take_far_range(ATTRIB_VAR_BLEND const* going, EDGE const* going_edge, blend_end end,
                                      blend_end going_end) {
  QELinterval range = going ? going->base_v_range() : going_edge->param_range();
  if (end == going_end) range.negate();
  double const far = going_end == at_start ? range.end_pt() : range.start_pt();
  QELinterval const own = base_v_range();
  set_v_range(end == at_start ? QELinterval(far, own.end_pt()) : QELinterval(own.start_pt(), far));
}

bool ATTRIB_VAR_BLEND::continues_curve_of(ATTRIB_VAR_BLEND* going, EDGE const* going_edge) {
  // The stored range follows the edge, so it is negated for a reversed blend to get parameters in
  // the direction of the defining curve.
  QELinterval const own_range = reversed_ ? -v_range_ : v_range_;
  return joinable(def_curve(), own_range, going ? going->def_curve() : going_edge->geometry(),
                  going_edge->curve_range());
}

void ATTRIB_VAR_BLEND::trans_data(QELtransf const& transform) {
  // A reflection exchanges left and right. A single radius function is kept on the left, so
  // swapping without a second one would leave the left side empty.
  if (transform.reflect()) {
    if (two_radii()) left_rad_fcn_.swap(right_rad_fcn_);
    std::swap(left_thumbweight_, right_thumbweight_);
  }
  double const scale = transform.scaling();
  // Below this point there are only lengths to scale, and a factor within QELresnor of 1 leaves
  // them untouched. Parameter ranges and thumbweights are not scaled.
  if (std::fabs(scale - 1.0) < QELresnor) return;
  if (radius_form_ == two_ends) {
    start_rad_ *= scale;
    end_rad_ *= scale;
  } else if (radius_form_ == functional) {
    left_rad_fcn_ = bs2_radius_scale(left_rad_fcn_.get(), scale);
    right_rad_fcn_ = bs2_radius_scale(right_rad_fcn_.get(), scale);
  } else if (radius_form_ == fixed_width) {
    width_ *= scale;
  }
}

void ATTRIB_VAR_BLEND::trans_blend(blend_transform how) {
  if (!sizes_follow_the_bodys_transform()) return;
  trans_data(owner_transform(how.inverse));
  if (how.with_base) ATTRIB_FFBLEND::trans_blend(how);
}

void ATTRIB_VAR_BLEND::trans_owner(QELtransf const& transform) {
  backup();
  // What another body holds too, such as the edge that the caller took the curve from, must stay where it is.
  BODY const* const body = get_owning_body(this);
  auto const is_elsewhere = [body](ENTITY const* user) { return get_owning_body(user) != body; };
  if (def_crv_ && std::ranges::any_of(def_crv_->owners(), is_elsewhere)) {
    // The owners are copied first, because giving a blend another curve changes the list being
    // walked. Blends of this body then share one new curve, and those elsewhere keep the old one.
    std::vector<ENTITY*> const users(def_crv_->owners());
    CURVE* const own = make_curve(def_crv_->equation());
    for (ENTITY* user : users) {
      auto* const blend = entity_cast<ATTRIB_VAR_BLEND>(user);
      if (!blend || is_elsewhere(blend)) continue;
      blend->backup();
      blend->take_def_curve(own);
    }
  }
  // Once, although each blend of the chain asks for it.
  ENTITY_LIST moved;
  if (def_crv_) def_crv_->apply_transform(transform, moved);
  if (sizes_follow_the_bodys_transform()) remove_geometry();
  trans_data(transform);
  ATTRIB_FFBLEND::trans_owner(transform);
}

// Turns the blend round with its edge: a range of [2, 5] with radii 1 and 3 becomes [-5, -2] with
// radii 3 and 1, and left and right change places. The ends of the chain stay as they are, since
// they follow the chain's direction, which reversed_ now relates to the edge differently.
void ATTRIB_VAR_BLEND::reverse() {
  backup();
  std::swap(start_rad_, end_rad_);
  rad_range_.negate();
  v_range_.negate();
  bs2_curve_reverse(left_rad_fcn_.get());
  bs2_curve_reverse(right_rad_fcn_.get());
  if (two_radii()) left_rad_fcn_.swap(right_rad_fcn_);
  std::swap(left_thumbweight_, right_thumbweight_);
  reversed_ = !reversed_;
  // What was made for the old direction would not fit the new one.
  if (blend_splsur_) remove_geometry();
}

// Only the sides change here. Unlike in reverse(), the ranges and the direction of the radius
// functions stay.
void ATTRIB_VAR_BLEND::set_support_faces(FACE* left, FACE* right, bool reversed) {
  ATTRIB_FFBLEND::set_support_faces(left, right, reversed);
  if (!reversed) return;
  if (two_radii()) left_rad_fcn_.swap(right_rad_fcn_);
  std::swap(left_thumbweight_, right_thumbweight_);
}

}  // namespace qel
