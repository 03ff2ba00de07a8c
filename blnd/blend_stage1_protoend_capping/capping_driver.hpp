// Closing the open ends of one blend in the sheet, with faces cut from the blank.
#pragma once

namespace qel {

class ATTRIB_BLEND;
class ATTRIB_FFBLEND;
class BODY;
class COEDGE;
class FACE;
class RenderingObject;

// Gives the blend face that was capped last, or null. Raises BL_CAP_COMPLEX when an end cannot be capped.
FACE* bl_do_new_capping(ATTRIB_FFBLEND* blend, BODY* sheet);

// Where a blend goes on in the next one of its chain, the cap at its end may run over both, and is put off until that
// one is there. The first caps the ends that have waited for this blend. The second follows the last blend of a chain,
// and raises BL_CAP_COMPLEX when an end still waits.
void cap_ends_put_off_for(ATTRIB_BLEND const* next, BODY* sheet);
void refuse_ends_put_off(BODY const* sheet);

// The next coedge of the blend's faces that has an end from which capping has not been tried; or null.
COEDGE* find_open_coedge(ATTRIB_BLEND const* blend, BODY* sheet, bool failed_too);

// One search, from an end that has not been tried and is then marked as tried.
bool cap_this_coedge(COEDGE* open, ATTRIB_BLEND* blend, bool convex, BODY* sheet, FACE*& capped_face);

void show_capping_state(RenderingObject* drawing, COEDGE* open, BODY* sheet);

}  // namespace qel
