#include "blnd/blend_attrib_entent/switched_blends.hpp"

#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"

namespace qel {

bool tvx_entity_entity_switched(blend_edge const* edge, opt_ref<ATT_BL_ENT_ENT*> replacement) {
  replacement.set(nullptr);
  if (!edge) return false;
  for (ENTITY* entry : edge->seq->graph->imp_atts(edge->seq)->pending) {
    auto* const blend = entity_cast<ATT_BL_ENT_ENT>(entry);
    if (!blend || !blend->parent_seq() || blend->parent_seq()->seq_edge != edge) continue;
    replacement.set(blend);
    return true;
  }
  return false;
}

}  // namespace qel
