// Decides which edge-face records the sheet and the blank get before the Boolean looks at them.
#pragma once

namespace qel {

class BODY;
class FACE;

// Raises BL_NO_SHEET_SURF, before making any record, if a face of the sheet has no surface.
void attach_efints(BODY* sheet, BODY* blank);

// The edges of a cap face lie on the face that it extends, and on those that it was capped against.
void attach_efints_capping_f(FACE* cap_face, BODY* sheet, BODY* blank);

}  // namespace qel
