// A convex edge that ends at a wall which is lower than its round, such as the side of a gusset or
// the rim of a flange.
//
// The ball would roll on over the wall. So the round is made on the part of the body on this side of the wall's plane
// or cylinder, and what it takes away there is cut off the body.
#pragma once

#include <functional>
#include <vector>

#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class EDGE;
class ENTITY_LIST;
class FACE;
class VERTEX;
class cone;

// A block that holds all of the body in front of a plane wall.
BODY* make_space_before(QELposition const& on_wall, QELunit_vector const& ahead, BODY const* body);
// All that lies behind the wall of a cylinder or cone.
BODY* make_core(cone const& wall, BODY const* body);

// Whether the wall at the end of a convex edge, which meets a face beside that in the wing, does not end there but goes
// on in another face that the blend runs into, as below an older chamfer.
bool wall_bends_beyond(EDGE const* wing, VERTEX const* vertex, EDGE const* edge);

struct low_wall {
  FACE* face;
  QELposition corner;     // where the edge ends
  FACE* below = nullptr;  // The wall may go on in that, as below an older chamfer.

  // Whether a ball has rolled on over the wall, and taken the corner away or all that was behind it.
  bool is_passed() const;
};

// The walls at the ends of a single edge.
std::vector<low_wall> low_walls_ending(ENTITY_LIST const& blended);
// The edge past which the ball comes to lie, half way along the blended one, as it finds no place on a face beside
// that; or null. It then rolls along that edge.
EDGE* find_edge_passed_by_ball(EDGE const* edge);
// Whether there is one for a single round on a straight convex edge. Nothing stops that at such a wall.
bool is_too_big_for_its_faces(ENTITY_LIST const& blended);
void blend_up_to_walls(BODY* body, ENTITY_LIST const& blended,
                       std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

// The same for a single round on the foot of a wall, where the ball rests on the far edge of a face and would roll on
// in front of a pier that is narrower than the ball. It is made on a copy where that is as large as need be.
bool fills_past_low_walls(ENTITY_LIST const& blended);
void fill_up_to_walls(BODY* body, ENTITY_LIST const& blended,
                      std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

}  // namespace qel
