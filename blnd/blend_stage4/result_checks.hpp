// The last look at a blend before it counts as made.
//
// The Boolean takes the sheet's word for where it meets the blank, and the stages before it look only at the faces that
// a blend rests or ends on. So a blend can break through a thin wall, or leave a loop that crosses itself. Every blend
// gets a few cheap tests; the kernel's checker is kept for those that show signs of strain.
#pragma once

class BODY;
class ENTITY_LIST;
class QELbox;

// Raises BL_BLEND_FACES_INTSECT for faces or edges that cross, and BL_UNFIN_SHEET for other faults. `strained` says
// that the blend could be made only at a coarser resolution.
void reject_invalid_blend(BODY const* blank, ENTITY_LIST const& blend_faces, bool strained);

// Raises BOOL_INCONSISTENT_RELATIONS for a void in what the blend has cut away, or a lump in what it has filled in.
// `blended` is the box of the edges and vertices that it has replaced.
void reject_stranded_shells(ENTITY_LIST const& blend_faces, QELbox const& blended);
