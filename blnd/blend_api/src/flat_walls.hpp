// Flat walls in several faces that bend by next to nothing against each other, as where the corners of an imported
// block were rounded to a few decimals, and a diagonal divides each side.
//
// Such a wall is one to a blend. So its faces are laid in one plane while the blends are made, and are then put back.
// Where a blend comes to one that had to be moved, its edge is tolerant.
#pragma once

#include <functional>

namespace qel {

class BODY;
class EDGE;
class ENTITY_LIST;

// Whether the edge lies within such a wall: it has no blend, and the planes beside it are hardly more than one.
bool is_slight_bend(EDGE const* edge);

// Whether such an edge ends where the blends come to an end or to a corner.
bool come_to_bends_of_flat_walls(ENTITY_LIST const& blended);
// Whether one of the blends may run on to such an edge past its own end, as over an older blend there.
bool end_near_bends_of_flat_walls(ENTITY_LIST const& blended);
// Whether there are any at the ends of these edges.
bool lie_on_walls_all_but_flat(ENTITY_LIST const& blended);

// Which of its faces a wall is laid level with, unless older blends are tangent to another one. Where they are off by a
// step, a blend may have to begin on the one farthest in, or its ends would cross the edges of that.
enum class wall_level { of_most_blends, farthest_in };
void blend_on_flat_walls(BODY* body, ENTITY_LIST const& blended, std::function<void()> const& blend,
                         wall_level level = wall_level::of_most_blends);

}  // namespace qel
