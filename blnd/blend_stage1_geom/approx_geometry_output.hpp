// Writing the B-spline approximations of blend geometry to numbered files, for inspection.
//
// The files are apxgeom1.orx and so on, in the current directory. Each holds one edge or face. Geometry without a
// B-spline is only reported. Callers look at the option output_tvk_vr_blend_geom first.
#pragma once

namespace qel {

class bs3_curve_def;
class bs3_surf_def;
class curve;
class surface;

void write_approx_geometry(surface const* sf);
void write_approx_geometry(curve const* cur);
// Null is ignored.
void write_bs3curv_geometry(bs3_curve_def const* shape);
void write_bs3surf_geometry(bs3_surf_def const* shape);

}  // namespace qel
