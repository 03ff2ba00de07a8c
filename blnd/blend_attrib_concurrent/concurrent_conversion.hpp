// Handing blends that have been set over to concurrent blending.
#pragma once

namespace qel {

class ENTITY_LIST;

// Replaces the rounds, chamfers and vertex blends on these edges and vertices by concurrent ones, which the next fix
// makes by marching cross-sections over the supports. Nothing is replaced unless the option `blend_concurrent` is on
// and the algorithmic version is 14 or later, nor when one of the blends is of another kind, varies in radius or has a
// stop.
//
// The ranges of a chamfer then say how far the centre of a ball is from the two faces. In a right angle the chamfer
// stays the same.
void convert_to_conc_blends(ENTITY_LIST const& entities);

}  // namespace qel
