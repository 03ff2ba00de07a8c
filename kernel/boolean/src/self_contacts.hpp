// Booleans that pass through a point where one of the bodies touches itself.
//
// A node of the graph names one entity of each body. So the parts that touch are welded into one vertex beforehand,
// and sewing gives each fan of faces its own again.
#pragma once

#include "kernel/boolean/src/graph_sketch.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;

// Welds the parts that touch at the ends of the sketch's arcs. If it answers true it has changed the body, and the
// sketch is out of date.
bool weld_contacts(BODY const* body, graph_sketch const& sketch);

// Where two edges of a face leave a vertex side by side, as a round does that ends in a wall, a node beside that vertex
// lies on both. Joins them into one edge up to there. If it answers true, the sketch is out of date.
bool close_cusps(BODY const* body, graph_sketch const& sketch, body_side side);

// To be called after the imprint, which may have drawn edges to such a vertex in a face that had none there.
void record_all_fans(ENTITY_LIST const& listed_edges);

}  // namespace qel
