// On which side of a face's boundary a curve arrives at a point of it, and on which it goes on.
#pragma once

namespace qel {

class curve;
class face_face_int;

// Sets the containments and the tangency from the crossing's coedges and parameters. Only the neighbourhood of the
// point is looked at, so the face may be unfinished and the curve may end there.
void classify_crossing(face_face_int& crossing, curve const& path);

}  // namespace qel
