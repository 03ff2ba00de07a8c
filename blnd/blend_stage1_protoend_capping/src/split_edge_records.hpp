// Keeping the edge-face records of an edge, and of its vertices, right when the edge is split or copied.
#pragma once

namespace qel {

class ATTRIB_EFINT;
class EDGE;
class FACE;
class VERTEX;

// Gives another edge copies of all the records, and its vertices those that lie at them.
ATTRIB_EFINT* copy_attrib_efint(ATTRIB_EFINT* original, EDGE* onto);

// Drops the records that lie beyond the edge, and ties those at its ends to its vertices. A coincident stretch that an
// end cuts gets a record there.
void fix_up_efints(ATTRIB_EFINT* attrib);
// No fix calls this.
void cap_fix_up_efints(EDGE* edge);

// Of the vertex's records against the face that belong to either edge, keeps the first whose edge still ends there.
void fix_up_vfints(VERTEX* vertex, FACE const* face, EDGE const* first, EDGE const* second);

}  // namespace qel
