// Which blends to make first where convex and concave ones meet at several corners that ask for different orders.
#pragma once

namespace qel {

class ENTITY_LIST;

// At each of the `corners` some blends come first and others later. A blend may be both, or may be joined to one of the
// other kind by mitres, as all round the face of a boss that stands flush with the edge of its plate. No two groups do
// then. Answers those that can be made before all others, which these will run into. Empty if there are none.
ENTITY_LIST blends_to_begin_with(ENTITY_LIST const& corners, ENTITY_LIST const& first, ENTITY_LIST const& later);

}  // namespace qel
