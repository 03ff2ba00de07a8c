// Stops right at the end of an edge. They keep a blend from running on, and take nothing from it.
#pragma once

namespace qel {

class ENTITY_LIST;

bool have_stops_at_edge_ends(ENTITY_LIST const& blended);
void drop_stops_at_edge_ends(ENTITY_LIST const& blended);

// Whether an edge runs on smoothly between two other faces, where it is not blended: as the inner edge of a body does
// whose ends were rounded before.
bool run_on_between_other_faces(ENTITY_LIST const& blended);
// Puts square stops there.
void stop_before_other_faces(ENTITY_LIST const& blended);

}  // namespace qel
