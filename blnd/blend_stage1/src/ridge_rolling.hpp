// Rounds whose ball rolls on over a slight ridge of a wall before their edge ends.
//
// At a corner the face beyond is extended to end the round. Beyond a ridge it is all but in line with the wall, and
// would cut the round off lengthwise and leave much of the edge sharp.
#pragma once

#include <vector>

namespace qel {

class ATTRIB_BLEND;
class ATTRIB_FFBLEND;
class BODY;
class COEDGE;

// The coedges of the blend's own faces over which its ball rolls on. The blend's supports must have been made.
std::vector<COEDGE*> ridges_rolled_over(ATTRIB_FFBLEND* blend);
// Those beyond which an older round leaves the ball no room.
std::vector<COEDGE*> ridges_without_room(ATTRIB_FFBLEND* blend);

// Raises BL_CAP_COMPLEX where a round has been ended so.
void reject_lengthwise_caps(ATTRIB_BLEND* blend, BODY const* sheet);

}  // namespace qel
