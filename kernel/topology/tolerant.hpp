// Tolerant edges and vertices: making them, measuring them, and turning them back.
//
// A replacement is a new entity that takes the old one's links and attributes; the old one is lost. Replacing an edge
// replaces its coedges too, each keeping its sense and place. Unfinished bodies are accepted, and an entity that is
// already of the wanted kind is returned as it is.
#pragma once

#include <optional>

namespace qel {

class BODY;
class COEDGE;
class EDGE;
class ENTITY;
class ENTITY_LIST;
class OrvoOptions;
class TEDGE;
class TVERTEX;
class VERTEX;
class outcome;

// A new vertex with the same position and tolerance.
VERTEX* vertex_like(VERTEX const* model);
// A new coedge in no loop, tolerant if the edge is.
COEDGE* make_coedge(EDGE* edge, bool reversed);

// The greatest distance from the edge's curve to the surfaces of its faces.
double compute_edge_error(EDGE const* edge);

// The tolerance that the entity needs to reach all its faces and, for a vertex, the ends of all its edges.
double calculate_edge_tolerance(EDGE const* edge);
double calculate_vertex_tolerance(VERTEX const* vertex);

// The edge's vertices become tolerant with it. With no tolerance given it is measured.
TEDGE* replace_edge_with_tedge(EDGE* edge, std::optional<double> tolerance = std::nullopt);
TVERTEX* replace_vertex_with_tvertex(VERTEX* vertex);
EDGE* replace_tedge_with_edge(EDGE* edge);
VERTEX* replace_tvertex_with_vertex(VERTEX* vertex);

outcome api_replace_edge_with_tedge(EDGE* edge, TEDGE*& result, OrvoOptions* options = nullptr);
outcome api_replace_vertex_with_tvertex(VERTEX* vertex, TVERTEX*& result, OrvoOptions* options = nullptr);

// Measures a tolerant edge and its vertices afresh.
void update_edge_tolerance(TEDGE* edge);
void update_vertex_tolerance(TVERTEX* vertex);

// Measures afresh the tolerant entities that were made or changed in the open bulletin board.
void update_current_bb_modified_entities_tolerances();

// Whether the entity, which may be null, has tolerant edges or vertices.
bool is_tolerant(ENTITY const* entity);

// Whether there is tolerant topology in the entity, or connected to the edge; if so, writes its largest tolerance.
bool find_max_tolerance(ENTITY const* entity, double& tolerance);
bool walk_connected_find_max_tolerance(EDGE const* edge, double& tolerance);

// Make tolerant those listed entities whose error exceeds `tolerance`, and add the replacements to `made_tolerant`.
void check_edge_error(ENTITY_LIST const& edges, double tolerance, ENTITY_LIST* made_tolerant = nullptr);
void check_vertex_error(ENTITY_LIST const& vertices, double tolerance, ENTITY_LIST* made_tolerant = nullptr);
outcome api_check_edge_errors(ENTITY_LIST const& edges, double tolerance, OrvoOptions* options = nullptr);
outcome api_check_vertex_errors(ENTITY_LIST const& vertices, double tolerance, OrvoOptions* options = nullptr);

// Lists the edges that have a curve and are shorter than `tolerance`.
void detect_short_edges(ENTITY const* entity, ENTITY_LIST& short_edges, double tolerance);

// Collapses each edge into a tolerant vertex at its middle, and lists those vertices.
void replace_edge_with_tvertex(ENTITY_LIST const& edges, ENTITY_LIST& vertices);

}  // namespace qel
