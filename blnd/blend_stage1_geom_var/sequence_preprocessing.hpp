// Preparing a sequence so that neighbouring variable-radius blends share one defining curve and one radius function.
#pragma once

namespace qel {

class ENTITY_LIST;
class blend_seq;

// Stops may part a chain of variable blends into several networks. Gives what is in this one its own defining curve and
// its share of the radii, so that it can be made without the others.
void give_share_of_chain(ENTITY_LIST const& network);

// Leaves a sequence of constant blends alone.
void blend_pre_process_seq(blend_seq* seq);

}  // namespace qel
