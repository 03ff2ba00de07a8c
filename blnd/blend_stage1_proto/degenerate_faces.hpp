// Proto faces that have collapsed, and faces on ruled surfaces that lack cross curves.
#pragma once

namespace qel {

class ATTRIB_FFBLEND;
class EDGE;
class FACE;
class QELposition;
class support_face;

// Tells that a support is too narrow, while `narrow_supports_show_by_a_collapsed_face`. True for a lens of two edges,
// one of whose springs has wholly left its face across a sharp edge; also for incomplete input. Raises BL_INTERNAL_ERR.
bool degenerate_face_unlikely_to_suceed_as_FFBLEND(FACE const* face, ATTRIB_FFBLEND const* att);

// Null when no edge passes through it.
EDGE* search_face_for_edge_containing_position(FACE const* face, QELposition const& position);

// Whether this is a chamfer's face on a ruled surface, with one loop and a curve on every edge. The supports are not
// used.
bool complete_face(FACE const* face, ATTRIB_FFBLEND const* att, support_face* = nullptr, support_face* = nullptr);

// No fix calls this. On a ruled surface, gives a line to each edge of the first loop that has no curve. Always answers
// 0; raises BL_INTERNAL_ERR.
int add_straight_cross_curves(FACE* face);

}  // namespace qel
