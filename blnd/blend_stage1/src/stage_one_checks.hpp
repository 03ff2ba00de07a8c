// Checks and repairs of the blended edges before any sheet face is made.
#pragma once

#include <memory>

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_BLEND;
class BODY;
class EDGE;
class ENTITY_LIST;
class FACE;
class RenderingObject;
class VERTEX;
class blend1_data;
class blend_edge;
class blend_graph;
class blend_seq;

// Raises BL_ON_SH_BNDRY, BL_NON_MAN_EDVERT, BL_SMOOTH_EDGE or, with `same_face_test`, BL_ON_PROP_EDGE.
void check_blend_edge(EDGE* edge, bool same_face_test);

bool holdline_blend_sequence(ENTITY_LIST const& atts);

// Suspends all but the one blend from which a reordered sequence is built. Raises BL_CANNOT_REORDER.
void preprocess_reorder_sequence(blend_seq* seq, blend1_data& data, bool move_to_end);
// Loses the vertex's blend if it is a bi-blend.
void eradicate_bi_blend(VERTEX* vertex, ENTITY_LIST& atts);

// Whether the blend edge starts on the seam of a support that is closed but not periodic, and in which parameter.
bool sup_closed_seam(blend_edge* edge, blend_side side, bool& in_u);
// These split such a support in two, and rebuild the graph: for a sequence that goes all the way round it, and for a
// blend on its seam.
void fix_closed_non_periodic1(blend1_data& data, std::unique_ptr<blend_graph>& graph);
void fix_closed_non_periodic2(blend1_data& data, std::unique_ptr<blend_graph>& graph);

// Takes the face out of its shell's list and leaves it as it is.
void delink_face(FACE* face);

void show_sheet_body_and_ATT(RenderingObject* drawing, BODY* sheet, int index, ATTRIB_BLEND* att, bool show_radius);

}  // namespace qel
