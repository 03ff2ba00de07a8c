/*
 * Maps a parameter on the springs of a proto face to the one at which the blend is switched, and
 * from that suggests where to search. The constructor prepares the intersection of the two support
 * surfaces, which to_switch_param needs even for blends that make no further use of it.
 * bl_suggest_rollon_entity_search_param maps both ends of a range, brings them into the range of
 * the edge or chain, and takes the middle of what they share.
 */
#include "blnd/blend_stage1_proto/src/spring_edge_map.hpp"

#include <cmath>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_geom/edge_frame.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/intersect/ssi.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

// Null also where the blend has no edge, so callers need only one test.
ATTRIB_FFBLEND* blend_on_edge(FACE const* proto_face) {
  ATTRIB_EXPBLEND const* info = find_expblend_attrib(proto_face);
  auto* const blend = info ? entity_cast<ATTRIB_FFBLEND>(info->imp_blend()) : nullptr;
  return blend && blend->blended_edge() ? blend : nullptr;
}

// Also catches the intersection of two intervals that do not meet.
bool is_backward(QELinterval const& range) { return range.finite() && range.empty(); }

}  // namespace

spring_edge_param_map::spring_edge_param_map(FACE const* proto_face, support_entity* first, support_entity* second)
    : face_(proto_face), blend_(blend_on_edge(proto_face)), supports_{first, second} {
  // Leaves crossing_ null, by which to_switch_param knows that there is nothing to map.
  if (!blend_) return;
  QELtransf const upright = upright_along(blend_->blended_edge());
  // One box round both faces, turned to the edge, so that both surfaces are bounded alike.
  turned_box const box(
      upright, get_turned_box(first->lateral_face(), upright) | get_turned_box(second->lateral_face(), upright));
  for (int const side : {0, 1}) {
    surfaces_[side] = outward_surface(supports_[side]->lateral_face());
    bounded_[side] = BSF_make_bounded_surface(surfaces_[side].get(), box);
  }
  crossing_ = std::make_unique<SSI>(bounded_[0].get(), bounded_[1].get(), box, -1.0, QELresabs);
}

spring_edge_param_map::~spring_edge_param_map() = default;

double spring_edge_param_map::param_on_edge(QELposition const& position) const {
  EDGE const* edge = blend_->blended_edge();
  double const t = edge->geometry()->equation().foot_param(position);
  // A reversed edge runs against its curve: a foot at 3 is -3 on the edge.
  return edge->sense() == REVERSED ? -t : t;
}

std::optional<double> spring_edge_param_map::round_switch_param(double spring_param, double radius) const {
  // The centre lies one radius from the blend surface, against its normal if convex: with radius
  // 2, at -2.
  double const to_centre = blend_->convex() ? -radius : radius;
  surface const& blend_surface = face_->geometry()->equation();
  QELpar_pos uv[2];
  for (int const side : {0, 1}) {
    support_entity const& support = *supports_[side];
    QELpar_pos const on_blend = support.point_curve->pp_pcur().eval_position(spring_param);
    surface_foot const foot = blend_surface.find_foot(
        support.point_curve->eval_position(spring_param),
        opt_ref<QELpar_pos const>::from_pointer(is_spline(&blend_surface) ? &on_blend : nullptr));
    QELposition const centre = foot.point + to_centre * foot.normal;
    QELpar_pos const on_support = support.pp_pcur ? support.pp_pcur->eval_position(spring_param) : QELpar_pos();
    uv[side] = surfaces_[side]->param(centre,
                                      opt_ref<QELpar_pos const>::from_pointer(support.pp_pcur ? &on_support : nullptr));
  }
  // Refers to the value inside crossing_, so each call overwrites the result of the one before.
  SSI_FVAL& value = crossing_->fval();
  value.overwrite_svecs(uv[0], uv[1]);
  // Relaxes from the two guesses to a point on both supports, which is then dropped onto the edge.
  if (!value.evaluated() || !crossing_->nearpoint(value)) return std::nullopt;
  return param_on_edge(value.P());
}

std::optional<double> spring_edge_param_map::to_switch_param(double spring_param) const {
  if (!crossing_) return std::nullopt;
  if (is_ATTRIB_VAR_BLEND(blend_)) return spring_param;
  // Must come before the round case, which evaluates both springs. If one has no curve, the other
  // is projected straight onto the edge.
  for (int const side : {0, 1}) {
    if (supports_[side]->point_curve->cur()) continue;
    return param_on_edge(supports_[1 - side]->point_curve->eval_position(spring_param));
  }
  auto const* round = entity_cast<ATTRIB_CONST_ROUND>(blend_);
  return round ? round_switch_param(spring_param, round->radius()) : std::nullopt;
}

bool bl_suggest_rollon_entity_search_param(FACE* proto_face, QELinterval const& range, double& param) {
  ATTRIB_FFBLEND const* blend = blend_on_edge(proto_face);
  if (!blend) return false;
  support_entity* const first = blend->support_stack()->supports();
  spring_edge_param_map const map(proto_face, first, first->next());
  std::optional<double> const from = map.to_switch_param(range.start_pt());
  std::optional<double> to = map.to_switch_param(range.end_pt());
  if (!from || !to) return false;

  // A variable blend is switched at a parameter of its own, which on a chain is not that of the edge.
  auto const* variable = entity_cast<ATTRIB_VAR_BLEND>(blend);
  bool const on_chain = variable && variable->blend_splsur();
  curve const& path = on_chain ? variable->blend_splsur()->def_curve() : blend->blended_edge()->geometry()->equation();
  double const period = path.param_period();
  // Lifts the end past the start by whole turns: with period 6, from 5 to 1 becomes 5 to 7. Equal
  // ends become a full turn.
  if (path.periodic() && *to < *from + QELresnor) to = *to + period * std::ceil((*from + QELresnor - *to) / period);
  QELinterval stretch(interval_finite, *from, *to);
  if (is_backward(stretch)) return false;
  QELinterval const own = on_chain ? variable->base_v_range() : blend->blended_edge()->param_range();
  if (path.periodic()) {
    // The edge may be whole turns away. All round, the first part of the stretch serves.
    double const anchor = own.length() < period - QELresnor ? stretch.mid_pt() : stretch.start_pt();
    // Shifts by whole turns only. With period 6 and own range 0 to 2, a stretch from 7 to 8 has
    // its middle at 7.5, which reduces to 1.5, so it moves to 1 to 2.
    stretch += reduce_to_range(own, period, anchor) - anchor;
    // One that starts at the seam of a closed edge may have been found at its other end.
    if (stretch.start_pt() > own.end_pt() - QELresnor) stretch -= period;
  }
  stretch &= own;
  if (is_backward(stretch)) return false;
  // Written only on success, and on a chain it is a parameter of the blend's defining curve, not
  // of the edge.
  param = stretch.mid_pt();
  return true;
}

}  // namespace qel
