// Rounds whose ball comes to rest on the tip of a conical face, as on the drill point of a hole that another one
// passes.
//
// Close to its tip, the offset of a cone has no place for the ball's centre: there the ball turns about the tip, while
// it touches the other face. So the edge is parted beside the tip, and a blend between the tip and that face joins
// those of the two halves.
#pragma once

#include <memory>
#include <vector>

namespace qel {

class ATT_BL_ENT_ENT;
class blend_seq;
class COEDGE;
class ENTITY_LIST;
class segend;

// Adds the blends of the new halves to the list.
void part_edges_at_tips(ENTITY_LIST& blends);

// The blends between such halves, which are to be made before theirs.
std::vector<ATT_BL_ENT_ENT*> balls_on_tips(blend_seq const& seq);

// The section at which the blend of a half begins or ends, at the start of this coedge of its edge; null if the edge
// has not been parted there.
std::unique_ptr<segend> section_at_tip(COEDGE const* half, ENTITY_LIST const& blends);

}  // namespace qel
