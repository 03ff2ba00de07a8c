// Holes in the way of blends, which can be filled while those are made, and drilled again.
//
// A blend that is convex may come to a hole, and a concave one to a boss. To it, both are in the same way a part of the
// body that was made later. So "hole" stands for either here.
#pragma once

#include "kernel/model/entity_list.hpp"

namespace qel {

class COEDGE;

// Whether no blend is asked for at its edge or at the vertex that it starts from. Else a face there must stay.
bool is_unmarked(COEDGE const* coedge);

// Whether any is within reach of the blended edges.
bool holes_are_near(ENTITY_LIST const& blended);

// Takes the faces of those holes away and lets the faces around them go on in their place.
void fill_holes_near(ENTITY_LIST const& blended);

}  // namespace qel
