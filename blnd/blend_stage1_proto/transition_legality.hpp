// Whether a blend may roll on over the edge that a cross segment chose at one of its ends. Only entity-entity blends do
// so, and these tests are not built yet.
#pragma once

class ATT_BL_SEG;
class blend_edge;

// For an open end. The neighbours, which may be null, are the blend edges met by the springs on either side.
bool illegal_blend_transition(ATT_BL_SEG const* segment, bool at_start, blend_edge const* edge,
                              blend_edge const* start_neighbour, blend_edge const* end_neighbour);

bool edge_rollon_possible(ATT_BL_SEG const* segment, bool at_start, blend_edge const* edge);
