// Tells the Boolean how the faces of the sheet meet those of the blank: along springs and tangent cross edges, at
// points, or not at all. Every record hangs on the sheet's face.
#pragma once

#include "kernel/topology/edge_convexity.hpp"

namespace qel {

class ATTRIB_BLINFO;
class BODY;
class COEDGE;
class ENTITY_LIST;
class FACE;

// Unless remote intersections are asked for, this leaves the Boolean no pair of faces to intersect by itself.
void attach_faceints(BODY* sheet, BODY* blank);

// Adds the coedge, or with `at_vertex` its start, to the record of the two faces. `info` is the edge's ATTRIB_SPRING or
// with `tan_x` its ATTRIB_TAN_XEDGE, and null at a vertex.
void set_faceint(FACE* body_face, FACE* sheet_face, COEDGE* coedge, bool tan_x, bool at_vertex, bool slope,
                 bl_ed_convexity cvxty, ATTRIB_BLINFO* info);

// Clears what capping has recorded of faces that it only tried, and adds the capping faces to the blend faces.
void do_capping_faceints(ENTITY_LIST const& capping_faces, ENTITY_LIST& blend_faces);

}  // namespace qel
