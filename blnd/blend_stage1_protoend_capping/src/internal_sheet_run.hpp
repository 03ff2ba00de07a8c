// One run of the internal search.
#pragma once

namespace qel {

class BODY;
class external_cap_state;

// The piece of cap that the state's second face contributes, for the caller to own; null when there is none. For a
// blend face it is only the chain of edges that trims that face.
BODY* make_int_sheet(external_cap_state* state);

}  // namespace qel
