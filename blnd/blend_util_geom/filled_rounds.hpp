// Where a blend comes to an older round that is just as tight as its ball, and tangent to both of its supports, the
// ball fills that round and can go no farther. From there it would only slide along the round, while its contact ran
// along the border of that.
#pragma once

#include <optional>

#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class EDGE;
class FACE;
class VERTEX;

struct filled_round {
  COEDGE* border;       // leaves the vertex at which the blended edge ends
  QELposition centre;   // of the ball, where it first fills the round
  QELposition contact;  // then on the border
  FACE* support;        // beyond the border there
};

// The older round at one end of a blended edge, if it is filled before the edge ends.
std::optional<filled_round> round_filled_at(EDGE const* blended, VERTEX const* end, double ball, bool convex);

}  // namespace qel
