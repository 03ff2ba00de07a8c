// Which blends end before they get to a vertex, since they are stopped on their edge.
#pragma once

namespace qel {

class EDGE;
class VERTEX;

// Whether the edge's blend is stopped at its end there, so that it meets no other blend. Not where a vertex blend takes
// it on, nor where the blend of a neighbour takes so much of the edge away that nothing is left of the stop.
bool stops_short_of(VERTEX const* vertex, EDGE const* edge);

}  // namespace qel
