// Fillets that come to the end of a floor at a slant, as where the foot of a wall goes on round the rounded corner of
// that.
//
// The ball may leave such a floor before it has come to the round, or between two rounds. So the fillets are made on a
// copy in which the floor, with what bounds it there, goes on straight. What they add before its end goes to the body.
// The wall of a turned sector, which ends at a plane through the axis, is such a floor to the fillet of its shoulder.
//
// So is the side of an arm that is flush with a disc of which the rim was rounded before. It runs out into a point on
// the top. The ball of a wide fillet never comes up on to that, but passes lowest in the middle between the arm and
// where it would go down again, and the fillet ends there.
#pragma once

#include <functional>

namespace qel {

class BODY;
class ENTITY_LIST;

// Whether there are any among these, and all are constant fillets whose balls fit on their faces.
bool come_to_ends_at_slant(ENTITY_LIST const& blended);
// Whether one passes the plane at the end of its floor like that, and has no other end.
bool pass_planes_low(ENTITY_LIST const& blended);
// Raises if there is none, or something of the body lies beyond the floor's end.
void blend_past_ends_of_floors(BODY* body, ENTITY_LIST const& blended,
                               std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

}  // namespace qel
