// Whether a blend may roll on over the edge that a cross segment chose at one of its ends.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATT_BL_SEG;
class bl_ent_list;
class blend_edge;
class blend_int;

// An edge can take over from a spring if it turns from it by no more than about 70 degrees.
inline constexpr double min_takeover_cosine = 0.34 - 1e-6;  // so that exactly 0.34 will do, wherever the body lies

// For an open end. The neighbours, which may be null, are the blend edges met by the springs on either side.
bool illegal_blend_transition(ATT_BL_SEG const* segment, blend_end end, blend_edge const* edge,
                              blend_edge const* start_neighbour, blend_edge const* end_neighbour);

// A smooth edge is not rolled over unless the user asks: that end of the blend edge is marked for capping instead.
bool edge_rollon_possible(ATT_BL_SEG const* segment, blend_end end, blend_edge* edge);

// Whether the option names an edge that runs as the spring does at the contact, to better than this cosine. False for
// null, and where the spring is a point.
bool blend_transition_possible(bl_ent_list const* option, blend_int const* contact, double min_cosine);

}  // namespace qel
