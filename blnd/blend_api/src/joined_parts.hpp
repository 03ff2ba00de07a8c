// Which of the blends that are asked for belong together.
#pragma once

#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class VERTEX;

// Finds what is made together with an entity, among those asked for.
using part_finder = void (*)(ENTITY* entity, ENTITY_LIST& part, ENTITY_LIST const& asked);

// All whose blends meet. A network goes on only where these share a face.
void find_network(ENTITY* entity, ENTITY_LIST& network, ENTITY_LIST const& asked);
// A smooth chain.
void find_sequence(ENTITY* entity, ENTITY_LIST& sequence, ENTITY_LIST const& asked);
// What is joined at vertices, but not where two blends only touch.
void find_joined_part(ENTITY* entity, ENTITY_LIST& part, ENTITY_LIST const& asked);
// With the pieces that a notch has cut an edge into. A blend that is wider goes on from one to the next.
void find_all_in_touch(ENTITY* entity, ENTITY_LIST& part, ENTITY_LIST const& asked);

// Whether two blends alone meet there, on faces of their own. There is nothing to mitre, and either ends at the vertex.
// Faces that go over into each other smoothly count as one.
bool only_touch_at(VERTEX const* vertex, ENTITY_LIST const& asked);

// Whether there are several joined parts.
bool has_separate_parts(ENTITY_LIST const& entities);
bool are_all_in_touch(ENTITY_LIST const& entities);

// Whether they are edges of which no more than two meet anywhere, so that there are mitres but no patches.
bool meet_in_pairs(ENTITY_LIST const& entities);

ENTITY_LIST without(ENTITY_LIST list, ENTITY_LIST const& removed);

bool is_of_kind(ENTITY_LIST const& network, edge_convexity_class kind);

}  // namespace qel
