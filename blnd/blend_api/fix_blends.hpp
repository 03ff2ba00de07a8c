// Making the blends that the setters have marked.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class ENTITY_LIST;
class OrvoOptions;

// Replaces the marked edges and vertices of the list, all of one body, by blend faces; unmarked entries are passed
// over. Blends that meet must be fixed together (see `api_blend_graph`), and a vertex all of whose edges are listed
// gets a vertex blend by itself.
//
// The usual failures are BL_BLEND_TOO_BIG and BL_UNFIN_SHEET (the blend does not fit), BL_CAP_COMPLEX and BL_NO_CAP (an
// end cannot be closed), BL_MITRE_AWRY (two blends cannot be joined), BL_SMOOTH_EDGE, BL_NON_MAN_EDVERT, and
// BL_EMPTY_SEQUENCE when nothing listed is marked. The marks then stay.
outcome api_fix_blends(ENTITY_LIST const& entities, OrvoOptions* options = nullptr);

}  // namespace qel
