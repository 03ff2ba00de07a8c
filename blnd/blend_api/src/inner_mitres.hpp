// Convex blends that meet at an inner corner, where a concave edge ends between the faces that they start from, as on
// the rim of an arm where that goes on up the chamfered foot of a boss.
//
// Of the body beneath one of these faces, its own blend leaves what it would if that face went on through the body; and
// the body is what lies beneath either. So their mitre is where the two leave as much as each other. That need not be
// one curve between two faces: beside an arc, which is soon over, it runs over several. Then each is made on a copy in
// which its face does go on, and what is beneath that is united.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

// Whether all are convex rounds or chamfers, and some meet so, on planes or round faces.
bool meet_at_inner_corners(ENTITY_LIST const& blended);
void blend_up_to_inner_corners(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

// Whether they are rims of a pocket that meet so at all its corners, and a wall there is lower than a blend is wide, as
// in the corners of a socket in a domed head. The springs then end on the floor before they come to the corner.
bool meet_above_low_corners(ENTITY_LIST const& blended);
// Each on a copy for each of its corners, on which the pocket goes on past that along its wall.
void blend_above_low_corners(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
