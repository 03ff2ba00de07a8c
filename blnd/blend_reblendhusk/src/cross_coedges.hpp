// The topology round an end of a round face, and a few chores there.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class COEDGE;
class EDGE;

// The first spring of the face's own blend after the coedge, or before it; null when there is none but itself. `left`
// tells which side it is on.
COEDGE* get_nearest_spring(COEDGE const* coedge, bool forward, opt_ref<bool> left = NULL_REF);

// The first coedge, from `start` on, whose edge leads from one face to another that are neither of the two at
// `reference`. Null when the loop has none.
COEDGE* get_fourth_coedge(COEDGE const* start, COEDGE const* reference, bool forward);

// Takes the cross circles recorded on the edge away.
void remove_xpos_info(EDGE const* edge);

}  // namespace qel
