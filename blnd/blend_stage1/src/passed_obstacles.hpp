// What stands in the way of a ball on the faces beside its edge. Beyond that it may have its face again.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class EDGE;
class ENTITY;
class QELposition;

// Whether a ball that takes something away rests on the foot of a wall.
bool is_foot(ATTRIB_FFBLEND const& att, ENTITY const* support);

// Where a convex blend has rolled on from its face up an older fillet, the edge between the two.
EDGE const* edge_of_fillet_under_ball(ATTRIB_FFBLEND const& att, ENTITY const* support, blend_side side);

// Has the ball start beyond what it rests on, if it has its face there.
void pass_obstacles(ATTRIB_FFBLEND& att, ENTITY*& first, ENTITY*& second, QELposition& centre);

bool comes_from_an_end(ENTITY const* entity, EDGE const* blended);

}  // namespace qel
