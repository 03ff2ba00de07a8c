// The commonest cap that adds a face: the springs stop on two edges of one face, which meet at a corner of three edges.
#pragma once

namespace qel {

class ATTRIB_FFBLEND;
class BODY;
class COEDGE;
class FACE;

// Like all the direct cappers: on success the cap is the first face of the sheet, and `capped_face` is the face of
// `open`. False, with the sheet unchanged, when the end is of another kind.
bool cap_special_case(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face);
// The same for any kind of blend.
bool cap_at_plain_corner(COEDGE* open, bool convex, BODY* sheet, FACE*& capped_face);

}  // namespace qel
