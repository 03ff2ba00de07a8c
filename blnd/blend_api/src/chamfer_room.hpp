// Chamfers of both convexities that meet: which of them may come first.
#pragma once

namespace qel {

class ENTITY_LIST;

// How many times as wide all these chamfers could be until one of them has no room left on its edge, if the convex ones
// are made first, or the concave ones. With their sizes this shrinks alike for both orders.
double room_for_chamfers(ENTITY_LIST const& blended, bool convex_first);

}  // namespace qel
