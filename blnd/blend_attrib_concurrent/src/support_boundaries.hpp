#pragma once

namespace qel {

class EDGE;
class ENTITY;

// Whether a spring may run along the edge while the other one rests on the entity, which must not be one that meets the
// edge only at a vertex.
bool is_suitable_support_edge(EDGE const* edge, ENTITY const* other);

}  // namespace qel
