// Edges that notches, holes or what stands there have cut into pieces, all of which are to be blended alike.
//
// A blend that is wider than a notch is deep runs on past it from piece to piece. But where the pieces belong to one
// network, each would have a face of its own there; and where a slot runs right across the end of a shaft, each piece
// of the rim has an end face of its own, on which no ball can follow the whole. So the blends are made on a copy on
// which the edge is whole. What they change there is then done to the body, but for what lies between the walls of a
// hole that they would fill, or of a key that they would cut.
#pragma once

#include <functional>

namespace qel {

class BODY;
class ENTITY_LIST;

bool edges_are_notched(ENTITY_LIST const& blended);
// Whether what stands at an end of a convex blend is thinner than that is wide. If the pieces beside it were blended
// each on its own, a ridge would be left behind it.
bool end_at_thin_lugs(ENTITY_LIST const& blended);
// Whether a concave blend ends at a hole that is lower, and goes on beyond that. If the pieces were blended each on its
// own, a gap would be left over the hole.
bool pass_over_low_holes(ENTITY_LIST const& blended);
// All the pieces of edges that blends which go on past such lugs or holes are made along, whatever network they belong
// to. Empty if none of the blends does so.
ENTITY_LIST pieces_to_blend_past_notches(ENTITY_LIST const& blended);
void blend_notched_edges(BODY* body, ENTITY_LIST const& blended,
                         std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

}  // namespace qel
