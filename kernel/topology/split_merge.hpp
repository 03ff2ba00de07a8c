// Splitting edges, and merging away edges and vertices that part nothing. Attributes are told by `split_owner` once
// both pieces are linked, and by `merge_owner`, on both sides, while the two entities are still apart.
#pragma once

namespace qel {

class BODY;
class EDGE;
class ENTITY_LIST;
class VERTEX;

// Splits the edge and all its coedges at a vertex that is taken to lie on it. The edge keeps its start and now ends at
// the vertex; the edge returned runs on from there, on the same `CURVE`. The coedges of both are added to `coedges`.
EDGE* sg_split_edge_at_vertex(EDGE* edge, VERTEX* vertex, ENTITY_LIST* coedges = nullptr);

// The same where the vertex's edge parameter is known.
EDGE* sg_split_edge_at_param(EDGE* edge, VERTEX* vertex, double param);

// Whether the edge has the same oriented surface on both sides.
bool parts_nothing(EDGE const* edge);

// Removes those listed edges that have the same oriented surface on both sides, merging their faces; the older face
// survives. Removed edges stay alive, without coedges or vertices, for the caller to lose. The surviving ends of all
// listed edges are added to `vertices`.
void merge_edge_list(ENTITY_LIST const& edges, ENTITY_LIST& vertices);

// Asked before `going` is merged into `kept`. If it refuses, the vertex stays.
using edge_merge_selector = bool (*)(EDGE* kept, EDGE* going);

// Removes those listed vertices at which just two edges meet on one curve. The edges merged away are lost and listed.
void merge_vertex_list(ENTITY_LIST const& vertices, edge_merge_selector selector, ENTITY_LIST& removed_edges);

// Merges away every redundant vertex of the body.
void merge_edges_on_same_surfaces(BODY* body);

// Merges away every redundant edge and vertex of the body.
void merge_redundant_topology(BODY* body);

}  // namespace qel
