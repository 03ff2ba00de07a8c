// Turning a face-face blend into an entity-entity one: `ATTRIB_FFBLEND::make_ent_ent_blend` and `find_ee_ents`.
#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1/face_starts.hpp"
#include "blnd/blend_stage1/far_corner_rests.hpp"
#include "blnd/blend_stage1/src/ball_search.hpp"
#include "blnd/blend_stage1/src/misplaced_balls.hpp"
#include "blnd/blend_stage1/src/passed_obstacles.hpp"
#include "blnd/blend_stage1/src/touched_stretches.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bl_convexity map_cvxty(bl_ed_convexity convexity) {
  if (is_convex_kind(convexity)) return bl_convex;
  return is_concave_kind(convexity) ? bl_concave : bl_convexity_unknown;
}

// The oldest supports that were made for the blend.
support_entity const* first_supports(ATTRIB_FFBLEND const* att) {
  support_entity_stack const* node = att->support_stack();
  while (node && node->next()) node = node->next();
  return node ? node->supports() : nullptr;
}

// The section is square to the defining curve, so a blend that rests on an edge reaches beyond the ends of the curve.
// The line or circle of an edge and a straight law can both go on there.
QELinterval range_with_overhang(curve const& along, QELinterval const& range, var_radius const& radius) {
  bool const extends = radius.type() == VAR_RAD_TWO_ENDS && (is_straight(&along) || is_ellipse(&along));
  double const speed = along.eval_deriv_len(range.mid_pt());
  if (!extends || !(speed > 0.0)) return range;
  double const first = radius.radius(range.start_pt()), last = radius.radius(range.end_pt());
  double const fall = std::fabs(last - first) / range.length();
  double overhang = 2.0 * std::max(first, last) / speed;
  // It must not run out of radius.
  if (fall > 0.0) overhang = std::min(overhang, 0.5 * std::min(first, last) / fall);
  double const spare = along.natural_period() - range.length();
  if (along.natural_period() > 0.0) overhang = std::min(overhang, 0.4 * std::max(spare, 0.0));
  return {range.start_pt() - overhang, range.end_pt() + overhang};
}

ATT_BL_ENT_ENT* make_variable(ATTRIB_VAR_BLEND* att, BODY* body, QELposition const& centre) {
  if (!att->calibrate_radius(nullptr, nullptr)) return nullptr;
  std::unique_ptr<var_radius> radius = att->make_radius_object();
  if (!radius) return nullptr;
  if (radius->type() == VAR_RAD_FIXED_WIDTH) bl_sys_error(BL_BLEND_TOO_BIG, att->blended_edge());
  QELinterval const range = att->rad_param_range();
  radius->set_param_range(range.start_pt(), range.end_pt());

  std::unique_ptr<curve> const along = att->def_curve()->trans_curve(NULL_REF, att->reversed());
  QELinterval const made = range_with_overhang(*along, range, *radius);
  if (radius->type() == VAR_RAD_TWO_ENDS) {
    radius = std::make_unique<var_rad_two_ends>(radius->radius(made.start_pt()), radius->radius(made.end_pt()));
    radius->set_param_range(made.start_pt(), made.end_pt());
  }
  along->limit(made);
  return new ATT_BL_VR(body, map_cvxty(att->cvxty()), centre, *along, std::move(radius));
}

ATT_BL_ENT_ENT* make_entity_blend(ATTRIB_FFBLEND* att, BODY* body, QELposition const& centre) {
  if (auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(att)) return make_variable(variable, body, centre);
  auto const* round = entity_cast<ATTRIB_CONST_ROUND>(att);
  return round ? new ATT_BL_CR(body, map_cvxty(att->cvxty()), centre, round->radius()) : nullptr;
}

