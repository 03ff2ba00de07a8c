// One step of the external search: a cap face is added, and the cap is then complete or goes on over other faces.
#pragma once

#include "blnd/blend_stage1_protoend_capping/search_states.hpp"

namespace qel {

// The coedge of the state's sheet that lies on its second face, against its first, and starts at its position (or ends
// there, when the cap is made from the end of the open coedge). Null when there is none.
COEDGE* find_this_step_coedge(external_cap_state* state);

// Whether a part of a cap lies away from the blend, so that it closes nothing. One that goes on smoothly from the next
// part only comes to its end before it gets to the blend.
bool lies_off_blend(FACE const* part, cap_open_faces const& open_faces);

}  // namespace qel
