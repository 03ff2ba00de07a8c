// Whether the convex or the concave blends of a corner are made first.
#pragma once

#include <vector>

#include "kernel/model/entity_list.hpp"

namespace qel {

class EDGE;
class VERTEX;

// Rounds go first if the sharp edges that remain are of their convexity; chamfers if they are of the other, unless the
// room on their edges decides. An edge that only goes on from the foot of something has no say in that.
struct vertex_survey {
  explicit vertex_survey(VERTEX const* vertex);

  std::vector<EDGE*> blended;
  std::vector<EDGE*> tangent;
  int convex_lead = 0;
};

bool convex_goes_first(VERTEX const* vertex, vertex_survey const& survey);

// Whether two rounds of different convexity meet at such a sharp corner that one is cut off askew by the far wall of
// the other. The edge in which it ends then bends more tightly than an equal ball that would roll on along it.
bool is_too_sharp_to_roll_on(VERTEX const* corner);

// Whether a blend has faded out to nothing there. If it is made first, no edge is left in which the other could go on.
bool has_faded_out(VERTEX const* corner, vertex_survey const& survey);

}  // namespace qel
