// Finding where a spring crosses the boundary of its support face: `support_face::imprint` and `imprint_holdline`.
#pragma once

namespace qel {

class support_face;

// An open spring that starts or ends on the boundary, and lies outside next to it, counts as inside beyond that end, so
// that the contact there is seen as a change.
void fix_up_end_cont(support_face* support, bool at_start);

}  // namespace qel
