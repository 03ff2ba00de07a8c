// Where a cap runs along an edge of the blank, that edge is the intersection of its two faces: none need be computed.
#pragma once

namespace qel {

class ATTRIB_FACEINT;
class ENTITY_LIST;
class FACE;
class QELbox;
class curve;
class face_face_int;
class int_state;

// Tells `to` of the edge between its two faces at the crossing, if the step from `from` can follow one.
void cap_find_coi_edge(int_state* from, int_state* to, face_face_int const* crossing);

// The attribute on `face` against `other`, with a curve for the state's edge; a new one is added to `face_ints`. Null
// when the state has no edge, or the faces have really been intersected.
ATTRIB_FACEINT* cap_deduce_blank_intn(FACE* face, FACE* other, int_state* state, ENTITY_LIST& face_ints);

// Unlimits the curve and, if that end lies in the box, lengthens it by the box's diagonal. Always true.
bool bl_extend_cu_to_box(curve& extended, QELbox const& box, bool at_start);

}  // namespace qel
