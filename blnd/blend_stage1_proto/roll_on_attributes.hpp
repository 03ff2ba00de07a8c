// Where a blend face ends in a cross curve and the blend cannot simply stop, an entity-entity blend rolls on from it.
#pragma once

#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class ATTRIB_VAR_BLEND;
class ATT_BL_SEG;
class BODY;
class COEDGE;
class FACE;
class blend_edge;

// Makes such a blend for each cross curve of the face that needs one, and adds it to those that stage one has yet to
// make. With `remove`, a face that would roll on into the next blend of its sequence is removed instead, and `face`
// becomes null. Raises BL_END_TOO_CMPLX.
void maybe_make_new_attributes(FACE*& face, ATTRIB_FFBLEND* att, bool remove);

// At most one for any segment. Its first support is that of the contact on the given side; `neighbour` may be null.
void make_new_att(ATT_BL_SEG* segment, blend_edge* edge, blend_side side, bl_end_condition condition,
                  ATTRIB_FFBLEND* att, BODY* blank, blend_edge* neighbour);

// Whether there is an entity-entity blend of that kind. False for null.
bool supported_rollon_att(ATTRIB_FFBLEND* att);

// Whether a spring is, or would be, a point.
bool degenerate_blend_geometry(ATTRIB_FFBLEND* att);

// The largest or smallest radius on that side; 0 when the blend has no surface.
double var_extremum_radius(ATTRIB_VAR_BLEND* att, blend_side side, bool maximum);

// Whether a coedge that starts where `coedge` does lies in `second`, with its partner in `first`.
bool faces_have_edge_at_coedge(FACE const* first, FACE const* second, COEDGE* coedge);

// Whether the segment's ends lie on two faces that have no such edge.
bool allow_case_2(ATT_BL_SEG const* segment, COEDGE* coedge);

}  // namespace qel
