// The test by which a plain face is recognised as a round of constant radius.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ENTITY_LIST;
class FACE;

// Declares the face to be a round on the supports that it finds, and tells whether the face is one: it may be, and get
// no declaration, when its supports cannot be told apart. `tol` is a share of a curvature. `smooth_edges` gets the
// edges along which the face runs smoothly into its neighbours, whatever the answer. Raises API_FAILED for an edge
// whose curve does not return to its only vertex.
bool test_const_round_face(FACE* face, double tol, opt_ref<ENTITY_LIST> smooth_edges = NULL_REF);

}  // namespace qel
