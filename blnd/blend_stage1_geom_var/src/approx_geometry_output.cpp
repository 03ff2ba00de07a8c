/*
 * Both overloads ignore the geometry passed and only hand their own name to not_built_yet.
 */
#include "blnd/blend_stage1_geom_var/approx_geometry_output.hpp"

#include "kernel/base/errors.hpp"

namespace qel {

void write_approx_geometry(surface const*) { not_built_yet("write_approx_geometry"); }
void write_approx_geometry(curve const*) { not_built_yet("write_approx_geometry"); }

}  // namespace qel
