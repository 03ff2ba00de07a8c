// Where the faces of one body lie with respect to the other.
#pragma once

#include <array>
#include <vector>

#include "kernel/base/vector.hpp"
#include "kernel/boolean/intersection_graph.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

// What a body has on one side of a curve: nothing, the middle of a face, or a face bounded there by a coedge.
struct flank {
  FACE* face;
  COEDGE* coedge;
};
// To the left of the curve, and to its right.
using flanks = std::array<flank, 2>;

// Whether two faces share one surface, facing the same way or opposite ways, and otherwise `face_body_unknown`. Planes
// count as one if they are where both faces are, though they part farther out.
face_body_rel coincidence_of(FACE const* own, FACE const* other);

// At a point of a curve that lies on two bodies, the relation of each flank of each to the other body.
std::array<std::array<face_body_rel, 2>, 2> relations_across(QELposition const& point, QELunit_vector const& direction,
                                                             std::array<flanks, 2> const& bodies);

// Places shells that do not pass through the faces of a body, or of another shell, though they may touch them.
class shell_locator {
 public:
  explicit shell_locator(ENTITY const* solid);
  face_body_rel relation_of(SHELL const* shell) const;

 private:
  std::vector<FACE*> faces_;
  solid_classifier classifier_;
};

}  // namespace qel
