// Chains of edges that continue one another smoothly through their vertices.
#pragma once

#include <optional>

#include "kernel/base/vector.hpp"

namespace qel {

class EDGE;
class ENTITY;
class ENTITY_LIST;
class VERTEX;
class blend_seq;

// Appends the edges along which the blend of `edge` runs on unchanged.
void find_blend_seq(EDGE* edge, bool smooth_only, ENTITY_LIST& list);
// Without `blends_set` it follows sharp edges in place of blended ones.
void find_blend_seq_from_ent(ENTITY* start, bool smooth_only, bool blends_set, ENTITY_LIST& list);
// Adds a pair of edges that continue each other through the vertex, if there is one.
bool add_eds_at_smooth_bl_v(VERTEX* vertex, bool same_blend, ENTITY_LIST& list);

// The tangent chain of sharp edges of one convexity: the edge, those beyond its end, then those beyond its start.
void find_smooth_edge_seq(EDGE* edge, ENTITY_LIST& list);
// One direction of that chain; with `single`, only the next edge.
void find_smooth_edge_seq_internal(EDGE* edge, bool convex, bool at_end, ENTITY_LIST& list, bool single);
EDGE* find_next_smooth_edge(EDGE* edge, bool at_end);
// The same, if the edge goes on between two other faces, as it does between older rounds that meet at its end. A ball
// that rolls along it has no reason to stop there.
EDGE* find_next_edge_between_other_faces(EDGE* edge, bool at_end);
// Whether the edge goes on through the vertex into another of its convexity with a bend of less than a degree. The face
// beyond cuts its blend off only far from there. Where a sheet ends, there is none at all.
bool hardly_bends_into(EDGE const* next, EDGE const* edge, VERTEX const* vertex);
// Whether the next edge goes on from it as the foot of something that stands on one of its faces, as a rib does on the
// slanting side of a plate, up to the edge of that.
bool becomes_a_foot(EDGE* edge, VERTEX const* vertex, EDGE* next);

// How an edge arrives at a vertex; filled in on first need, so that several other edges can be tried against it.
struct edge_tangency_cache {
  std::optional<QELunit_vector> direction;
  std::optional<double> curvature;
};

// Whether `other` continues `edge` tangentially through the vertex.
bool smooth_blnd_tan_edges(EDGE* edge, VERTEX const* vertex, edge_tangency_cache& cache, EDGE* other);

// Whether a foot goes on smoothly into the next edge at the vertex, and a convex edge leaves that along their tangent,
// with only a cusp of a face between, as the edge of a slope does from a rounded boss that stands on both.
bool touches_foot(EDGE const* edge, VERTEX const* vertex, EDGE const* foot, EDGE const* next);

// The same for an edge that is not blended, or for a ridge that fades out there. The ball of a fillet rolls on over
// that.
bool only_touches(EDGE const* edge, VERTEX const* vertex, EDGE const* foot, EDGE const* next);

// Whether the edge ends where one of the sequence does, and the sequence does not just go on past it.
bool touches_sequence(EDGE const* edge, blend_seq const& sequence);

}  // namespace qel
