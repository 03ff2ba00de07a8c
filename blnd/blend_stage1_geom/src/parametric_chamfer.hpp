// The geometry of a chamfer between any two surfaces, borrowed from a variable-radius blend.
#pragma once

#include "blnd/blend_attrib/const_chamfer.hpp"

namespace qel {

ffblend_geom_ptr find_parametric_chamfer_geometry(ATTRIB_CONST_CHAMFER* chamfer, bool open_at_start, bool open_at_end,
                                                  segend* start, segend* end, opt_ref<QELbox const> region);

}  // namespace qel
