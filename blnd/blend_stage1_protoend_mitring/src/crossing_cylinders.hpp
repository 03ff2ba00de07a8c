// Two circular cylinders of one radius whose axes cross meet in two ellipses, which cross where the cylinders touch.
#pragma once

#include "kernel/intersect/surface_surface.hpp"

namespace qel {

bool cone_special_case(surface const* surf_a, surface const* surf_b);

// The shorter arc between two points of one ellipse. If two curves are wanted it is cut where the cylinders touch, and
// failing such a place the second record has no curve. Null when the points do not tell the ellipse.
surf_surf_list crossing_cylinder_arcs(cone const& a, cone const& b, QELposition const& start_pos,
                                      QELposition const& end_pos, int n_curves);

}  // namespace qel
