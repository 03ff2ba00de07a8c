// Which blends end before they get to a vertex, since they are stopped on their edge or run out with it.
#pragma once

#include "kernel/base/counted_scope.hpp"

namespace qel {

class EDGE;
class VERTEX;

// Whether the edge's blend is stopped at its end there, so that it meets no other blend. Not where a vertex blend takes
// it on, nor where a neighbour's blend of the same convexity takes so much of the edge away that nothing is left of the
// stop. Where all faces are tangent at the vertex, blends have no width there, and do not meet either. Nor does one
// that goes right round a wall, and there is cut off by another that touches it.
bool stops_short_of(VERTEX const* vertex, EDGE const* edge);

// The same; also where such a wall cuts off a blend that does not go right round, where another one only touches it, or
// where a fillet runs off its plate. What is blended beyond still belongs to the same network.
bool ends_short_of(VERTEX const* vertex, EDGE const* edge);

// Whether a neighbour takes one of its stops away.
bool has_stop_used_up(EDGE const* edge);
// While one of these lives, such a blend is stopped nevertheless, and so can be made by itself.
class used_up_stops_kept : public counted_scope<used_up_stops_kept> {};

}  // namespace qel
