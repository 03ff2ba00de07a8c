// Where the spring of a vertex blend cuts across both edges of its support's corner, the triangle that it cuts off
// becomes a face of the sheet, on the support's surface.
#pragma once

#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class BODY;
class COEDGE;
class FACE;
class segend;

// `spring` is the vertex blend's side after the section, and `leaving` the support's coedge that starts at the vertex.
// Afterwards `spring` is the stretch before the triangle. Null, with nothing changed, unless it crosses each edge once.
FACE* make_extra_vertex_face(COEDGE* spring, COEDGE* leaving, segend const& section, bl_continuity continuity,
                             BODY* sheet);

}  // namespace qel
