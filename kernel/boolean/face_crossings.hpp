// Clipping curves that lie on a face's surface to the face.
//
// Faces, curves and surfaces are all in one space. A curve counts over its own range and between its terminators.
// Curveless edges are passed over, and unfinished bodies are accepted. A crossing at the seam of a closed curve is
// reported at both ends of its range.
#pragma once

#include <memory>

#include "kernel/boolean/face_face_int.hpp"

namespace qel {

class surface;

// The part of an intersection curve that counts, in which the parameters of its crossings lie. Hand-made records may
// have terminators without parameters.
QELinterval extent_of(surf_surf_int const& line);

// All the crossings of the curve with the face's boundary, in curve order, with their containments; a point where the
// curve only touches is one too. Where the curve runs along the boundary, there is one at each vertex that it passes.
face_face_list trim_line_to_face(FACE const* face, surf_surf_int const& line);

// The same result is reached in three steps when the curves are where the face's surface meets another. The records on
// the edges may be supplied beforehand, and edited between the steps.

// Intersects each edge of the face with the surface and leaves what it finds in an ATTRIB_EFINT against `other`, on the
// edge and on any vertex concerned. An edge that has one already is left alone; one that does not meet the surface, or
// lies wholly outside the box, gets none.
void int_edges_surf(FACE const* face, surface const& target, FACE* other, QELbox const& box = QELbox::everywhere());

// For each record of the coedge's list that lies on the n-th curve, puts a crossing into the list of the n-th header.
// Records at a vertex are provisional until `merge_ff_list` has run. Headers may be null or fewer than the curves.
void edge_ff_int(edge_face_int* records, COEDGE* coedge, surf_surf_int const* curves, ff_header* headers);

// Fuses the crossings of one header that lie at one corner of the face, and settles their containments.
void merge_ff_list(ff_header* header, surf_surf_int const* line);

// Works out the containments of the crossings at which one is unknown.
void classify_unsettled(face_face_list& list, curve const& path);

// The last two steps for all coedges, from their records against `other`. A crossing at the seam of a periodic curve is
// repeated at both ends; `merge_ff_list` by itself leaves that to its caller.
void make_ff_int_list(FACE const* face, FACE const* other, surf_surf_int const* curves, ff_header* headers);

}  // namespace qel
