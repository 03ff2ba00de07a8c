// Making marked blends as they are listed, with no other order than their convexities need.
#pragma once

namespace qel {

class BODY;
class ENTITY_LIST;

// Makes the marked ones of the list, or raises. They are made at once, but for three cases: sequences that branch or
// end in mitres may be divided first (`bl_split_miter_seq`); where convex and concave blends meet, one convexity comes
// after the other; and so do vertex blends in which none of the others end.
void fix_at_once(BODY const* body, ENTITY_LIST const& entities);

}  // namespace qel
