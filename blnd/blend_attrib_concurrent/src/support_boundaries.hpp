#pragma once

namespace qel {

class EDGE;
class ENTITY;
class VERTEX;

// Whether a spring may run along the edge while the other one rests on the entity, which must not be one that meets the
// edge only at a vertex.
bool is_suitable_support_edge(EDGE const* edge, ENTITY const* other);

// The edge that carries on straight through a vertex; null when there is none.
EDGE* edge_straight_on(EDGE const* edge, VERTEX const* vertex);

}  // namespace qel
