// Whether a blend that is made after others can still rest on the faces of its edge.
//
// Another blend may have used such a face up, and lie on that side of the edge now. One of the other convexity will do
// for a support. One of the same convexity lies where the later ball would have to go, so that no such ball fits. A
// chamfer is measured on the faces themselves, and has no place beside either.
#pragma once

#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class EDGE;
class ENTITY;
class ENTITY_LIST;

class resting_places {
 public:
  // Made before the other blends are. It only knows of blends on edges.
  explicit resting_places(ENTITY const* blended);
  // Whether another blend has taken them all along what is left of the edge.
  bool are_taken(ENTITY_LIST const& pieces) const;

 private:
  bool are_taken(EDGE const* piece) const;

  double size_ = 0.0;
  bool convex_ = false;
  bool is_chamfer_ = false;
  left_and_right<QELposition> beside_;  // On the two faces, near the middle of the edge.
};

// Whether the marked blend touches a surface beyond the face of its edge.
bool outgrows_a_face(EDGE const* edge);

}  // namespace qel
