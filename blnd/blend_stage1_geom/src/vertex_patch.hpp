// The n-sided spline surface of a vertex blend: one side for each cross section and one for each spring.
#pragma once

#include <memory>

namespace qel {

class VBL_SURF;
class pcurve;
class spline;
class surface;
class vsegend;

// Leaves in the chain the pcurve of each side on the surface. Null when the surface cannot be made; with the option
// `vbl_check`, raises BL_BAD_VBL_BNDRY for a faulty spring or surface.
std::unique_ptr<surface> make_vertex_spline_surface(vsegend* chain, double fullness);

// Runs anticlockwise along a side of the domain from t0 to t1 or, if t1 is the lower, from -t0 to -t1.
std::unique_ptr<pcurve> make_vbl_pcurve(int side, VBL_SURF const& patch, spline const& sf, double t0, double t1);

}  // namespace qel
