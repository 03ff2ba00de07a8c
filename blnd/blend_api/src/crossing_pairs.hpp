// Blends that would cross on a face between them.
#pragma once

#include <functional>

namespace qel {

class EDGE;
class ENTITY_LIST;

// Whether two blends that do not meet at a common end would cross, and are such a pair.
bool any_crossing_pair(ENTITY_LIST const& entities, std::function<bool(EDGE*, EDGE*)> const& is_such);

// Whether some of different parts would. A part is what meets at vertices, on common faces.
bool has_crossing_parts(ENTITY_LIST const& entities);
// Whether two run along a land that is narrower than both, as that of an arm, whatever joins them elsewhere.
bool cross_side_by_side(ENTITY_LIST const& entities);

}  // namespace qel
