// Building the face of a vertex blend in the sheet, against the cross edges that its edge blends have made already.
#pragma once

#include <vector>

namespace qel {

class BODY;
class ENTITY_LIST;
class FACE;
class vsegment;

// The vertex blend's face, and then any extra faces. Drops from the ring the sections that have no side. Raises
// BL_NOT_IMPLEM when no face can be made.
std::vector<FACE*> build_sheet_faces_from_vsegment(vsegment& ring, BODY* sheet, ENTITY_LIST& del_list);

}  // namespace qel
