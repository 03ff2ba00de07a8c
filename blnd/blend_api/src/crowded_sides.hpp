// The side of a gusset whose rim and foot are both blended, and leave nothing of it at the wall where they end.
//
// The ball of the one rests on the blend of the other there. It would find no end at the wall, but go on along that. So
// the blends are made on a copy where the wall lies farther out, and the gusset goes on up to it. What they change in
// front of the wall is done to the body.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;

// Whether there is one, and all are constant rounds that end at the same wall.
bool crowd_a_side_at_its_wall(ENTITY_LIST const& blended);
void blend_past_crowded_side(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
