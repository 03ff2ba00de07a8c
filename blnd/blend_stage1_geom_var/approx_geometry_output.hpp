// Writing the B-spline approximations of blend geometry to numbered files, for inspection.
#pragma once

namespace qel {

class curve;
class surface;

void write_approx_geometry(surface const* sf);
void write_approx_geometry(curve const* cur);

}  // namespace qel
