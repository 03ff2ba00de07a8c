// Notches, slots and holes across the upright edge in which a wall ends, above the end of its foot.
//
// Where the fillet or chamfer of the foot comes up to one, it finds no wall there to end at: the floor of a slot,
// carried on, could cut it off all along. So it is made on a copy on which the corner of the wall is whole. What it
// adds there goes to the body, but for what is in front of the notch, between the sides of that.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;

// All are concave edges. Where two of them meet at the end of the wall, `corner_features.hpp` has the notch.
bool end_below_notches(ENTITY_LIST const& blended);
void blend_below_notched_ends(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
