// Building faces of the blend sheet directly, by Euler operations.
//
// The sheet is kept closed by faces without a surface. These are scaffolding: each is held on the caller's deletion
// list and carries the deletion mark, until stage one concludes.
#pragma once

#include <span>

#include "kernel/base/interval.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class COEDGE;
class EDGE;
class ENTITY;
class ENTITY_LIST;
class FACE;
class PCURVE;
class VERTEX;
class curve;
class surf_surf_int;
class surface;

// One corner of a face to be built, and the side that runs from it to the next corner.
struct sheet_face_side {
  QELposition corner{};             // Used when there is no vertex coedge.
  COEDGE* vertex_coedge = nullptr;  // Of the scaffolding; it starts at the corner's vertex.
  COEDGE* side_coedge = nullptr;    // Of the scaffolding; it is the side.
  curve const* cur = nullptr;       // Runs with the side, and is copied. Null for a gap, or an existing side.
  PCURVE* pcur = nullptr;           // On the new face's surface.
  PCURVE* other_pcur = nullptr;     // For the partner coedge, so running against the side.
};

// Makes the face whose loop runs through these sides, on a copy of the surface, which may be null. Afterwards the two
// coedges of each side are those of the face, and a side of no length has no side coedge. A `pcur` that nothing has
// taken, and of which the caller holds no use, is lost. Null, with the sheet unchanged, when the face would be only a
// curve.
FACE* build_new_face(std::span<sheet_face_side> sides, surface const* blend_surface, BODY* sheet,
                     ENTITY_LIST& del_list);

// Takes the coedge and its partner out of their loops and leaves each in a face of its own, to be deleted. Raises
// BL_MITRE_AWRY if the edge has more than those two.
void remove_coedge_from_loop(COEDGE* coedge, ENTITY_LIST* del_list);

// Where `first` ends at the vertex at which `second` starts, but is not followed by it, gives `first` and its successor
// a vertex of their own. False when there is nothing to do.
bool split_vertex(COEDGE* first, COEDGE* second);

// Whether the two run along the same stretch of curve in opposite directions.
bool coinc(COEDGE const* a, COEDGE const* b);

// Whether the vertices are in one place, to within their tolerances.
bool same_vertex_position(VERTEX const* a, VERTEX const* b);

// Whether a point of the intersection's curve lies between its terminators. Only a closed curve is tested.
bool in_range(surf_surf_int const* intersection, QELposition const& pos, QELparameter t);

// The first of the edges, or of the owner's, that ends at the vertex and is not the one that it records; or null.
EDGE* find_new_edge_for_vertex(VERTEX const* vertex, ENTITY_LIST const& edges);
EDGE* find_new_edge_for_vertex(VERTEX const* vertex, ENTITY const* owner);
// Makes the vertex record another of its edges, if it has one. The fallback may be null.
void set_new_edge_for_vertex(VERTEX* vertex, EDGE* fallback);

// A pcurve taken over from another coedge may have another parameter, or lie on another surface. Replaces it if so.
void refit_stray_pcurve(COEDGE* coedge);

}  // namespace qel
