// The exact cross-section of a round at a joint: a circle of its radius, whose centre lies on the offsets of what it
// rests on. The radius is signed: a positive one puts the centre inside the material.
//
// Parameter 0 of the circle is half way between the two contacts.
#pragma once

#include <optional>

#include "kernel/geometry/analytic_curves.hpp"

namespace qel {

class COEDGE;
class FACE;

struct circle_through_edge {
  ellipse circle;
  QELposition edge_pos;
  QELposition left_pos;  // the contacts with the two faces
  QELposition right_pos;
};

// The section between two faces that meets an edge near one end of the coedge. Without an edge it passes through the
// start of `face_coedge`, which in either case says where to begin.
std::optional<circle_through_edge> cir_from_offset_faces_thru_edge(COEDGE const* edge_coedge, bool at_coedge_start,
                                                                   COEDGE const* face_coedge, FACE const* left,
                                                                   FACE const* right, double radius);

struct circle_at_smooth_edge {
  ellipse circle;
  QELposition face_pos;  // the contact with the face
  QELposition edge_pos;  // and with the surface on one side of the edge, at a point of the edge
};

enum class edge_side { either, own_face, partner_face };

// The section that touches the face of one coedge, and the surface along a smooth edge near the start of the other.
std::optional<circle_at_smooth_edge> cir_from_offset_face_and_sm_edge(COEDGE const* face_coedge,
                                                                      COEDGE const* edge_coedge, double radius,
                                                                      double tol, edge_side side = edge_side::either);

}  // namespace qel
