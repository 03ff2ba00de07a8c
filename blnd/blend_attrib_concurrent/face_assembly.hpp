// The geometry of a blend's face, from the whole of its march.
#pragma once

#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_attrib_concurrent/marched_curves.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"

namespace qel {

// Takes over the curves and the surface that the march has found, fitting the curves if there are none yet. The
// contacts of both supports move from the v of the slices to the parameters of the springs. Raises BL_INTERNAL_ERR.
marched_surface assemble_surface(march_record& march);

// The same for those who ask the blend for its spine and springs.
ffblend_geom_ptr ffblend_geom_of(march_record const& march, marched_surface const& made);

}  // namespace qel
