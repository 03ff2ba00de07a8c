// Making the faces of a reordered blend, once they are in the sheet, look like those of any other. Its springs on the
// faces of its own edge are cross edges of the pieces, so its supports are read back from the sheet.
#pragma once

#include <vector>

#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class COEDGE;
class FACE;
class blend_edge;
class face_face_int;
class support_face;

// Puts a bare pair of supports on the attribute's stack, and answers the left one.
support_face* push_bare_supports(ATTRIB_FFBLEND* att, FACE* left, FACE* right);

// The spring is the coedge before `given` on the left of the sequence, and the one after it on the right. If that is
// `stop`, it is whichever of the two lies on the blank, or else the point between them. Fills the support, and marks
// the spring for the later stages. False when the springs of the neighbours are not found.
bool add_geometry_and_atts(support_face* support, blend_side side, bool edge_reversed, COEDGE* given, COEDGE* stop,
                           bl_convexity convexity);

// The same crossing, as seen from the faces beyond the boundary.
face_face_int mirror_ffi(face_face_int const& crossing);

// Marks the faces as the blend's own.
void adopt_reordered_faces(ATTRIB_FFBLEND* att, blend_edge const* edge, std::vector<FACE*> faces);

}  // namespace qel
