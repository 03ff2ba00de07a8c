// Vertices at which just two edge blends meet and no patch is wanted: their sheets are joined or, at a bi-blend vertex,
// one of them is carried on across the vertex until it meets the other.
#pragma once

#include <vector>

namespace qel {

class ATTRIB_VBLEND;
class BODY;
class EDGE;
class ENTITY_LIST;
class FACE;
class VERTEX;

// Answers the number of faces made, negated when they have been handed to an edge blend instead. Raises
// BL_BAD_ZERO_BL_ED.
int do_rollon_or_bi_blend_vertex(ATTRIB_VBLEND* att, BODY* sheet, ENTITY_LIST& del_list, std::vector<FACE*>& faces);

// A concave cusp does not count.
bool edge_concave_at_vertex(EDGE const* edge, VERTEX const* vertex);

}  // namespace qel
