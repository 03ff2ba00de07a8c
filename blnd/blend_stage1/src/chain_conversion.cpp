// `blend1_data::make_ent_ent_blend`: what takes the place of face-face blends that have all failed.
#include <algorithm>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/radius_functions.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1/entity_retry.hpp"
#include "blnd/blend_stage1/stage_one_record.hpp"
#include "blnd/blend_stage1_geom_var/edge_chain_curve.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

using round_chain = std::vector<ATTRIB_FFBLEND*>;

// Whether a round can be part of one blend of variable radius.
bool joins_chain(ATTRIB_BLEND* att) {
  // A stop applies to one round, and would have no place in a blend along the whole run.
  if (is_ATTRIB_FFBLEND(att) && has_stop(*static_cast<ATTRIB_FFBLEND*>(att))) return false;
  if (is_ATTRIB_CONST_ROUND(att)) return true;
  auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(att);
  // Other forms of radius are turned away, since the chain is rebuilt from the radii at the ends
  // of its edges.
  if (!variable || (variable->radius_form() != two_ends && variable->radius_form() != functional)) return false;
  bool const several_edges = variable->edge_seq_start() != variable->edge_seq_end();
  // A law given by its two ends joins in any case. A functional one that spans several edges does
  // so only while the version switch leaves it free to.
  return variable->radius_form() == two_ends || !several_edges || !radius_laws_over_several_edges_stay_alone();
}

// The rounds of a run that can become one blend; empty when they are to be converted one by one.
round_chain variable_chain(ENTITY_LIST const& atts) {
  // An empty result is also the signal to the caller to try the blends singly.
  if (!variable_runs_become_one_blend()) return {};
  round_chain chain;
  bool any_variable = false;
  for (ENTITY* entry : atts) {
    auto* const att = entity_cast<ATTRIB_BLEND>(entry);
    if (!att || is_ATTRIB_VBLEND(att)) continue;
    // One round that does not fit rules out the whole run, whereas vertex blends are merely passed
    // over.
    if (!joins_chain(att)) return {};
    chain.push_back(static_cast<ATTRIB_FFBLEND*>(att));
    any_variable = any_variable || is_ATTRIB_VAR_BLEND(att);
  }
  // Two constant rounds give no chain, but a constant and a variable one do.
  if (!any_variable || chain.size() < 2) return {};
  return chain;
}

// At an end of the edge. The law may run along a whole chain of edges, and has a range of its own until it is put
// there.
double end_radius(ATTRIB_FFBLEND* att, blend_end end) {
  if (auto const* round = entity_cast<ATTRIB_CONST_ROUND>(att)) return round->radius();
  auto const* const variable = static_cast<ATTRIB_VAR_BLEND const*>(att);
  std::unique_ptr<var_radius> const radius = variable->make_radius_object();
  // A missing law counts as radius 0, which goes into the chain's radii like any other value.
  if (!radius) return 0.0;
  QELinterval const law = variable->rad_param_range(), own = variable->base_v_range();
  // Must come before the radius is read. If the law runs from 0 to 10 over two edges and this one
  // has 4 to 10, its start is read at 4 and not at the beginning of the law.
  radius->set_param_range(law.start_pt(), law.end_pt());
  return radius->radius(end == at_start ? own.start_pt() : own.end_pt());
}

bl_convexity convexity_of(ATTRIB_FFBLEND* att) {
  bl_ed_convexity const convexity = att->cvxty();
  // A kind that is neither convex nor concave is passed on as unknown.
  return is_convex_kind(convexity) ? bl_convex : is_concave_kind(convexity) ? bl_concave : bl_convexity_unknown;
}

