// Two circular cylinders of one radius whose axes cross meet in two ellipses, which cross where the cylinders touch.
#pragma once

#include "kernel/intersect/surface_surface.hpp"

namespace qel {

// Of one radius, with axes that are not parallel.
bool are_equal_cylinders_askew(surface const* surf_a, surface const* surf_b);
// The same, with axes that cross.
bool cone_special_case(surface const* surf_a, surface const* surf_b);

// The shorter arc between two points of one ellipse. If two curves are wanted it is cut where the cylinders touch, and
// failing such a place the second record has no curve. Null when the points do not tell the ellipse.
surf_surf_list crossing_cylinder_arcs(cone const& a, cone const& b, QELposition const& start_pos,
                                      QELposition const& end_pos, int n_curves);

// The same where the axes pass each other so closely that the cylinders seem to touch. The two branches then part
// there, each turning a tight corner, and one that ends on the line along which a cylinder is tangent to its support
// does so beside the ellipses. Null if the points are not on one branch, or the axes cross or are farther apart.
surf_surf_list nearly_crossing_cylinder_arc(cone const& a, cone const& b, QELposition const& start_pos,
                                            QELposition const& end_pos);

}  // namespace qel
