// Cutting a corner of a solid off with a plane, or filling a hollow one up to a plane.
//
// Each of these fails with API_NOT_VERTEX; with BL_CHAMFER_NOT_IMPL when the body is no solid; with
// BL_CHAMF_VRTX_IN_PLANE or BL_CHAMF_BAD_GRAPH when the plane does not part the corner from the rest; and with
// BL_CHAMF_CUT_VOID or BL_CHAMF_CUT_BODY when the new face would run into others.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class EDGE;
class ENTITY_LIST;
class OrvoOptions;
class VERTEX;

// The plane passes through points at the given distances from the vertex on three of its edges, measured along the
// edges or, with `straight`, in a straight line. A zero `offset2` or `offset3` stands for `offset1`, and a negative
// `offset1` declares the corner hollow. If an edge is null, all three are chosen and `offset1` holds for each. At the
// apex of a cone the plane lies across the axis. Also fails with API_ZERO_OFFSET, BL_CHAMF_EDGE_ERR,
// BL_CHAMF_NO_GOOD_EDGES, BL_CHAMFER_TOO_BIG and BL_CHAMF_3PTS_ALIGNED.
outcome api_chamfer_vertex(VERTEX* vertex, double offset1, EDGE* edge1 = nullptr, double offset2 = 0.0,
                           EDGE* edge2 = nullptr, double offset3 = 0.0, EDGE* edge3 = nullptr, bool straight = false,
                           OrvoOptions* options = nullptr);

// The same for each vertex of a list, with chosen edges: all or none. Also fails with API_EMPTY_LIST and
// API_OFFSET_NOT_POSITIVE.
outcome api_chamfer_vertices(ENTITY_LIST const& vertices, double offset, bool straight = false,
                             OrvoOptions* options = nullptr);

// The plane has the given outward normal, or for a zero vector the mean of the faces' normals, and lies at `offset`
// from the vertex. A negative offset declares the corner hollow. Also fails with API_ZERO_OFFSET.
outcome api_chamfer_vertex(VERTEX* vertex, double offset, QELvector normal, OrvoOptions* options = nullptr);

}  // namespace qel
