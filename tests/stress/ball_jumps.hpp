// Jumps between two sizes that are due because the ball of a round comes to rest on something else.
#pragma once

#include "tests/stress/sized_request.hpp"

namespace qel {

namespace stress {

// While the ball touches both faces somewhere, the round goes as far as it does, and ends there. From where it touches
// one nowhere, another ball takes its place, which rests on the edges of that face. If they taper, or lie askew so that
// it never touched both at once, that is another place. Between planes it may touch them past the ends of the edge, as
// on chamfers that widen there.
bool leaves_a_face(sized_request const& request, sized_trial const& smaller, sized_trial const& larger);

// It no longer finds a place beyond an older blend that it has rolled on over.
bool leaves_a_blend(sized_request const& request, sized_trial const& smaller, sized_trial const& larger);

// A ball rolls on over an older round for as long as that is no tighter than the ball. From there on the round cuts the
// blend off, as a sharp edge would.
bool outgrows_a_round(sized_request const& request, sized_trial const& smaller, sized_trial const& larger);

// The chamfer at a foot that the round comes to, carried on, ends it for as long as the ball touches that. From there
// on, the ball passes it inside, and rests on its border.
bool passes_a_foot(sized_request const& request, sized_trial const& smaller, sized_trial const& larger);

}  // namespace stress

}  // namespace qel
