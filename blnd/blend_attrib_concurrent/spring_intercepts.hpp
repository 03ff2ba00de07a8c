// Where the springs of a concurrent blend cross the edges of its supports, or leave them.
#pragma once

#include <list>

#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "kernel/base/param.hpp"

namespace qel {

class COEDGE;

struct spring_intercept {
  // What was crossed: an edge of a face, while the other spring is on a face or on an edge; or a support edge.
  enum crossing_kind { not_found = 0, on_face_beside_face = 1, on_face_beside_edge = 2, on_edge = 3 };
  enum crossing_class {
    unclassified = 0,
    closed_by_cap = 1,  // The blend ends soon after, at one that was made for that purpose.
    made_at_cap = 2,
    first_of_two = 3,  // The spring leaves its face here, and comes back at the second.
    second_of_two = 4,
    cap_without_extent = 5,
    at_smooth_edge = 6,
    at_smooth_seam = 7,
    at_pointy_end = 8,
    beyond_edge = 9  // The spring passes the continuation of the edge, and the blend ends at the face beyond.
  };

  crossing_kind kind = not_found;
  // The place along the march that an ordering has given it.
  int order = 0;
  // Where the two springs are, on this side and on the other: on a face support or an edge support.
  QELpar_pos this_uv;
  QELpar_pos other_uv;
  double this_s = 0.0;
  double other_s = 0.0;
  QELposition pos;
  // The coedge of the face that is crossed, and its parameter there.
  COEDGE* coedge = nullptr;
  double coedge_par = 0.0;
  // The march has passed it, or need not stop there.
  bool processed = false;
  int edge_class = unclassified;
  cb_edge_support_relation relation = esr_invalid;
};

// Addresses stay good while others are added and removed.
using spring_intercept_list = std::list<spring_intercept>;

}  // namespace qel
