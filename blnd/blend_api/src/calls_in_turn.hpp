// Making the blends of a call: one network after the other, or all at once.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class ENTITY_LIST;
struct in_turn_notes;

outcome round_in_turn(ENTITY_LIST const& edges, double radius, in_turn_notes& notes);
// Of equally urgent graphs, that of the first edge comes first.
outcome chamfer_in_turn(ENTITY_LIST const& edges, double left_range, double right_range, in_turn_notes& notes);

outcome round_at_once(ENTITY_LIST const& edges, double radius);
// Networks that are to be measured by the rules of the extended interface must not get the sizes of the standard one.
outcome chamfer_at_once(ENTITY_LIST const& edges, double left_range, double right_range);

// A joint at which the walls are to stay tangent has no chamfer, so the chains of the others do not turn off there.
outcome mark_chamfers(ENTITY_LIST const& edges, double left_range, double right_range);
// Those that can be rounded. Warns of the others, which are smooth.
ENTITY_LIST sharp_edges_of(ENTITY_LIST const& edges);

}  // namespace qel
