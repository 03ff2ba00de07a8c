// Chamfering a vertex that has at most two edges, such as the apex of a cone or the point where a torus meets its axis.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class BODY;
class EDGE;
class FACE;
class VERTEX;
class plane;

// Either edge may be null. At a vertex with edges a negative `offset1` fills the corner; at an apex the face decides.
// Failures are answered, and the caller rolls back.
outcome chamfer_conical_vertex(VERTEX* vertex, double offset1, double offset2, EDGE* edge1, EDGE* edge2, bool straight);

// `face` if the body still has it, else the body's first face in the plane, else null. Either may be null.
FACE* find_chamf_face(BODY const* body, plane const* flat, FACE const* face);

}  // namespace qel
