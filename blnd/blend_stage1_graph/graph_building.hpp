// Building the blend graph from the blend attributes of a run.
#pragma once

#include <memory>

#include "blnd/blend_stage1_graph/blend_graph.hpp"

namespace qel {

// Takes the list and the repeat factor of the run's record. The graph refers to that list, which must outlive it.
std::unique_ptr<blend_graph> parse_blend_attributes(ENTITY_LIST& att_list, int repeat_factor);

// Extends the chain of `start` in one direction over the blended edges among `ents`, and answers the last blend edge
// reached. A vertex that stops the walk is noted as a pending vertex blend or mitre.
blend_edge* add_edges(blend_edge* start, ENTITY_LIST const& ents, ENTITY_LIST& done, ENTITY_LIST& vblend_vertices,
                      ENTITY_LIST& mitre_vertices, bool forward);

// Ties the sequence ends at the vertex into a new node; null for a vertex without an edge.
blend_node* make_blend_node(blend_graph* graph, VERTEX* vertex, ENTITY_LIST const& ents, bool patch);

// Where only the outermost edge of an open end needs reordering, takes its neighbour along with it.
void adjust_end_for_reordering(blend_seq* seq, bool at_start);

}  // namespace qel
