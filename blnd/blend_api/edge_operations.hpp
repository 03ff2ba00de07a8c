// Rounding or chamfering a list of edges in one go: marks them, then fixes one connected network after another.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/base/opt_ref.hpp"

namespace qel {

class EDGE;
class ENTITY;
class ENTITY_LIST;

// Takes over the chamfers that the standard ones cannot make. Null until the extended interface is started.
extern outcome (*api_tvk_chamfer_edges_callback)(ENTITY_LIST const& edges, double left_range, double right_range);

// After a failure it may try the edges in the opposite order. Failures are raised.
outcome blend_edges(ENTITY_LIST const& edges, double radius);
// The edges in the one order that is given. `several_graphs` tells whether they formed more than one network.
outcome blend_edges_internal(ENTITY_LIST const& edges, double radius, opt_ref<bool> several_graphs = NULL_REF);

// A bad list is answered; other failures are raised.
outcome chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range);

// Whether the edge is marked with a constant round or chamfer that would make something.
bool awaits_blend(EDGE const* edge);
// The body's first such edge, of `edges` if given, or null.
EDGE* get_next_edge_for_blend(ENTITY const* body, opt_ref<ENTITY_LIST const> edges);

// Whether the graph holds a chamfer between surfaces that the standard chamfer cannot deal with.
bool is_tvk_chamfer_graph(ENTITY_LIST const& graph);

// Whether the edges, in their order, chain up to anything but an open chain.
bool is_closed_graph(ENTITY_LIST const& edges);

}  // namespace qel
