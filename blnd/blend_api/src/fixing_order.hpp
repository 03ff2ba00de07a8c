// The order in which the blends of a request are made, however they were listed.
//
// Where blends reach into each other, the one that comes later rests on the other, or is cut short by it.
#pragma once

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;

// One network after the other: those of convex edges first, as at a corner where the two kinds meet, then the smaller
// ones, and then as they lie in the body. What carries no blend comes last.
ENTITY_LIST in_fixing_order(BODY const* body, ENTITY_LIST const& entities);

}  // namespace qel
