// The pairs of surfaces between which a constant chamfer is a plane, a cone or a simple ruled surface.
#pragma once

#include <optional>

#include "kernel/base/vector.hpp"

namespace qel {

class ATTRIB_CONST_CHAMFER;
class surface;

// What a surface of revolution turns about. A plane has only an axis, a sphere only a point, other kinds neither.
struct point_and_axis {
  std::optional<QELposition> point;
  std::optional<QELunit_vector> axis;
  bool plane_or_cylinder = false;
};

point_and_axis get_point_and_axis(surface const& sf);

// Whether its faces can be slid or turned along themselves together.
bool has_constant_section(ATTRIB_CONST_CHAMFER& chamfer);

// Whether its surface can be made without the extended interface. A ruled one can only on a cylinder, though those on
// tapering cones count as supported too.
bool has_standard_surface(ATTRIB_CONST_CHAMFER& chamfer);

// Whether it lies between a plane and a circular cone, and continues straight chamfers at both ends.
bool is_supported_ruled_surface(ATTRIB_CONST_CHAMFER* chamfer);

}  // namespace qel
