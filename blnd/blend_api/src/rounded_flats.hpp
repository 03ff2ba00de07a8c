// The rounds of both edges of a flat on a shaft, above the fillet at its foot; or the fillets of a flat in a bore,
// above the round of its end.
//
// From there on each goes on round the end of the earlier blend. If that is wide, the ball comes to the floor no more,
// but rolls on below it to the other edge. So both are one blend, of which the floor cuts off a part. It is made on a
// copy in which the earlier one goes on past the floor, up to the shaft's wall.
#pragma once

#include <functional>

namespace qel {

class BODY;
class ENTITY_LIST;

// All of one convexity. Raises if there is no earlier blend of that kind between them, or the body is no solid.
void blend_edges_below_fillet(BODY* body, ENTITY_LIST const& blended,
                              std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

}  // namespace qel
