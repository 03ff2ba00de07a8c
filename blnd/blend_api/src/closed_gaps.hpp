// Blends on a sheet that lacks plane faces, as on the closed body.
//
// Where a blend reaches the free boundary, it is cut off as the missing face would cut it: by that face prolonged, if
// need be. So faces are put into the gaps while the blends are made.
#pragma once

#include <functional>

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;

// Whether the blends come near the free boundary of a sheet that plane faces would close. The body may be null.
bool reach_plane_gaps(BODY const* body, ENTITY_LIST const& blended);

// Raises unless `blend` can be carried out on the closed body.
void blend_with_gaps_closed(BODY* body, ENTITY_LIST const& blended, std::function<void()> const& blend);

}  // namespace qel
