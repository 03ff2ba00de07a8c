// Blends that come at a slant to where older ones begin, as up the corner of a drafted boss whose foot was filleted
// first, or to the rounded rim of a drafted pocket.
//
// The edge runs on between the older blends. Cut off square at its end, the new one would reach on to one of them with
// a foot, or end before it. So it is made on the part of the body before the plane in which they begin. What it changes
// there, it changes in the body.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

// Whether a single straight edge comes to such borders.
bool comes_to_sloping_borders(ENTITY_LIST const& blended);
// A ball that is not much larger than those of the older blends may roll on past them, along their mitre. Where one
// wall leans more than the other, it first comes beside only one of them.
bool may_roll_on_past_borders(ENTITY_LIST const& blended);
void blend_past_borders(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

void blend_up_to_borders(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

}  // namespace qel
