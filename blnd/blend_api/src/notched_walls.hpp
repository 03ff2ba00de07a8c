// An edge whose round is wider than the face beside it, and rests on the far edge of that.
//
// Where a notch has cut the far edge in two, the ball would lose it there. So the round is made on a copy without the
// notch. What it takes away there is cut off the body. What it adds goes to the body, but for what is in front of the
// notch.
#pragma once

#include <functional>

namespace qel {

class BODY;
class EDGE;
class ENTITY_LIST;

// Only for a single edge.
bool rests_on_notched_edge(ENTITY_LIST const& blended);
// The same for the foot of a wall, if what is in front of each notch can be told. Without a copy, the ball would rest
// on the bottom of the notch.
bool fills_up_to_notched_edge(ENTITY_LIST const& blended);
// The foot of a wall whose far edge a slope has cut short, as that of a gusset. Where it is lower than its fillet, the
// ball would get stuck on the slope.
bool fills_up_to_sloping_edge(ENTITY_LIST const& blended);
// The first such foot in a list, or null. Here the wall may also have one slope from a low end to the other.
EDGE* find_foot_below_slope(ENTITY_LIST const& blended);
void blend_past_notches(BODY* body, ENTITY_LIST const& blended,
                        std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

}  // namespace qel
