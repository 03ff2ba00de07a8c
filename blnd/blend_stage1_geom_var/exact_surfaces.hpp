// The variable-radius blends whose surface is a cone or a plane.
//
// Springs and spine have one parameter for one section: that of the defining curve, where they are lines.
#pragma once

#include "blnd/blend_util_geom/blend_geometry.hpp"

namespace qel {

class ATTRIB_VAR_BLEND;

// Null when the blend has to be marched. Its end slices must have been found.
ffblend_geom_ptr find_exact_geometry(ATTRIB_VAR_BLEND& att);

// The stretch of a curve from one of its points on to another, with a surface across the support along it. Without a
// curve, the point midway.
point_cur create_pc(curve const* path, surface const* support, QELposition const& p0, QELposition const& p1);

}  // namespace qel
