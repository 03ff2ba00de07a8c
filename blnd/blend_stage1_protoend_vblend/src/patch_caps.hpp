// The ends of edges that a patch uses up.
#pragma once

#include <vector>

namespace qel {

class BODY;
class FACE;

// Where a patch leaves nothing of an edge, it ends in the face beyond that. If the edges there are of the other
// convexity, that face has to be carried on up to the patch.
void cap_used_up_edges(std::vector<FACE*> const& faces, BODY* sheet);

}  // namespace qel
