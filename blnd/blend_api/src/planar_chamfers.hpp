// The chamfer of a straight edge between planes, where something else reaches into it, such as the rounded rim of an
// arch. No spring can follow its face there, but it is still just a cut with a plane.
#pragma once

namespace qel {

class BODY;
class ENTITY_LIST;

// Whether this is a single chamfer without stops, whose edge is convex and ends like a block's.
bool is_planar_chamfer(BODY const* body, ENTITY_LIST const& blended);
// Raises what a flat would.
void chamfer_with_plane(BODY* body, ENTITY_LIST const& blended);

}  // namespace qel
