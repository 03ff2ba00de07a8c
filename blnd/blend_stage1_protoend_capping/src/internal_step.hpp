// One step of the internal search: an edge from the state's position to the next boundary that its curve meets.
#pragma once

#include "blnd/blend_stage1_protoend_capping/search_states.hpp"

namespace qel {

// Builds the edge on the active int sheet, if there can be one, and gives the states that may follow it. What has been
// built is not undone when the search backtracks.
std::vector<cap_state_ptr> take_internal_step(int_state* state);

}  // namespace qel
