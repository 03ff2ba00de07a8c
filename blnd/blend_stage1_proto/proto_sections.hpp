// Describing the finished faces of a proto body as segments, with their sections and sides. No topology is changed.
#pragma once

#include <memory>
#include <span>

#include "blnd/blend_util_geom/sections.hpp"

namespace qel {

class BODY;
class support_entity;

// One segment for each blend face, in order along the blend; none for a null or empty body. With `remote`, stretches
// outside a support that need no cap are left out of the sides. With `keep_face`, each segment records its face.
ffsegment_chain make_ffsegment_from_body(ATTRIB_FFBLEND* att, ffblend_geom* geom, BODY* proto, support_entity* left,
                                         support_entity* right, bool remote, bool keep_face);

// Sorts them by the middle of each face's first spring. A face without one goes last.
void sort_faces_along_supports(std::span<FACE*> faces, support_entity const* left, support_entity const* right);

// Null when the face has no such end. The edge may be null. With `use_partners` the section names the coedges behind
// the face, as a neighbour would need them.
std::unique_ptr<segend> make_one_segend(FACE* face, bool at_start, support_entity const* left,
                                        support_entity const* right, EDGE* blended_edge, bool use_partners);

// From a cross segment and null, or from the left and right vertex segments of a pointy end. `coedge`, which may be
// null, is the one on the left spring next to that end.
std::unique_ptr<segend> segend_from_atts(ATT_BL_SEG const* first, ATT_BL_SEG const* second, bool at_start,
                                         COEDGE* coedge, EDGE* blended_edge, bool use_partners);

// The crossings in the order of the face's loop, so backwards on the left. Null when there are none.
std::unique_ptr<segside> make_segside(support_entity const* support, FACE* face, bool convex, bool remote);

}  // namespace qel
