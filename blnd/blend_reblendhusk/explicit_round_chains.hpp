// Declaring a round face whose supports change along it: it is cut into pieces that each have one on either side.
#pragma once

namespace qel {

class ENTITY_LIST;

// The lists hold coedges of the blend face in loop order, so the left ones go from the end of the blend to its start.
// One side's may instead belong to its support. An end without coedges is open. Ends of springs that are level within
// `len_tol` are joined without cutting an edge. The pieces are added to `faces_found`. On failure the caller rolls
// back.
bool set_exp_co_ro_ffbl_att(ENTITY_LIST const& start_coeds, ENTITY_LIST const& end_coeds, ENTITY_LIST const& left_coeds,
                            ENTITY_LIST const& right_coeds, double radius, double len_tol, ENTITY_LIST& faces_found);

}  // namespace qel
