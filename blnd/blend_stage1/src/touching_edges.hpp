// Edges of earlier rounds that touch an edge which is now to be blended, without crossing it.
//
// Where a round is just as wide as the land beside it, its edge touches that of the land, and a vertex divides this in
// two there. Neither half could be blended alone: at the vertex, the ball is over the earlier round. So the two edges
// are parted, each with a vertex of its own, and the blend is made in one piece.
//
// The foot of a boss that the edge of an earlier blend touches is parted from that in the same way.
#pragma once

namespace qel {

class ENTITY_LIST;

// At the ends of the edges that the attributes blend. The blends take away the places where the edges touch.
void part_touching_edges(ENTITY_LIST const& blends);

}  // namespace qel
