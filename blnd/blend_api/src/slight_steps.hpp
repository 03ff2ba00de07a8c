// Steps in an outline that are far lower than its blends are wide.
//
// Where a bar is a hair wider than the disc that it runs into, a short edge joins the two. The ball never touches the
// little wall below that: it goes past, and leaves a step of that height in the blends. A blend of the short edge would
// reach as far along the outline as the others, and where one wall curves away from the line of the other, the mitre
// with that one follows its curve under the other wall, however low the step. So such an edge is left to its
// neighbours, which use it up.
//
// These would both have to end on the little wall, one on either side of it, and no sheet can have both ends. So the
// inner blend, as that of the disc, is made first, and ends there as it would by itself. The outer one then ends at it.
#pragma once

#include <functional>

#include "kernel/model/entity_list.hpp"

namespace qel {

// Between walls that run on alongside each other, a mitre is no deeper than the step, and there is nothing to be done.
bool have_slight_steps(ENTITY_LIST const& blended);

// `fix` makes some of the blends together, or raises.
void blend_past_slight_steps(ENTITY_LIST const& blended, std::function<void(ENTITY_LIST const&)> const& fix);

}  // namespace qel
