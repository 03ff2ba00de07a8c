// Two repairs to a blend face that is the second face of an internal state, once the capping curve is chosen.
#pragma once

#include "blnd/blend_stage1_protoend_capping/internal_intersections.hpp"

namespace qel {

// If the curve gives out before it meets the boundary of the first face, extends it, and the blend surface with it. The
// crossings of both faces are then made afresh, and the chosen start is forgotten.
void cap_extend_run_off_curve(capping_curve& chosen, cap_step_face& first, cap_step_face& blend, QELbox const& box);

// Gives this tolerance to the face's tolerant vertices that lie within it of the point.
void cap_raise_vertex_tolerances(FACE const* face, QELposition const& point, double tolerance);

}  // namespace qel
