// The caps beside mitres, which close what the narrower of two blends leaves of the end of the wider one.
#pragma once

#include "kernel/base/counted_scope.hpp"

namespace qel {

// While one lives, such a cap lies on an edge of the body that is within the resolution of it, though that may be
// slightly askew. A later ball does not roll on along it then. But what is cut off at a plane through the edge later
// ends on it all along.
class caps_on_nearby_edges : public counted_scope<caps_on_nearby_edges> {};

}  // namespace qel
