// Cutting off a corner, or filling one, with the plane through points on three of its edges.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class EDGE;
class VERTEX;

// The corner is filled when all three edges are concave, or when `offset1` is negative. Failures are answered, and the
// caller rolls back.
outcome chamfer_vertex_with_edges(VERTEX* vertex, double offset1, EDGE* edge1, double offset2, EDGE* edge2,
                                  double offset3, EDGE* edge3, bool straight);

// The point at a distance from one of the edge's vertices, measured along the edge or in a straight line. The vertex
// itself when no point is that far in a straight line.
QELposition find_point_on_edge(VERTEX const* vertex, EDGE const* edge, double distance, bool straight);

// The edge's parameter at one of its vertices, and at a length along the edge from there.
double edge_param_at_vertex(VERTEX const* vertex, EDGE const* edge);
double edge_param_from_vertex(VERTEX const* vertex, EDGE const* edge, double length);

}  // namespace qel
