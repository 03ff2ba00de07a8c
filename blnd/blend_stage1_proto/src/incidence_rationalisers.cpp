/*
 * Tries to explain a rail that has a proper contact on one side only, either as a ball rolling on
 * or as one leaving an edge beyond its end. Each rationaliser answers incomplete_cross with a
 * fresh transition holding options for a single side, or no_joint with the transition left
 * untouched.
 */
#include "blnd/blend_stage1_proto/incidence_rationalisers.hpp"

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_proto/src/roll_on_tests.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Without a current graph, or for a blend in no sequence, the answer is false.
bool in_self_mitred_sequence(ATTRIB_BLEND* att) {
  blend_seq const* seq = current_blend_graph() ? current_blend_graph()->find_sequence(att) : nullptr;
  return seq && seq->closed() && seq->start_node && seq->start_node->kind == bl_node_mitre;
}

}  // namespace

blend_joint::type blend_single_rationaliser::rationalise(cross_transition& transition) const {
  blend_int const* first = rail_.contact(entering_side);
  blend_int const* second = rail_.contact(leaving_side);
  bool const allowed =
      single_contacts_may_roll_on_at_mitres()
          ? !in_self_mitred_sequence(second->support()->blend)
          : single_contacts_may_roll_on() && end_ != bl_end_mitred && rail_.blend_type != bl_type_chamfer;
  std::optional<contact_side> const side = rail_.present_side();
  if (!allowed || !side || same_point(first->point(), second->point())) return blend_joint::no_joint;
  auto const rests_on_face = [&](contact_side at) { return is_FACE(rail_.contact(at)->support()->entity); };
  bool const on_edges = balls_roll_on_past_the_end_of_an_edge() && is_ATT_BL_CR(first->support()->blend) &&
                        !rests_on_face(opposite(*side)) && !rests_on_face(*side);
  // Unless both contacts are off faces in a constant blend, the missing side must rest on a face,
  // and the present side on a face or roll round a ring.
  if (!on_edges && (!rests_on_face(opposite(*side)) || !(rests_on_face(*side) || rolls_round_a_ring(first, edge_)))) {
    return blend_joint::no_joint;
  }

  blend_incidence const& missing = rail_.incidences[opposite(*side)];
  bl_ent_list* chosen = nullptr;
  if (rail_.incidences[*side].classify(end_, edge_, seq_flag_, missing, chosen) != blend_incidence::rolls_on ||
      missing.outside_support()) {
    return blend_joint::no_joint;
  }
  transition = {};
  // The options go to the side that is present, whereas blend_missing_rationaliser fills the side
  // that is missing.
  transition.options[*side] = chosen;
  return blend_joint::incomplete_cross;
}

blend_joint::type blend_missing_rationaliser::rationalise(cross_transition& transition) const {
  std::optional<contact_side> const present = rail_.present_side();
  if (!balls_leave_an_edge_beyond_its_end() || !present) return blend_joint::no_joint;
  contact_side const side = opposite(*present);
  blend_incidence const& missing = rail_.incidences[side];
  bool const leaves_edge =
      is_EDGE(missing.corner.contact->support()->entity) && missing.options && is_FACE(missing.options->entity);
  // The present side must be a dummy incidence on a face, and the missing one must pass from an
  // edge to a face.
  if (!leaves_edge || !rail_.incidences[*present].dummy || !is_FACE(rail_.contact(*present)->support()->entity))
    return blend_joint::no_joint;
  transition = {};
  transition.options[side] = missing.options;
  return blend_joint::incomplete_cross;
}

}  // namespace qel
