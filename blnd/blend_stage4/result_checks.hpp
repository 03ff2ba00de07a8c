// The contract of every operation that changes a body.
//
// Each face, edge and vertex that the operation has made or changed passes the kernel's checker and clashes with
// nothing, or the operation fails. Nothing else may be counted on: the Boolean takes the sheet's word for where it
// meets the blank, and no sign tells all the blends that have gone wrong. So whatever changes a body, by whatever road,
// ends with this call, within the bulletin board that its failure is to undo.
#pragma once

namespace qel {

class BODY;

// Looks at what the innermost open board has recorded, so its cost follows what has changed. Raises
// BL_BLEND_FACES_INTSECT for faces or edges that cross, BOOL_INCONSISTENT_RELATIONS for a void in what was cut away or
// a lump in what was filled in, and BL_UNFIN_SHEET for other faults, with the place of the first.
void reject_faulty_changes(BODY const* blank);

}  // namespace qel