// The curve must be held by the caller throughout, as the path refers to its equation. Null means
// that no blend was left behind.
ATTRIB_BLEND* convert_chain(round_chain const& chain, CURVE* along) {
  curve const& path = along->equation();
  QELposition const path_start = path.eval_position(path.param_range().start_pt());
  BODY* const body = get_owning_body(chain.front()->blended_edge());

  ATTRIB_FFBLEND* reference = chain.front();
  bool found_start = false;
  std::vector<QELposition> positions;
  std::vector<double> radii;
  for (ATTRIB_FFBLEND* att : chain) {
    EDGE const* edge = att->blended_edge();
    for (blend_end const which_end : {at_start, at_end}) {
      QELposition const end = which_end == at_start ? edge->start_pos() : edge->end_pos();
      // The supports are looked for on the round where the path begins, so that they match the
      // start of the new blend. The first round in the list stands in if none has an end there.
      if (!found_start && same_point(end, path_start)) {
        reference = att;
        found_start = true;
      }
      // Positions and radii go in pairs and must stay in step. A point where two rounds meet is
      // entered twice, once from each.
      positions.push_back(end);
      radii.push_back(end_radius(att, which_end));
    }
  }

  ENTITY *first = nullptr, *second = nullptr;
  QELposition centre;
  reference->find_ee_ents(first, second, centre);
  // A ball needs two different supports; this is settled before anything is attached to the body.
  if (!first || !second || first == second) return nullptr;
  bs2_curve_ptr function = rad_fcn_from_positions(along, positions, radii);
  if (!function) return nullptr;

  auto radius = std::make_unique<var_rad_functional>(std::move(function));
  radius->set_param_range(path.param_range().start_pt(), path.param_range().end_pt());
  auto* const blend = new ATT_BL_VR(body, convexity_of(chain.front()), centre, path, std::move(radius));
  blend->trans_blend({.with_base = true});
  if (!blend->set_entities(first, second)) {
    // The blend has been made on the body by now, so it has to be taken off again.
    blend->lose();
    return nullptr;
  }
  if (blend_graph* graph = current_blend_graph()) {
    // The new blend takes the sequence of the first round's edge. Without a current graph it is
    // left unset.
    blend->set_parent_seq(bl_parent_seq_info(graph->find_edge(chain.front()->blended_edge())));
  }
  return blend;
}

// An entity-entity blend does not keep to one edge, but runs on along the whole sequence.
bool may_run_on(ATTRIB_FFBLEND const& blend) {
  // A blend without an edge, or whose edge is not in the graph, is judged by an empty sequence.
  blend_edge const* const edge = blend.blended_edge() ? current_blend_edge(blend.blended_edge()) : nullptr;
  ENTITY_LIST sequence;
  if (edge) {
    for (blend_edge const* member : edge->seq->edges()) sequence.add(member->edge);
  }
  // The answer depends on the whole sequence, so blends of the same one are kept or dropped
  // together.
  return one_ball_serves(sequence);
}

// All along a closed chain one ball stands in for the blends, wherever it begins. From two far edges it would not come
// back to the faces.
std::vector<ATTRIB_FFBLEND*> in_order_of_trial(ENTITY_LIST const& atts) {
  std::vector<ATTRIB_FFBLEND*> blends;
  for (ENTITY* entry : atts) {
    if (auto* const blend = entity_cast<ATTRIB_FFBLEND>(entry); blend && may_run_on(*blend)) blends.push_back(blend);
  }
  // This holds for an empty list as well, hence the check of the size below.
  bool const are_closed_rounds = std::ranges::all_of(blends, [](ATTRIB_FFBLEND* blend) {
    blend_edge const* const edge = blend->blended_edge() ? current_blend_edge(blend->blended_edge()) : nullptr;
    return is_ATTRIB_CONST_ROUND(blend) && edge && edge->seq->periodic();
  });
  if (blends.size() > 1 && are_closed_rounds && closed_chains_begin_on_a_face()) {
    // Rounds whose ball rests on two edges go to the back, and both groups keep their order. If A
    // and C rest on two edges but B and D touch a face, the trial runs B, D, A, C. None is
    // dropped, so the far edges are still tried if the others fail.
    std::ranges::stable_partition(blends, [](ATTRIB_FFBLEND* blend) {
      left_and_right<ENTITY*> on;
      QELposition centre;
      blend->find_ee_ents(on.left, on.right, centre);
      return !is_EDGE(on.left) || !is_EDGE(on.right);
    });
  }
  return blends;
}

}  // namespace

ATTRIB_BLEND* blend1_data::make_ent_ent_blend() {
  // Once a chain is found its outcome is final: if it cannot be converted, null is returned and
  // the rounds are not tried singly.
  if (round_chain const chain = variable_chain(att_list); !chain.empty()) {
    ENTITY_LIST edges;
    for (ATTRIB_FFBLEND const* att : chain) edges.add(att->blended_edge());
    CURVE* const along = smooth_edges_to_curve(edges).geometry;
    if (!along) return nullptr;
    // Holds the curve while the chain is converted, and is matched by the removal after it on
    // success and failure alike.
    along->add();
    ATTRIB_BLEND* const blend = convert_chain(chain, along);
    along->remove();
    return blend;
  }

  for (ATTRIB_FFBLEND* blend : in_order_of_trial(att_list)) {
    // The first replacement ends the trial, so the order of the list decides which blend stands in
    // for the rest.
    if (ATTRIB_BLEND* const replacement = blend->make_ent_ent_blend()) return replacement;
  }
  return nullptr;
}

}  // namespace qel
