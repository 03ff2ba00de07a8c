// Stops right at the end of an edge. They keep a blend from running on, and take nothing from it.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class EDGE;
class ENTITY_LIST;

void end_square(ATTRIB_FFBLEND& blend, blend_end end);

bool have_stops_at_edge_ends(ENTITY_LIST const& blended);
void drop_stops_at_edge_ends(ENTITY_LIST const& blended);

// Whether an edge is not blended beyond its end, though no face closes its blend there: it runs on smoothly between two
// other faces, as the inner edge of a body does whose ends were rounded before, or hardly bends, or becomes the foot of
// something.
bool may_end_square(ENTITY_LIST const& blended);
// Puts square stops there.
void end_square(ENTITY_LIST const& blended);
// Lets blends that find no end when they are made as asked have square ones.
fix_all fix_to_square_ends(fix_all const& fix);

// Whether the edge runs on between older blends of the other convexity. Over those of its own, the blend can go on.
bool comes_between_opposite_blends(EDGE* edge, blend_end end);
// Whether some of these ends are like that, and others are not.
bool may_end_square_on_one_side(ENTITY_LIST const& blended);
void end_square_between_opposite_blends(ENTITY_LIST const& blended);

// Whether just the two ends of one edge are to be closed, and both are like that. The blend may still go on over the
// older ones at either.
bool come_between_opposite_blends_twice(ENTITY_LIST const& blended);
void end_square_at_one(ENTITY_LIST const& blended, bool at_second);

// The same for straight edges that end where their wall bends slightly towards the blend. The face beyond, carried on
// under the edge, would close the blend, but leave the more of the edge sharp the wider that is, and at last all of it.
bool come_to_slight_bends(ENTITY_LIST const& blended);
void end_at_slight_bends(ENTITY_LIST const& blended);

// The same for straight edges beyond which the wall bends away, but comes back out before the blend has run out there.
bool come_to_dents(ENTITY_LIST const& blended);
void end_at_dents(ENTITY_LIST const& blended);

// Whether the line of an edge goes on as the foot of something.
bool come_to_feet(ENTITY_LIST const& blended);

}  // namespace qel
