// Where the blends of two edges that meet cross on the face between these.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class COEDGE;

// How far along the edge its spring has crossed that of the next blend on the coedge's face. At an inner corner of the
// face it does so past the end, and this is 0. Both edges are marked.
double length_up_to_crossing(COEDGE const* side, blend_end end);

}  // namespace qel
