// Marking vertices for vertex blends, and setting back the edge blends that run into them to make room.
//
// The setters replace the vertex's blends. They raise BL_ON_SH_BNDRY for a vertex on the boundary of a sheet, and
// BL_SETBACK_TOO_LARGE when an edge is too short for its setbacks.
#pragma once

#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class COEDGE;
class VERTEX;

// A negative setback leaves the edges as they are. Raises BL_UNBL_VERTEX where just two edges meet smoothly.
void set_vblend(VERTEX* vertex, double bulge, double setback, bl_continuity continuity = slope_continuous,
                bl_v_property property = bl_v_unset);

// Works out a setback for each edge. With `bl_v_auto_linear` they may be too long.
void set_vblend_auto(VERTEX* vertex, double bulge, bl_continuity continuity = slope_continuous,
                     bl_v_property property = bl_v_unset, bl_v_auto_property auto_property = bl_v_auto_unset);

// The same with `bl_v_auto_linear`, which is also recorded on the attribute.
void set_vblend_autoblend(VERTEX* vertex, double bulge, bl_continuity continuity = slope_continuous,
                          bl_v_property property = bl_v_unset);

// The setback that clears one neighbouring blend. Both coedges start at the vertex; seen from outside, `other_coed` is
// the next one counter-clockwise when `ccw`, else clockwise.
double find_setback(COEDGE const* this_coed, COEDGE const* other_coed, bool ccw, ATTRIB_FFBLEND const* this_att,
                    double av_bl_size);

}  // namespace qel
