// The curves that run across a blend from one contact to the other.
#pragma once

#include <memory>

#include "kernel/base/box.hpp"
#include "kernel/base/opt_ref.hpp"

namespace qel {

class curve;
class ellipse;
class ffblend_geom;
class segend;
class surf_surf_int;
class surface;

// Ties the section to the geometry and, where the blend surface needs one, gives the section and its cross coedge a
// pcurve on it: from left to right or, with `rev`, from right to left. Raises BL_NO_X_CURVE.
void make_cross_pcurve(segend* section, ffblend_geom* geom, bool rev);

// The branch of the surfaces' intersection that passes through p0 and p1; of several, the one that heads most directly
// to and from `pnt` there. Raises BL_NO_X_CURVE.
std::unique_ptr<surf_surf_int> find_cross_curve(surface const& first, surface const& second, QELposition const& p0,
                                                QELposition const& p1, QELposition const& pnt, QELbox const& box);

// The arc inside the box that is nearest the position; it may run past the end of the ellipse's range.
QELinterval box_ellipse(ellipse const& cur, QELbox const& box, QELposition const& near_pos);

// Into the range of a periodic curve. `at_start`, where given, chooses the end of the range for a point on the seam.
double bring_to_range(double t, curve const* cur, opt_ref<bool const> at_start = NULL_REF);

}  // namespace qel
