// The cap of a fillet whose ball comes to fill an older fillet as tight as itself, and can go no farther.
#pragma once

namespace qel {

class ATTRIB_FFBLEND;
class BODY;
class COEDGE;
class FACE;

// The older fillet goes on up to the last section of the blend. Answers as cap_special_case does.
bool cap_at_filled_round(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face);

}  // namespace qel
