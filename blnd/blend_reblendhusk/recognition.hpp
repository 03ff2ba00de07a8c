// Finding the faces of a body that are rounds of constant radius. Each is left with a declaration of what it is, which
// says where it runs on into its neighbours. No geometry changes.
#pragma once

#include <vector>

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;

// Gives the number of rounds found. `tol` is a share of a radius.
int test_all_blend_faces(BODY* body, double tol);

// The same for some faces of one body. It also follows a round from them onto neighbouring spline faces that are too
// irregular to be recognised alone. Gives the chains found, and 0, with nothing changed, for faces of several bodies or
// beside an open boundary.
int test_for_blend_faces(ENTITY_LIST const& faces, std::vector<ENTITY_LIST>& sequences, double tol,
                         bool merge_edges = false);

}  // namespace qel
