// Turning one face-face blend into faces of the sheet.
#pragma once

namespace qel {

class BODY;
class blend1_data;

// Makes that entry of the record's list. Answers 1 when it is made, put off or needs nothing; a message code when it
// has failed for now; 0 when it is given up; and a negative number when its geometry is impossible.
int make_sheet_faces_for_ff(blend1_data& data, int index, BODY* sheet);

}  // namespace qel
