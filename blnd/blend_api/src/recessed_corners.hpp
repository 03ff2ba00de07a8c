// Blends that end at a recess narrower than they are, such as a relief in the corner of a pocket.
//
// The recess has taken away the corner of the two walls beside it, where the blend would have ended, and its own walls
// reach across only a part of the blend. So the walls are extended to their corner again in a copy of the body. The
// blend is made there, and then cut by the recess. Holes in the way are filled in the copy, too.
#pragma once

#include <functional>
#include <vector>

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class FACE;

// A single face may end a blend and be as wide as that. It counts as a recess only where the blends of a corner have no
// room beside it: on the wall of an older chamfer, say, that they are wider than.
enum class recess_widths { less_than_the_blend, any };

// Whether any of the blends ends at a recess or comes to a hole, and all that end at one may go on.
bool recesses_are_met(ENTITY_LIST const& blended, recess_widths widths);

// Whether a convex blend ends at a slot that is narrower, and comes to its own face again beyond that, as on a clamp.
// Its caps might leave out what is there.
bool reach_beyond_slots(ENTITY_LIST const& blended);

// No blend may meet one of the other convexity. `blend` is given those of one convexity, either in the body or in a
// copy.
void blend_past_recesses(BODY* body, ENTITY_LIST const& blended, recess_widths widths,
                         std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

// The wall at the end of an edge may have an arm in front that is lower, so near the edge that the blend comes to it.
// These are the tops of such arms below which all of the blends lie.
std::vector<FACE*> tops_of_arms_at_ends(ENTITY_LIST const& blended);
// Makes convex blends as if the body ended there. What is left of the wall beside the arm is then a recess.
void blend_below_arm_tops(BODY* body, ENTITY_LIST const& blended,
                          std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

}  // namespace qel
