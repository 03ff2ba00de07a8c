// The geometry of a constant round between any two faces: the spine is where their offsets meet, and the surface is
// what the ball sweeps along it.
#pragma once

#include "blnd/blend_util_geom/blend_geometry.hpp"

namespace qel {

class ATTRIB_CONST_ROUND;
class blend_spl_sur;
class rb_blend_spl_sur;
class segend;

// `given` may hold an analytic spine and springs, which are turned round in place if they run against the blend. The
// sections may be null. Null when there is no spine or no surface along it; raises BL_BLEND_TOO_BIG.
ffblend_geom_ptr make_rb_blend_geom(ATTRIB_CONST_ROUND* round, ffblend_geom* given, bool open_at_start,
                                    bool open_at_end, segend* start, segend* end);

// The box of one support face, worked out afresh; in a local operation, the region of that operation.
QELbox get_box(ATTRIB_CONST_ROUND* round, bool left);
double get_fitol(rb_blend_spl_sur const& blend);
// Where the surface must reach to hold a section.
double segend_v_param(segend const* section, bool at_start, blend_spl_sur const* blend);
// The stretch of a spring between two points of the blend surface. Empty unless the spring is a curve.
QELinterval bl_spring_param_range(point_cur const& spring, surface const& blend, QELpar_pos const& from,
                                  QELpar_pos const& to);

}  // namespace qel
