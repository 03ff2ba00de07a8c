// Telling the Boolean where the sheet of an entity-entity blend meets the body: its contacts know.
#pragma once

namespace qel {

class ATT_BL_ENT;
class BODY;
class COEDGE;
class FACE;
class VERTEX;

// The records of one sheet face. With `for_capping` only those of its boundary, and the blank may be null.
void bl_attach_face_ints(ATT_BL_ENT* att, FACE* face, BODY* blank, bool for_capping);

// The records of one coedge that is a spring, or a cross edge.
void attach_spring_ints(COEDGE* coedge);
void attach_cross_ints(COEDGE* coedge, bool for_capping);

// Whether the vertex is at a contact with one of the blend's supports.
bool blend_has_att_here(ATT_BL_ENT const* att, VERTEX const* vertex);
// Whether the next coedge, or the previous one, meets this one at a marked contact.
bool hits_permanent_marker(COEDGE const* coedge, bool at_end);

}  // namespace qel
