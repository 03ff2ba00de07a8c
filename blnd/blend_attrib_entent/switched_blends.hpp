// Face-face blends that have given way to entity-entity blends.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ATT_BL_ENT_ENT;
class blend_edge;

// Whether the edge's blend has been replaced, and by what (else null). The edge may be null.
bool tvx_entity_entity_switched(blend_edge const* edge, opt_ref<ATT_BL_ENT_ENT*> replacement = NULL_REF);

// Whether the rounds of the edge's chain have been left to one ball, which rests on each far edge where a land is too
// narrow for it.
bool is_left_to_chain_ball(blend_edge const* edge);

}  // namespace qel
