// Cutting faces along edges that lie in them.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "kernel/model/sense.hpp"

namespace qel {

class COEDGE;
class CURVE;
class EDGE;
class FACE;
class QELinterval;
class QELposition;
class VERTEX;
class surf_surf_int;

// Rates a piece of a face by one of its new coedges. The piece with the highest rating stays the original FACE.
using piece_rating = std::function<int(COEDGE const*)>;

// An edge with two coedges, the forward one first, that belong to no loop.
EDGE* make_edge_to_draw(VERTEX* start, VERTEX* end, CURVE* geometry, relative_sense sense, QELinterval const& range);

// Draws edges in a face. Each has two coedges that belong to no loop yet, lies inside the face, and meets the others
// and the face's boundary only at shared vertices. Returns the pieces, the face itself first; attributes are told.
std::vector<FACE*> split_face_along(FACE* face, std::span<EDGE* const> edges, piece_rating const& rating = nullptr);

// The stretches of a curve on the face's surface that lie inside the face.
std::vector<QELinterval> stretches_inside(FACE const* face, surf_surf_int const& line);
// The vertex of the face's boundary at a point, made by splitting an edge if need be. Off the boundary, a new one.
VERTEX* boundary_vertex_at(FACE const* face, QELposition const& point);

// Splits the face, and the edges that it meets, along the line on which u (or else v) has this value. Returns the
// pieces.
std::vector<FACE*> sg_split_face_at_param(FACE* face, bool split_u, double param);

// The same at a fraction of the face's range.
std::vector<FACE*> sg_split_face_at_percent(FACE* face, bool split_u, double fraction);

}  // namespace qel
