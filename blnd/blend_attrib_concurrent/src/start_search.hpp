// A place on the blended edge where the ball can rest, from which the march starts.
#pragma once

#include "kernel/base/box.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class EDGE;
class FACE;
class blend_definition;

struct ball_contact {
  QELposition point;
  FACE* face = nullptr;
  EDGE* edge = nullptr;  // Where the ball rests on an edge of the face instead.
  // The contact has left its face where nothing can take over from it.
  bool off_face = false;
  QELpar_pos uv;
  QELpar_box range;          // of the surface, over the face
  QELunit_vector normal;     // outwards
  QELunit_vector into_face;  // across the blended edge

  bool on_face() const { return !edge && !off_face; }
};

struct resting_ball {
  QELposition centre;
  QELvector along;  // the blend
  ball_contact contact[2];
  bool convex = false;
  bool valid = true;
  int first_exit = -1;  // The pass in which a contact first left its face.
};

// Of several places along the edge, the one where the ball rests on the edge's own faces, or the nearest to that.
// Invalid when there is none. Raises BL_INTERNAL_ERR for a radius that varies.
resting_ball find_resting_ball(EDGE* edge, blend_definition const& definition);

}  // namespace qel
