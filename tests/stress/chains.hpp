// Picking the edges that a blend takes together.
#pragma once

#include <utility>
#include <vector>

namespace qel {

class BODY;
class EDGE;
class ENTITY;
class VERTEX;

namespace stress {

class dice;

using edge_array = std::vector<EDGE*>;

edge_array sharp_edges_of(ENTITY const* entity);

// A cone is narrower than any ball near its apex, so no size fits on an edge that ends there.
bool reach_an_apex(edge_array const& edges);

// A user who picks an edge gets the edges that are tangent to it as well.
edge_array with_tangent_chains(edge_array const& picked);

// A mitre joins two blends, and a vertex blend needs all the edges: the library has nothing for what lies between.
bool crowd_a_sharp_edge(edge_array const& edges);

// What a user might pick on a body: an edge, a loop, the edges at a vertex or of two faces, some of them, or all.
struct edge_pick {
  edge_array edges;
  char const* choice = "";
};
edge_pick pick_edges(BODY const* body, dice& roll);

VERTEX* other_end(EDGE const* edge, VERTEX const* vertex);

// The edges in order, from an end of the chain if it is open, and the vertex at which it begins. Nothing if they are no
// chain.
std::pair<edge_array, VERTEX*> in_order(edge_array rest);

double length_of(edge_array const& edges);

}  // namespace stress

}  // namespace qel
