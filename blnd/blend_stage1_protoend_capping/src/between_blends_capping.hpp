// The cap of a sequence whose last face is so short that one cap has to close it and its neighbour together.
#pragma once

namespace qel {

class ATTRIB_FFBLEND;
class BODY;
class COEDGE;
class FACE;

// Answers as cap_special_case does.
bool cap_two_blend_faces(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face);

}  // namespace qel