// What a ball rests on there may be a support of what lies beyond that end.
bool is_close_to_an_end(ATTRIB_FFBLEND& att, double t) {
  constexpr double close = 0.04;
  if (!is_ATTRIB_CONST_ROUND(&att) || !sections_close_to_an_end_come_last() || att.blended_edge()->closed())
    return false;
  QELinterval const range = att.v_param_range();
  double const share = (t - range.start_pt()) / range.length();
  return share <= close || share >= 1.0 - close;
}

// Places on an open edge, each across from the far corner of a face beside it.
std::vector<double> params_at_far_corners(ATTRIB_FFBLEND& att) {
  constexpr double aside = 1e-3;  // Of the way to the middle: the corner itself lies on two edges.
  EDGE const* const edge = att.blended_edge();
  std::vector<double> params;
  if (!edge || edge->closed()) return params;
  for (blend_side const side : {left_side, right_side}) {
    if (!att.side_face(side)) continue;
    edge_foot farthest{};
    for (VERTEX const* vertex : vertices_of(att.side_face(side))) {
      edge_foot const foot = closest_point_on_edge(edge, vertex->position());
      if (foot.distance > farthest.distance + QELresabs && !is_close_to_an_end(att, foot.param)) farthest = foot;
    }
    if (farthest.distance > 0.0)
      params.push_back(farthest.param + aside * (edge->param_range().mid_pt() - farthest.param));
  }
  return params;
}

// Where a face leans sideways, the section in the middle leaves it through an edge that comes from an end of the
// blended one. That is where the blend ends. What carries the ball is the far edge of the face, as far as that lies
// across.
void pass_edges_at_the_ends(ATTRIB_FFBLEND& att, ENTITY*& first, ENTITY*& second, QELposition& centre) {
  EDGE const* const blended = att.blended_edge();
  if (!blended || !is_linear_edge(blended) || !is_ATTRIB_CONST_ROUND(&att)) return;
  for (blend_side const side : {left_side, right_side}) {
    ENTITY* const found = side == left_side ? first : second;
    FACE const* const face = att.side_face(side);
    if (!comes_from_an_end(found, blended) || !face || !static_cast<EDGE*>(found)->coedge(face)) continue;
    QELinterval widest;
    for (COEDGE const* coedge : coedges_of(face)) {
      if (comes_from_an_end(coedge->edge(), blended) || !is_linear_edge(coedge->edge()) ||
          !biparallel(coedge_start_dir(coedge), edge_start_dir(blended), QELresnor))
        continue;
      double const from = closest_point_on_edge(blended, coedge_start_pos(coedge)).param;
      double const to = closest_point_on_edge(blended, coedge_end_pos(coedge)).param;
      QELinterval const across(interval_finite, std::min(from, to), std::max(from, to));
      if (widest.empty() || across.length() > widest.length()) widest = across;
    }
    if (widest.empty() || widest.length() < QELresfit * blended->param_range().length()) continue;
    left_and_right<ENTITY*> on;
    QELposition there;
    att.find_ee_ents(widest.mid_pt(), on.left, on.right, there);
    if (on.left == on.right || comes_from_an_end(on[side], blended) || !is_FACE(on[opposite(side)])) continue;
    first = on.left;
    second = on.right;
    centre = there;
    return;
  }
}

}  // namespace

