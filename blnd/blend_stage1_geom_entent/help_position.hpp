// Working out what a caller may leave unsaid of a blend between two faces.
#pragma once

#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class ATT_BL_ENT_ENT;
class EDGE;
class FACE;
class support_face;

// Whether the ball between the faces is inside the material. Never unknown; convex where nothing tells.
bl_convexity get_ff_bl_convexity(FACE* first, FACE* second, double radius);

// A place of the ball, once the blend has its convexity: from an edge that the faces share, or else from their nearest
// vertices. Raises TVX_ENT_WITH_NO_VERTS or TVX_HLP_PT_CALC_FAILED.
QELposition get_help_position(ATT_BL_ENT_ENT& blend, double radius, support_face* first, support_face* second);

// The first edge, in the order of the first face's loops, with the second face on its other side; null if there is
// none.
EDGE* find_common_edge(FACE const* first, FACE const* second);

}  // namespace qel
