// Joints: the edges between those faces of a wall that lie on one surface, as imported bodies have them.
//
// A wall is one to a blend, however many faces it is in. So these are joined, and parted again afterwards.
#pragma once

#include <functional>

#include "kernel/base/box.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;

struct wall_joints {
  ENTITY_LIST edges;
  QELbox region;  // As far as the blends can reach.
};

// Whether a joint ends at an end of a blended edge, as those do that divide one, or at the next vertex.
bool joints_meet(ENTITY_LIST const& blended);
// Whether one lies beside a blended edge, and the blend has no place on the whole wall either. What it rests on in
// place of that may lie beyond the joint.
bool joints_lie_beside_wide_blends(ENTITY_LIST const& blended);

// There are none where a blend names a face or an edge other than its own, since that might be one of them, or where
// it ends at a joint within an edge.
wall_joints wall_joints_near(BODY const* body, ENTITY_LIST const& blended);

// Raises unless `blend` can be carried out while the walls are whole, and leaves them divided as they were. It is given
// those of the blended entities that are left, as edges that only a joint had divided are merged.
void blend_whole_walls(BODY const* body, wall_joints const& joints, ENTITY_LIST const& blended,
                       std::function<void(ENTITY_LIST const&)> const& blend);

}  // namespace qel
