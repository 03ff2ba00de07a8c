// Which edges belong together for blending. These change nothing, and an empty answer is no error; they fail for a null
// or wrong entity. With the option new_blngraph off, none of them empties its list first.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class EDGE;
class ENTITY;
class ENTITY_LIST;
class OrvoOptions;

// The marked edges and vertices that are connected to the entity: what one `api_fix_blends` should be given.
outcome api_blend_graph(ENTITY* entity, ENTITY_LIST& graph, OrvoOptions* options = nullptr);

// Appends the marked edges along which the edge's blend runs on unchanged.
outcome api_blend_seq(EDGE* edge, ENTITY_LIST& sequence, OrvoOptions* options = nullptr);

// The tangent chain of sharp edges of one convexity, marked or not: the edge, those beyond its end, then those beyond
// its start.
outcome api_smooth_edge_seq(EDGE* edge, ENTITY_LIST& chain, OrvoOptions* options = nullptr);

}  // namespace qel
