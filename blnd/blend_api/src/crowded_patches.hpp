// Patches at both ends of an edge that is too short for the two, as through the thickness of a plate all of whose edges
// are rounded by more than half of that.
//
// The corners are parted so that no such edge has patches at both ends, and no face lies between two blends that leave
// nothing of it there. Each part is made by itself, with the whole of all edges that end at its corners, and they meet
// in ridges.
#pragma once

#include "kernel/base/counted_scope.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class VERTEX;

// While one of these lives, the parts are being made. They are not parted any further.
class crowded_patches_parted : public counted_scope<crowded_patches_parted> {};

enum class corner_order { first_first, last_first };

// Whether the patch there has no room beside one at the other end of an edge. The list includes the vertices of
// patches.
bool is_crowded_corner(VERTEX const* corner, ENTITY_LIST const& blended);

// Whether there is such a place, and the blends are of one convexity. The list includes the vertices of patches.
bool have_crowded_patches(ENTITY_LIST const& blended);

// Whether no blend by itself comes as far as the next edge across a face. Wider ones may be made at one size, and not
// at the next, or with other corners.
bool has_each_room_alone(ENTITY_LIST const& blended);

// On a solid.
void blend_crowded_patches_apart(BODY* body, ENTITY_LIST const& blended, corner_order order);

// What has failed so is asked for again in other ways to make the whole request, and would fail alike. The same blends
// count as the same in any copy of the body.
void note_failure_apart(ENTITY_LIST const& blended);
bool have_failed_apart(ENTITY_LIST const& blended);

}  // namespace qel
