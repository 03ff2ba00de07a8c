// Walls that are all but tangent, as where a line and an arc of an outline meet that were written with a few decimals.
//
// Once a blend is wider than the arc's radius, it must go over into its neighbours there as on walls that are tangent.
// So the round walls are made tangent while the blends are made, and then put back. Where a blend comes to one, its
// edge is tolerant.
//
// Where the joint of two walls was listed, too, as with all edges of a body, its round would be narrower than anything
// can be made, and its chamfer may have no place. There the walls stay tangent.
#pragma once

#include <functional>

namespace qel {

class BODY;
class EDGE;
class ENTITY_LIST;

// Whether the walls of such a joint curve by more within the width of a chamfer than they bend at its edge. The sizes
// are those on the faces of its coedge and of the partner of that.
bool has_no_place_for_chamfer(EDGE const* joint, double size, double partner_size);

// Whether there are any at the corners between these, which can be made tangent.
bool lie_on_almost_tangent_walls(ENTITY_LIST const& blended);
// Whether one of these is also wider than such a wall's radius, or lies at the joint of two such walls.
bool need_tangent_walls(ENTITY_LIST const& blended);
void blend_on_tangent_walls(BODY* body, ENTITY_LIST const& blended,
                            std::function<void(ENTITY_LIST const&)> const& blend);

}  // namespace qel
