// Tells the intersection graph what stays and what goes.
//
// Along a spring the sheet stays, and the blank's face that runs the same way goes. That spreads along the graph as far
// as the next branch. Elsewhere the convexity of the blend that is crossed decides.
#pragma once

namespace qel {

class BODY;
class ENTITY_LIST;
class WIRE;

// Wires of which nothing can be said are deleted. Raises BL_GEOM_TOO_CMPLX for a graph that is not fully linked.
void fix_blend_containments(BODY* graph);

// Settles all these graph edges and empties the list, if any of them lies inside a convex or concave blend face.
bool fix_containments_for_edges(ENTITY_LIST& edges);

// The wire must be unlinked from its body already.
void delete_clean_wire(WIRE* wire);

}  // namespace qel
