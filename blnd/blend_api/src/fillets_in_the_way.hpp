// A convex edge whose round is so wide that it reaches the fillet at the foot of a wall, a boss or an arm.
//
// Beside that, the ball rests on the two faces of the edge. Before it, the fillet is where one of the contacts would
// be, and the ball rests on the fillet. No cap leads from the one to the other. So the round is made piece by piece,
// with square ends between them. A blend can stop only where it touches both faces. Where a ball rests on a far edge
// instead, each piece is made on a copy of that part of the body alone, and what it takes away there is cut off the
// body. A ball that is smaller than the fillet may also roll on over that.
//
// A fillet that is as high as its wall, or higher, has divided the edge already.
//
// A chamfer at the foot ends a round that cuts it, as any face does. A wider ball passes it inside, however far it is
// carried on, and rests on the border between it and the wall. So that is like a fillet.
//
// The same holds the other way round for the fillet at the foot of a wall, a part of which is so low that the ball
// comes past its wall to the round or chamfer of its rim.
#pragma once

#include <functional>

namespace qel {

class BODY;
class ENTITY_LIST;

enum class fillet_sizes { smaller_than_the_ball, any };

// Whether the blends are that of a single such edge, and a part of it is not before a fillet. Concave edges count only
// with fillets of any size.
bool end_at_fillets(ENTITY_LIST const& blended, fillet_sizes sizes);
void blend_up_to_fillets(BODY* body, ENTITY_LIST const& blended,
                         std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

// A rim whose round reaches a foot gets another shape if the foot is filleted before it. So where networks are made in
// another order than was asked for, a round that comes to such a fillet along a part of its edges is refused. It would
// end in steps there. It costs less to see where a fillet has taken the place of the rim.
enum class fillet_places { on_the_rim, anywhere };
bool rims_come_late(ENTITY_LIST const& network, fillet_places places);

}  // namespace qel
