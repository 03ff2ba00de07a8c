// Lands on which equal blends of two networks leave each other no room.
#pragma once

#include <vector>

#include "kernel/model/entity_list.hpp"

namespace qel {

class EDGE;

// Two networks that leave each other no room on a face between them.
struct crossing_networks {
  ENTITY_LIST first, second;
};

// Those whose equal blends of one convexity leave each other no room on flat lands of changing width, as between a hole
// and the outline of its plate. No ball fits between a round and the edge across, and one that rests on the far side of
// the land would leave that where it widens. Fillets count only where there are no others. On an even land, so do
// rounds one of which would by itself use it up. Made first, the other one would leave it a smooth edge to rest on, and
// keep the rim all but sharp.
std::vector<crossing_networks> networks_across_lands(ENTITY_LIST const& entities);

// The networks whose equal convex blends leave each other no room on a flat land between them, as those of a hole's rim
// and of the plate's edge beside it. They are to meet in ridges. None if they reach fillets, too, for it matters which
// of these comes first.
ENTITY_LIST crossing_on_lands(ENTITY_LIST const& entities);

// Whether the edge runs right round, or ends at plane walls square to it, as on a part that was turned in part. The
// caps of its blend need no more room than that does beside the edge.
bool ends_square(EDGE const* edge);

}  // namespace qel
