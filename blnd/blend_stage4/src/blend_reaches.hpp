// How far the blends of a request can change a body.
//
// A ball that rests on two surfaces is never far from their edge, and all that it takes away or fills in lies between
// it and the edge. So it changes the body along that, and past its ends only straight on and where the body goes on
// beside it, as it does below a step that is lower than the ball. There too, what has gone lies between the edge and
// the new faces. What has changed elsewhere shows at the vertices and edges that are gone: where nothing has changed,
// the body still passes through the places where they were, even if its faces or edges have been merged there. A blend
// that is carried on along further edges has to be among those given.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_stage4/src/unlisted_neighbours.hpp"

namespace qel {

// Where a vertex or an edge has gone since the innermost board was opened, or a face has been made, that no blend can
// reach. None where the size of a blend is not known. A blend may run out into the neighbours that bend away from it.
std::optional<QELposition> place_lost_beyond(std::vector<asked_blend> const& request,
                                             std::vector<unlisted_neighbour> const& neighbours);

}  // namespace qel
