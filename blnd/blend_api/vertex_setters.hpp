// Marking a vertex for the blend that joins the blends of its edges. Mark the edges first: these set their setbacks.
//
// The bulge says how full the face is: 0 is as flat as can be, 1 natural. Each fails for a bad bulge or vertex, and
// with BL_ON_SH_BNDRY on the free boundary of a sheet.
#pragma once

#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/errors.hpp"

namespace qel {

class VERTEX;

// One setback for all the edges, which the patch lengthens if it is too short; a negative one leaves theirs alone. The
// bulge is at most 2. Fails with BL_SETBACK_TOO_LARGE, and with BL_UNBL_VERTEX where just two edges meet smoothly.
outcome api_set_vblend(VERTEX* vertex, double bulge = 1.0, double setback = 0.0,
                       bl_continuity continuity = slope_continuous, bl_v_property property = bl_v_unset,
                       OrvoOptions* options = nullptr);

// Works the setbacks out from the sizes of the blends. Fails with BL_SETBACK_TOO_LARGE.
outcome api_set_vblend_auto(VERTEX* vertex, double bulge = 1.0, bl_continuity continuity = slope_continuous,
                            bl_v_property property = bl_v_unset, OrvoOptions* options = nullptr);

// The same, but keeps a setback that is longer than its edge, and takes a rolling ball where one fits, as between
// rounds of equal radii. Such a corner has no setbacks and no bulge.
outcome api_set_vblend_autoblend(VERTEX* vertex, double bulge = 1.0, bl_continuity continuity = slope_continuous,
                                 bl_v_property property = bl_v_unset, OrvoOptions* options = nullptr);

}  // namespace qel
