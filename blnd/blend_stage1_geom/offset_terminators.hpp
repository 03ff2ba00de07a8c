// Ends of a spine at which the supports are tangent, so that the round has no width.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_CONST_ROUND;
class SSI;
class SSI_FVAL;
struct HELP_POINT;

// Moves a value that is near a tangency onto it, if it can, and returns it; null if it cannot be evaluated. `measure`
// receives the gradient measure from before the search.
SSI_FVAL* complete_terminator(SSI_FVAL& value, double* measure = nullptr);

// Adds a terminator if the faces are tangent at that end of the round's edge; otherwise null.
HELP_POINT* check_for_terminator(ATTRIB_CONST_ROUND* round, blend_end end, SSI& ssi);

// Completes the marcher's working value and adds it as a terminator; null if it cannot be completed.
HELP_POINT* add_completed_terminator(SSI& ssi);

}  // namespace qel
