// The rounds of both edges of a flat on a shaft, above the fillet at its foot.
//
// From there on each goes on round the end of the fillet. If that is wide, the ball comes to the floor no more, but
// rolls on below the fillet to the other edge. So both are one round, of which the floor cuts off a part. It is made on
// a copy in which the fillet goes on past the floor, up to the shaft's wall.
#pragma once

#include <functional>

namespace qel {

class BODY;
class ENTITY_LIST;

// On a solid. Raises if there is no such fillet between the rounds.
void round_edges_below_fillet(BODY* body, ENTITY_LIST const& blended,
                              std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

}  // namespace qel
