// Rounds that can be written down at once: a cylinder between planes or along a cylinder, a torus round a common axis,
// and the sphere in which a variable round ends on a plane.
#pragma once

#include "blnd/blend_attrib/const_round.hpp"

namespace qel {

// Null in any other case. Both springs run with the spine. Between planes that are so nearly tangent that the round
// would lie within QELresabs of its edge, `reduced_tol` gets a resolution that tells them apart.
// Raises BL_SMOOTH_EDGE and BL_BLEND_FACES_INTSECT.
ffblend_geom_ptr find_ffblend_geometry_special_case(ATTRIB_CONST_ROUND& round, bool open_at_start, bool open_at_end,
                                                    segend* start, segend* end, opt_ref<QELbox const> region,
                                                    opt_ref<double> reduced_tol);

}  // namespace qel
