// The cap of an end at which neither spring meets an edge of the body.
#pragma once

namespace qel {

class ATTRIB_FFBLEND;
class BODY;
class COEDGE;
class FACE;

// Answers as cap_special_case does.
bool cap_nointercepts_springs(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face);

}  // namespace qel
