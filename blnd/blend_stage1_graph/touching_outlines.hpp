// Outlines of one flat face that touch, as that of a hole and the border of a chamfer: the face comes to the vertex
// twice, and the edges of either outline lie in between. Each outline goes on by itself there. As there is no land
// between them, their blends cross.
//
// Only convex blends count, since version 17.
#pragma once

#include <vector>

#include "kernel/model/entity_list.hpp"

namespace qel {

class EDGE;
class VERTEX;

// The edges at the vertex that belong to the same outline as this one; none where no other touches it.
std::vector<EDGE*> edges_of_touching_outline(VERTEX const* vertex, EDGE const* edge);

// Whether two edges have a common end at which their outlines touch.
bool lie_on_touching_outlines(EDGE const* first, EDGE const* second);

// Whether the list has edges of two outlines that touch.
bool touch_each_other(ENTITY_LIST const& blended);

// Whether an outline in the list touches another one, which may be in it or not.
bool touch_other_outlines(ENTITY_LIST const& blended);

}  // namespace qel
