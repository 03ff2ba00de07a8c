// The rims of discs that overlap, as on the top of two joined bosses, or of holes that do.
//
// Blends of both rims meet in mitres that begin at the notches between the walls, and that of one alone ends at the
// wall of the other. Wider blends come clear of each other, or of that wall, before they are across the neck between
// the notches. So the ring that each takes away is made as a solid, as if its disc stood alone, and cut off the body,
// but for what the other disc keeps. Where an arc of the rim is not blended, the ring ends behind the discs at its
// ends, in the plane through both axes. Concave blends fill the ring. The same goes for the part of a disc that stands
// out of a flat wall, as where a boss stands over the edge or the corner of its plate: the walls keep what lies behind
// them.
#pragma once

#include <functional>

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;

// Whether these are such rims, with nothing else in the way of their blends, but for holes in the walls if those are
// kept open.
bool come_clear_of_discs(ENTITY_LIST const& blended, bool holes_are_kept);
void blend_disc_rims(BODY* body, ENTITY_LIST const& blended);

// Whether the blend of an arc, whatever that goes on into, comes clear of the disc beyond one of its ends.
bool pass_inside_next_disc(ENTITY_LIST const& blended);

// Where the outline goes on into other edges, `blend` makes each blend up to the wall of the other disc. Then what both
// rings have in common goes, too.
void open_necks_between(BODY* body, ENTITY_LIST const& blended, std::function<void()> const& blend);

}  // namespace qel
