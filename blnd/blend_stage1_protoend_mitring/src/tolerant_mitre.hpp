// Joining two blends where the body is so nearly smooth that their surfaces cannot be intersected: each is cut square,
// and the two cuts are stitched into one edge, tolerant if need be.
#pragma once

namespace qel {

class COEDGE;
class segend;

// Answers that edge's coedge on this blend's face; null, with the sheet unchanged, where the method does not apply.
COEDGE* do_tolerant_mitre(segend* this_segend, segend* other_segend);

}  // namespace qel
