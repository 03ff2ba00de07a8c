// Walking the topology: `for (COEDGE* coedge : coedges_of(loop))`.
//
// Each function gives a snapshot, so the loop over it may relink and lose what it meets. Entities come once each, in
// the order of the links. Null and lost ones give nothing. Open or broken rings and lists end where they stop or recur.
#pragma once

#include <vector>

#include "kernel/model/topology.hpp"

namespace qel {

// Of any entity: what lies below it, the entity itself included. Asked for what lies above, an entity gives those that
// it belongs to: the faces of an edge or round a vertex, the coedges of an edge, the edges at a vertex.
std::vector<LUMP*> lumps_of(ENTITY const* entity);
std::vector<SHELL*> shells_of(ENTITY const* entity);
std::vector<WIRE*> wires_of(ENTITY const* entity);
std::vector<FACE*> faces_of(ENTITY const* entity);
std::vector<LOOP*> loops_of(ENTITY const* entity);
std::vector<COEDGE*> coedges_of(ENTITY const* entity);
std::vector<EDGE*> edges_of(ENTITY const* entity);
std::vector<VERTEX*> vertices_of(ENTITY const* entity);

// The coedge and those that follow it; in an open chain, then those before it, nearest first.
std::vector<COEDGE*> ring_of(COEDGE const* coedge);
// The other coedges of its partner ring, its own partner first.
std::vector<COEDGE*> partners_of(COEDGE const* coedge);

// Over all fans. Each starts at the recorded edge and goes anticlockwise, seen from outside (previous, then partner);
// at a free edge it goes on clockwise from the recorded edge.
std::vector<EDGE*> edges_around(VERTEX const* vertex);
// The coedges that start at the vertex, in the same order.
std::vector<COEDGE*> coedges_leaving(VERTEX const* vertex);
inline std::vector<FACE*> faces_around(VERTEX const* vertex) { return faces_of(vertex); }

}  // namespace qel
