// Making one of the two groups of blends that are parted by their convexity (`mix_groups.hpp`).
//
// A group is a fix. Where its blends fail together, it is made in parts.
#pragma once

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;

// Those of the last group may cross, where the first has left no face between them. They are then made on copies of the
// body, if that is given.
void fix_with_parts(ENTITY_LIST const& group, int& stage, BODY* body_for_copies = nullptr);

// Answers the edges of the new faces. The second half of a round becomes a part of the first one's face.
ENTITY_LIST make_mix_group(ENTITY const* body, ENTITY_LIST const& group, int& stage,
                           ENTITY_LIST const& first_halves = {});

}  // namespace qel
