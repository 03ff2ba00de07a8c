// Whether the cross edges at which two blends meet end to end may be stitched. Any segment here may be null.
#pragma once

#include "blnd/blend_util_geom/contact_side.hpp"

namespace qel {

class ATT_BL_SEG;
class FACE;
class blend_int;

// Whether the contacts lie on one entity, or on two between which the blend can roll there.
bool stitchable_ends(blend_int const* p, contact_side p_side, blend_int const* q, contact_side q_side);

// Whether two cross segments that run in opposite directions are so at both ends.
bool stitchable_coedges(ATT_BL_SEG const* a, ATT_BL_SEG const* b);

// Whether the face lies beyond the edge, or round the vertex, that the spring crosses at the contact.
bool face_rollon_pt(blend_int const* contact, contact_side side, FACE const* face);

// Whether the gap between them is one that nearly tangent faces explain, so that a tolerant edge may close it.
bool near_tangent_mates(ATT_BL_SEG const* a, ATT_BL_SEG const* b);
bool near_tangent_biblend(ATT_BL_SEG const* a, ATT_BL_SEG const* b, bool known_stitchable);
// Whether the blend rolls over a boundary at the segment that is only nearly tangent.
bool near_tangent_junction(ATT_BL_SEG const* segment);

}  // namespace qel
