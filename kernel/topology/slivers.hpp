// Faces without width: one loop, in which two edges run side by side and any others are of no length.
#pragma once

namespace qel {

class ENTITY_LIST;
class FACE;
class TEDGE;

// Lists those of the faces that are slivers to within the tolerance.
void detect_sliver_faces(ENTITY_LIST const& faces, ENTITY_LIST& slivers, double tolerance);

// Removes a sliver, so that the faces on its two sides meet in one tolerant edge. Null, changing nothing, unless it has
// two edges with curves and a face beyond each.
TEDGE* replace_face_with_tedge(FACE* sliver);

// Cuts off where a face has no width beside one of its corners: one edge there runs along the next, to within the
// tolerance, up to its own end. A piece of that next edge takes its place. False if there is no such corner.
bool cut_off_spikes(FACE* face, double tolerance);

// Parts a face with one loop where it has no width between two straight edges that do not meet, to within the
// tolerance. One edge is left there, between the faces beyond those two. False if there is no such place.
bool cut_through_waists(FACE* face, double tolerance);

}  // namespace qel
