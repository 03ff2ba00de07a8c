// Merging a cap, a small sheet body of its own (the tool), into the sheet that it closes (here the blank).
//
// Each coedge of the cap whose ATT_CAP_INFO names a face of the sheet cuts a slit in that face, so that its edge has a
// ring of four coedges. The slits split the face, and the part beyond the cap can then be deleted.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class BODY;
class COEDGE;
class EDGE;
class ENTITY_LIST;
class SHELL;
class VERTEX;
class cap_open_faces;

// On success the cap's body is gone, and `deleted` says whether the faces beyond it are too. On failure nothing has
// changed. `open_faces` and the two lists may be null. No face that holds one of `tool_coedges` is deleted.
bool cap_imprint(BODY* cap, BODY* sheet, cap_open_faces const* open_faces, bool concave, blend_end end, bool may_delete,
                 bool& deleted, ENTITY_LIST* face_ints = nullptr, ENTITY_LIST* tool_coedges = nullptr);

// Cuts the slits. A failure leaves those already cut.
bool stitch_tool_and_blank(ENTITY_LIST& along, bool concave, BODY* sheet, cap_open_faces const* neighbours,
                           ENTITY_LIST* face_ints);

// Moves every face of the body to the front of the shell. Either may be null.
void dump_tool_faces_to_blank(BODY* tool, SHELL* shell);

// Drops the cap's intersection attributes against the sheet, and makes the others belong to it.
void cap_premerge_update_attributes(BODY* cap, BODY* sheet);
// Hands the attributes and intersection records of a vertex, and of `edge` at it, to the vertex that will replace it.
void cap_premerge_update_attributes(VERTEX* going, EDGE* edge, VERTEX* kept);

// Replaces the vertex at one end of the coedge, for all its edges, and loses it.
void update_tool_vertex(COEDGE* coedge, VERTEX* kept, blend_end end);

// The first coedge with an ATT_CAP_INFO that is met turning about an end of this one, or null.
COEDGE* find_joined_coedge(COEDGE* coedge, bool concave, bool backwards);

// Of the others in a ring of four, the coedge with which this one will share its edge; otherwise just its partner.
COEDGE* cap_coedge_across(COEDGE const* coedge, bool concave);

}  // namespace qel
