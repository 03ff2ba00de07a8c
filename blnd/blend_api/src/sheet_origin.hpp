// Whether a body is still as it was when a blend sheet was made for it.
//
// A program that blends in stages shows the sheet to its user, who may then change anything. The sheet points into the
// blank and at its blend marks, so a stage that goes on after such a change would follow lost entities.
#pragma once

namespace qel {

class BODY;
class ENTITY_LIST;

// The body of the first owner of a blend attribute, or of the first entity; null if there is none.
BODY* blank_of_request(ENTITY_LIST const& entities);

// Notes the blank as it is now, on the sheet or on the wire made from that. Each stage that succeeds does so again.
void note_origin(BODY* made, BODY* blank, BODY const* sheet = nullptr);

// Raise BL_WRONG_INPUT, unless it was made for this blank (or from that sheet) and the blank is as it was noted.
void check_origin(BODY const* made, BODY const* blank, BODY const* sheet = nullptr);
// Finds the blank, which may have gone.
BODY* check_origin(BODY const* made);

}  // namespace qel
