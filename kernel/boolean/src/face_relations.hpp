// Where the faces of one body lie with respect to the other.
#pragma once

#include <array>

#include "kernel/base/vector.hpp"
#include "kernel/boolean/intersection_graph.hpp"

// What a body has on one side of a curve: nothing, the middle of a face, or a face bounded there by a coedge.
struct flank {
  FACE* face;
  COEDGE* coedge;
};
// To the left of the curve, and to its right.
using flanks = std::array<flank, 2>;

// At a point of a curve that lies on two bodies, the relation of each flank of each to the other body.
std::array<std::array<face_body_rel, 2>, 2> relations_across(QELposition const& point, QELunit_vector const& direction,
                                                             std::array<flanks, 2> const& bodies);

// Of a shell that does not pass through the faces of a body, or of another shell, though it may touch them.
face_body_rel shell_relation(SHELL const* shell, BODY const* body);
face_body_rel shell_relation(SHELL const* shell, SHELL const* other);
