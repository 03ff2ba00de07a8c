// Mitring and joining the sheets of the two blends that have been made up to a vertex.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class COEDGE;
class ENTITY_LIST;
class VERTEX;

// The first two edges at the vertex whose blends are candidates and have their faces: the coedges that start at the
// vertex, and the blends. Null where there is none; an output may be null too. A third raises BL_MITRE_TOO_CMPLX.
void find_mitre_atts(VERTEX* vertex, ENTITY_LIST const& candidates, COEDGE** first_coedge, COEDGE** second_coedge,
                     ATTRIB_FFBLEND** first_blend = nullptr, ATTRIB_FFBLEND** second_blend = nullptr);

// False when a blend or its end is missing, or when `unhandled` has been set for the caller to try another method.
// Raises BL_MITRE_AWRY when the mitre fails.
bool form_standard_mitre(VERTEX* vertex, ENTITY_LIST& del_list, opt_ref<bool> unhandled = NULL_REF);

}  // namespace qel
