// The cap of a concave blend at a vertex of four edges, where one spring stops on an edge and the other runs past.
#pragma once

namespace qel {

class ATTRIB_FFBLEND;
class BODY;
class COEDGE;
class FACE;

// The runaway spring is cut back to the face beyond that edge. Answers as cap_special_case does.
bool cap_runaway_spring(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face);

}  // namespace qel
