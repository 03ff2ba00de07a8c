// Cutting the open ends of two blends that meet at a vertex to the curve in which their surfaces cross.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ENTITY_LIST;
class segend;

// On success the sections name the new cross coedges, along which the caller joins the faces unless `joined` is set.
// False when the sections do not belong together or when `unhandled` is given and has been set, as it may be if
// `mitres_say_when_only_capping_will_do`: the vertex is then left for another method. Raises BL_NO_MITRE_MIXED,
// BL_MITRE_AWRY and BL_MITRE_TOO_CMPLX.
bool new_mitre_sheet_end(segend* this_segend, segend* other_segend, bool& joined, ENTITY_LIST& del_list,
                         opt_ref<bool> unhandled = NULL_REF);

}  // namespace qel
