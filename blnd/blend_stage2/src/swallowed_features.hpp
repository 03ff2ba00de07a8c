// What goes with the material round a blend, although the blend neither rests on it nor cuts it: a pin or a blind hole.
#pragma once

#include <vector>

namespace qel {

class BODY;
class ENTITY_LIST;
class QELposition;
struct swallowed_faces;

// Raises BOOL_INCONSISTENT_RELATIONS for what is no mere feature but a part of the body, which the blend severs.
void reject_severed_part(BODY const* blank, swallowed_faces const& going);

// The walls that rise from the faces beside convex edges where these end. They end the blend, however thin they are.
ENTITY_LIST walls_at_ends_of(ENTITY_LIST const& blended);
// The same for such a wall.
void reject_end_walls(swallowed_faces const& going, ENTITY_LIST const& walls);

// The same for what a cap severs that reaches far beyond its blends.
void reject_part_beyond_caps(BODY const* blank, swallowed_faces const& going, ENTITY_LIST const& caps);

// The same for what lies beyond a far edge on which the ball rests.
void reject_part_beyond_far_edges(BODY const* blank, swallowed_faces const& going, ENTITY_LIST const& supports);

// The same for a hole that leads from one mouth to another below a fillet, which covers both.
void reject_covered_tunnel(swallowed_faces const& going);

// The same for a bore that is higher than a fillet, the ball of which has rolled on over its rims and so shut it.
void reject_bridged_tunnel(BODY const* blank, swallowed_faces const& going);

std::vector<QELposition> places_on(swallowed_faces const& going);
// The same for a hole that leads on below a convex blend, which has filled it up. Given places on what is gone.
void reject_filled_hole(BODY const* blended, std::vector<QELposition> const& places);

}  // namespace qel
