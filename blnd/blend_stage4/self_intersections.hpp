// Blend faces that cut through each other, which shows where their edges cross on a face that both border.
#pragma once

namespace qel {

class BODY;
class ENTITY_LIST;

// Adds the faces on both sides of each edge that crosses another.
void check_for_self_int_faces(ENTITY_LIST const& blend_faces, ENTITY_LIST& intersecting);

// Hands the faces to the kernel's repair service. False, with the body as it was, if there is none or it fails. `count`
// becomes the number of faces handed over.
bool blend_rbi(int& count, ENTITY_LIST const& intersecting, BODY* body);

}  // namespace qel
