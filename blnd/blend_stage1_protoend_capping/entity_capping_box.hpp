// The region in which the cap of an entity-entity blend is sought.
#pragma once

#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"

namespace qel {

class ENTITY_LIST;

// Widens the region round the open coedges.
bool compute_capping_box(ENTITY_LIST const& coedges, bool convex, cap_region& region);

}  // namespace qel
