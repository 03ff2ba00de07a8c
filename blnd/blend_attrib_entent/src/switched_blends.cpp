/*
 * Answers two questions about an edge in a blend sequence: whether a pending entity blend names it
 * as parent, and whether its own face-face blend is suspended for narrow support.
 */
#include "blnd/blend_attrib_entent/switched_blends.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

bool tvx_entity_entity_switched(blend_edge const* edge, opt_ref<ATT_BL_ENT_ENT*> replacement) {
  // Cleared first, so a false result never leaves an old blend with the caller.
  replacement.set(nullptr);
  if (!edge) return false;
  // The first pending blend whose sequence edge is this one wins.
  for (ENTITY* entry : edge->seq->graph->imp_atts(edge->seq)->pending) {
    auto* const blend = entity_cast<ATT_BL_ENT_ENT>(entry);
    if (!blend || !blend->parent_seq() || blend->parent_seq()->seq_edge != edge) continue;
    replacement.set(blend);
    return true;
  }
  return false;
}

bool is_left_to_chain_ball(blend_edge const* edge) {
  if (!edge || !balls_may_outgrow_the_faces_beside_some_edges()) return false;
  // Only an open sequence of at least two edges qualifies.
  if (edge->seq->periodic() || edge->seq->first == edge->seq->last) return false;
  ATTRIB_FFBLEND const* const own = find_ffblend_attrib(edge->edge);
  return own && own->suspended() && own->error_mess() == BL_NARROW_SUPPORT;
}

}  // namespace qel
