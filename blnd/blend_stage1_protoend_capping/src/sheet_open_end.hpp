// The older way to end a blend that runs off the free boundary of a sheet: its open edge gets a curve on the blend.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class COEDGE;
class segend;

// The attribute may be null. False when the two coedges differ or no curve can be made; and also, though the edge has
// its curve by then, when the faces at the two corners are of different kinds.
bool do_sheet_open_end(segend const* section, blend_end end, ATTRIB_FFBLEND const* att, COEDGE* a, COEDGE* b);

}  // namespace qel
