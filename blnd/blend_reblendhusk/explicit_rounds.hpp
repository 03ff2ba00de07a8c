// Declaring an existing face to be a constant round between two supports.
#pragma once

namespace qel {

class EDGE;
class FACE;
class QELposition;
class plane;

// Replaces any blend declared on the face. The radius is in the body's own coordinates. False, with nothing changed,
// when a face is missing, or is to rest on itself.
bool set_exp_const_round(FACE* face, FACE* left_face, FACE* right_face, double radius, bool convex,
                         plane const& mid_plane, bool open_at_start, bool open_at_end);

// Cuts an edge at a point of it, whose edge parameter is given. The edge keeps its start.
void split_edge(EDGE* edge, double param, QELposition const& position);

}  // namespace qel
