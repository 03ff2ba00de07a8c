// Chamfers whose surface has a ridge across it. A contact turns at once where the curvature of its support jumps, as it
// does between the flat and the rounded parts of a chamfer, and the section turns with it.
#pragma once

namespace qel {

class ENTITY_LIST;

// Splits these faces there, and adds the pieces: a face is smooth within, or nothing could be blended beside it.
void split_at_ridges(ENTITY_LIST& blend_faces);

}  // namespace qel
