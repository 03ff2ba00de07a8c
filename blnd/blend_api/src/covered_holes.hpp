// Holes that a concave blend covers from rim to rim, such as a bolt hole beside a wall.
//
// A hole that leads on through the body stays open, as one does that is covered in part. So it is filled in a copy of
// the body while the blend is made there, and goes on through what that adds.
#pragma once

#include <functional>

namespace qel {

class BODY;
class ENTITY_LIST;

enum class covered_mouths { wholly, partly, partly_but_for_slots };
bool covers_open_holes(ENTITY_LIST const& blended, covered_mouths extent);
// Whether any leads out at the side of the body, and may also be left to the blends as a notch.
bool cover_slots_partly(ENTITY_LIST const& blended);
void blend_over_holes(BODY* body, ENTITY_LIST const& blended, covered_mouths extent,
                      std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

// The same for what has taken away an upright corner of the wall, between two of the blends (`corner_features.hpp`).
void blend_round_corner_features(BODY* body, ENTITY_LIST const& blended, bool passed,
                                 std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

// Holes near a corner where a convex blend meets a concave one, such as a bolt hole in a step, near its foot and its
// front edge. The later blend has to go on over the earlier one there, and finds no way where the hole has taken the
// place in which they part. So they are made on a copy without the holes, and come out as if those were drilled later.

// The same goes for the line in which two concave blends meet, in a corner or in one chain.

// Whether a hole has taken such a place.
bool corners_lie_in_holes(ENTITY_LIST const& blended);
// Whether a concave blend comes over a countersunk hole. That goes on straight from its mouth, and not up its slope.
bool reach_sunk_holes(ENTITY_LIST const& blended);
// Whether a round hole touches a concave edge that is to be blended, as one does that lies flush with the floor.
bool touch_holes(ENTITY_LIST const& blended);
void blend_before_drilling(BODY* body, ENTITY_LIST const& blended,
                           std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

// A hole may also come out across the inner corner of a pocket, below the corner at which two blends of its rim meet.
// These would find no mitre there, or one of them would roll on along the rim of the hole.
bool corners_lie_above_holes(ENTITY_LIST const& blended);
// Whether a concave blend comes over a part of a mouth that takes up a whole rounded corner. Its ball would rest on the
// rims.
bool come_over_corner_mouths(ENTITY_LIST const& blended);
void blend_above_holes(BODY* body, ENTITY_LIST const& blended,
                       std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

// The same the other way round: a boss stands where two convex blends meet, such as a screw boss across a rounded
// corner. They are made on a copy without the bosses, and come out as if those were added later.
bool round_corners_lie_under_bosses(ENTITY_LIST const& blended);
void blend_before_building(BODY* body, ENTITY_LIST const& blended,
                           std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

}  // namespace qel
