// Finding where a spring crosses the boundary of its support face: `support_face::imprint` and `imprint_holdline`.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class support_face;

// An open spring that starts or ends on the boundary, and lies outside next to it, counts as inside beyond that end, so
// that the contact there is seen as a change.
void fix_up_end_cont(support_face* support, blend_end end);

}  // namespace qel
