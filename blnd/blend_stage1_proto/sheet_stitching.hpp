// Moving blend faces into the sheet and sewing them to the faces that are there.
//
// Behind the free edges of each blend face lies a back face, which has neither a surface nor a blend marker. A stitch
// removes the two back coedges of the joined edges and mends the back faces.
#pragma once

namespace qel {

class ATT_BL_SEG;
class BODY;
class COEDGE;
class FACE;

// No fix calls this. Deletes the body afterwards, with any face that could not be moved; false if there was one.
bool stitch_blend_body_to_sheet(BODY* blend_body, BODY* sheet);

// Joins the coedges and pointy ends that have mates. False, changing nothing, unless it has one or two back faces.
bool stitch_blend_face_to_sheet(FACE* face, BODY* sheet);
// The same for a face that is in the sheet already.
void join_to_mates(FACE const* face);

// Makes the two partners on the edge of `staying`, which becomes tolerant if they do not meet; both coedges are then
// replaced. Either may be null.
void stitch_bl_coedges(COEDGE* joining, COEDGE* staying);

// A straight one, between the contacts, unless the coedge has one. The segment may be null.
void add_pcurve_to_coedge(ATT_BL_SEG const* segment);

}  // namespace qel
