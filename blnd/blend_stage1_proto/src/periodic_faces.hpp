// A blend on part of a closed curve, whose springs go right round without meeting any boundary.
#pragma once

namespace qel {

class blend_edge;
class support_face;

// Gives both springs contacts where they cross the faces at the two ends of the edge, and notes on the blend edge that
// its caps have no intercepts. Unless all four can be placed, none is. Raises BL_INTERNAL_ERR.
void handle_periodic_blfaces_for_nonperiodic_edges(blend_edge* edge, support_face* left, support_face* right);

}  // namespace qel
