// Extension of curves and surfaces. The old parametrisation is always kept, and other copies are not changed.
#pragma once

#include <memory>

#include "kernel/base/param.hpp"

namespace qel {

class curve;
class spl_sur;
class spline;
class surface;

// These grow limits first and then the definition, and return the range reached, which may fall short. They never
// shrink anything, leave periodic directions alone, and ignore an infinite end where the definition has a finite one.
// A curve on surfaces stays on them, extending its copies of them as it needs.
QELinterval extend_curve(curve& extended, QELinterval const& wanted);
QELpar_box extend_surface(surface& extended, QELpar_box const& wanted);

// Changes the definition itself, for all who share it.
QELpar_box extend_spl_sur(spl_sur& extended, QELpar_box const& wanted);

// A new spline, grown by about this length on each open side. Null if the surface is no spline.
std::unique_ptr<spline> extend_spline(surface const& original, double length);

}  // namespace qel
