// The region in which the cap of an entity-entity blend is sought.
#pragma once

#include "kernel/base/box.hpp"

namespace qel {

class ENTITY_LIST;

// Widens the box round the open coedges.
bool compute_capping_box(ENTITY_LIST const& coedges, bool convex, QELbox& box);

}  // namespace qel
