// Jumps between two sizes that are due because blends of one request stand in each other's way: one leaves less to the
// next, or they have to be made in another order.
#pragma once

#include "tests/stress/sized_request.hpp"

namespace qel {

namespace stress {

// Each network of blends is made by itself. So the first may leave less and less of a face to the second, which then
// rests on the edge between them, and from some size on nothing. None jumps alone, but one after the other do, or two
// of them together.
bool uses_up_a_face(sized_request const& request, sized_trial const& smaller, sized_trial const& larger);

// Of two blends that have no room beside each other, either may come first, and ends the other. But the first one must
// not take anything of the edge of the second. So they change places where it comes to reach that.
bool reaches_the_next_edge(sized_request const& request, sized_trial const& smaller, sized_trial const& larger);

// The rim of a hub may come last for as long as its ball finds a way round the fillets at the corners of an arm. From
// there on it has to come first.
bool is_held_up_at_a_corner(sized_request const& request, sized_trial const& smaller, sized_trial const& larger);

}  // namespace stress

}  // namespace qel
