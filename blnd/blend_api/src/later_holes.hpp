// Blends made as if holes, and bosses, came later: on a copy without them.
//
// One case are holes near a corner where a convex blend meets a concave one, such as a bolt hole in a step, near its
// foot and its front edge. The later blend has to go on over the earlier one there, and finds no way where the hole has
// taken the place in which they part. The same goes for the line in which two concave blends meet, in a corner or in
// one chain.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

// Whether a hole has taken such a place.
bool corners_lie_in_holes(ENTITY_LIST const& blended);
// Whether a concave blend comes over a countersunk hole. That goes on straight from its mouth, and not up its slope.
bool reach_sunk_holes(ENTITY_LIST const& blended);
// Whether a round hole touches a concave edge that is to be blended, as one does that lies flush with the floor.
bool touch_holes(ENTITY_LIST const& blended);
void blend_before_drilling(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

// A hole may also come out across the inner corner of a pocket, below the corner at which two blends of its rim meet.
// These would find no mitre there, or one of them would roll on along the rim of the hole.
bool corners_lie_above_holes(ENTITY_LIST const& blended);
// Whether a concave blend comes over a part of a mouth that takes up a whole rounded corner. Its ball would rest on the
// rims.
bool come_over_corner_mouths(ENTITY_LIST const& blended);
void blend_above_holes(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

// The same the other way round: a boss stands where two convex blends meet, such as a screw boss across a rounded
// corner.
bool round_corners_lie_under_bosses(ENTITY_LIST const& blended);
void blend_before_building(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
