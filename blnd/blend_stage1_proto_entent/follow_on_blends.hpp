// Blends that go on where an entity-entity blend has come to the end of one of its supports.
#pragma once

#include "kernel/model/entity_list.hpp"

namespace qel {

class ATT_BL_ENT;
class ATT_BL_SEG;
class COEDGE;
class blend_edge;

// One for each open cross section of the blend's sheet faces, except the one at which the blend itself began.
void tvx_create_new_attributes(ATT_BL_ENT* att);

// Whether the segment now hands on to a new blend. Raises TVX_TRANS_COMPLEX.
bool tvx_create_new_att(ATT_BL_SEG* segment);

// The faces reached from that of the coedge, along the edge, over smooth edges that are not in its blend sequence.
ENTITY_LIST tvx_find_support_set(blend_edge const* edge, COEDGE* coedge);

}  // namespace qel
