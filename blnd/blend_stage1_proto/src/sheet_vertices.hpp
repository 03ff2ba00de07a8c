// Recording on the vertices of the sheet what they touch on the body. No setter makes a second record of one thing.
#pragma once

#include <vector>

#include "kernel/base/interval.hpp"

namespace qel {

class COEDGE;
class EDGE;
class VERTEX;
class intercept;

void set_adjedge(VERTEX* sheet_vertex, EDGE* edge, QELparameter t);
// The edge or face on which the intercept lies; nothing if it lies beyond that.
void set_adjent(VERTEX* sheet_vertex, intercept const& icpt);
// The vertex of the blended edge for which the sheet vertex stands.
void set_blvertvert(VERTEX* sheet_vertex, VERTEX* body_vertex);

// One coedge for each edge at the end of `arriving`, going round from it. Each ends there, except on a free edge.
std::vector<COEDGE*> edge_ends_at(COEDGE* arriving);

// Whether the vertex lies on the curves of all its edges.
bool check_vertex_consistent(VERTEX const* vertex);
// Both ends. A tolerant edge always passes, as does any while `bl_smooth_check` is off.
bool bl_check_vertices_consistent(EDGE const* edge);

}  // namespace qel