ATT_BL_ENT_ENT* ATTRIB_FFBLEND::make_ent_ent_blend(opt_ref<double const> param) {
  BODY* const body = get_owning_body(owner());
  if (!ent_ent_blend_implemented() || has_stop(*this) || !body) return nullptr;
  ENTITY* first = nullptr;
  ENTITY* second = nullptr;
  QELposition centre;
  if (param) {
    find_ee_ents(*param, first, second, centre);
    if (is_foot(*this, first) || is_foot(*this, second) || edge_of_fillet_under_ball(*this, first, left_side) ||
        edge_of_fillet_under_ball(*this, second, right_side)) {
      pass_obstacles(*this, first, second, centre);
    } else if (is_close_to_an_end(*this, *param)) {
      // It may touch the last bit of a face there that has a foot all along.
      left_and_right<ENTITY*> on;
      QELposition there;
      find_ee_ents(on.left, on.right, there);
      if (is_foot(*this, on.left) || is_foot(*this, on.right)) first = on.left, second = on.right, centre = there;
    }
  } else {
    find_ee_ents(first, second, centre);
  }
  pass_edges_at_the_ends(*this, first, second, centre);
  if (first == second) return nullptr;
  if (is_misplaced(*this, first, second, centre, /*in_any_section=*/!param)) return nullptr;
  ATT_BL_ENT_ENT* const blend = make_entity_blend(this, body, centre);
  if (!blend) return nullptr;

  blend->trans_blend({.with_base = true});
  if (!first) first = left_face();
  if (!second) second = right_face();
  if (!first || !second || !blend->set_entities(first, second)) {
    blend->lose();
    return nullptr;
  }
  if (current_blend_graph() && blended_edge()) {
    blend->set_parent_seq(bl_parent_seq_info(current_blend_graph()->find_edge(blended_edge())));
  }
  return blend;
}

void ATTRIB_FFBLEND::find_ee_ents(double param, ENTITY*& first, ENTITY*& second, QELposition& centre) {
  first = second = nullptr;
  if (is_ATTRIB_CONST_CHAMFER(this) || !blended_edge()) return;
  ball_search search(this, param);
  search.search();
  auto const [on_left, on_right] = search.entities();
  bool const found = on_left && on_right && !is_ATTRIB_VAR_BLEND(this);
  if (!found && on_left == left_face() && on_right == right_face()) return;
  first = on_left;
  second = on_right;
  centre = search.centre();
}

void ATTRIB_FFBLEND::find_ee_ents(ENTITY*& first, ENTITY*& second, QELposition& centre) {
  QELinterval const range = v_param_range();
  support_entity const* supports = new_ee_ents.on() ? first_supports(this) : nullptr;
  std::vector<double> params;
  if (supports && supports->neighbour()) params = touched_params(this, *supports, range);
  // Nothing is found where the ball touches its faces at the very ends of the edge only.
  params.push_back(range.mid_pt());
  // Nor where something stands in the middle, beyond which the ball would touch its face if that were not in the way.
  if (narrow_supports_show_in_the_proto_face()) {
    for (double const share : {0.05, 0.95}) params.push_back(range.interpolate(share));
  }
  // A ball that rests on a curved edge lies aside from its section there, and may be past the end of the other face.
  if (faces_carry_balls_up_to_their_far_edge() && is_ATTRIB_CONST_ROUND(this)) {
    for (double const share : {0.25, 0.75}) params.push_back(range.interpolate(share));
  }
  std::ranges::stable_partition(params, [&](double t) { return !is_close_to_an_end(*this, t); });
  first = second = nullptr;
  for (std::size_t i = 0; i < params.size() && first == second; ++i) find_ee_ents(params[i], first, second, centre);
  // A ball that rests on two edges there may still touch a face where that reaches farther.
  auto const are_edges = [](ENTITY const* one, ENTITY const* other) {
    return one != other && is_EDGE(one) && is_EDGE(other);
  };
  // Answers whether there is such a place.
  auto const rest_on_a_face = [&](std::vector<double> const& places) {
    for (double const t : places) {
      left_and_right<ENTITY*> on;
      QELposition there;
      find_ee_ents(t, on.left, on.right, there);
      if (on.left == on.right || are_edges(on.left, on.right)) continue;
      first = on.left;
      second = on.right;
      centre = there;
      return true;
    }
    return false;
  };
  if (are_edges(first, second) && is_ATTRIB_CONST_ROUND(this) && sections_close_to_an_end_come_last() &&
      !far_corner_rests::forbidden() && rest_on_a_face(params_at_far_corners(*this)))
    far_corner_rests::note_one();
  if (face_starts::any() && are_edges(first, second) && is_ATTRIB_CONST_ROUND(this)) rest_on_a_face(params);
  pass_obstacles(*this, first, second, centre);
}

}  // namespace qel
