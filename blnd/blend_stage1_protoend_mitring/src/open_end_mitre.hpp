// The mitre of the option `bl_cap_mitre`: each open end is capped against the faces of the other.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class BODY;
class VERTEX;
class cap_open_faces;
class mitre_open_end;

// Raises BL_MITRE_AWRY unless the two sheets end up stitched together.
void form_open_end_mitre(VERTEX* vertex, BODY* sheet);

// Caps the end, setting out from one side. False when no cap was imprinted.
bool do_cap_mitre(mitre_open_end& end, blend_side side, cap_open_faces& other_faces, BODY* sheet, BODY* blank);

}  // namespace qel
