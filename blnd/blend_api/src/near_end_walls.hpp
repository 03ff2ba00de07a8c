// Rounds that come to the wall at their end beside an older round, before the ball has come to the face beyond that.
//
// The ball rests on a face that is curved, and would go on to the tangent face beside that, but the wall lies before
// the end of the smooth edge between the two. Carried on under the wall, the curved face would lead a wide ball round,
// back to where it has come from, and never through the wall. So the rounds are made on a copy where the wall lies
// farther out, and the ball goes on to the next face. What they change there is done to the body.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;
class FACE;
class QELvector;

// Moves a plane face, and has those around it go on up to that.
void move_wall(FACE* wall, QELvector const& way);

// All of one convexity.
bool come_to_near_end_walls(ENTITY_LIST const& blended);
void blend_past_near_end_walls(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
