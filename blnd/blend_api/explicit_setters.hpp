// Declaring that faces which a body already has are blends, so that their geometry can be worked out again.
//
// The declaration replaces any earlier one, follows the supports when they are split or merged, and is removed by
// `api_delete_exp_blends`. Sizes are in the body's own coordinates. `mid_plane` is a cross-section whose normal runs
// with the blend, which settles left and right. Each call fails with API_FAILED when the faces do not make a blend.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class ENTITY_LIST;
class FACE;
class OrvoOptions;
class plane;

// Also fails for a negative range.
outcome api_set_exp_const_chamfer(FACE* bl_face, FACE* left_face, FACE* right_face, double left_range,
                                  double right_range, bool convex, plane const& mid_plane,
                                  OrvoOptions* options = nullptr);

// One of the supports may be null. Also fails for a negative radius.
outcome api_set_exp_const_round(FACE* bl_face, FACE* left_face, FACE* right_face, double radius, bool convex,
                                plane const& mid_plane, bool open_at_start, bool open_at_end,
                                OrvoOptions* options = nullptr);

// A round on one support, given by the face's coedges at its start, at its end and along the support. The face is added
// to `blend_faces_found`. Also fails with API_EMPTY_ARRAY.
outcome api_set_exp_co_ro_fbl_att(ENTITY_LIST const& start_coeds, ENTITY_LIST const& end_coeds,
                                  ENTITY_LIST const& spring_coeds, bool support_on_left, double radius, double len_tol,
                                  ENTITY_LIST& blend_faces_found, OrvoOptions* options = nullptr);

// A round between two rows of supports, given by the face's coedges, each list in loop order. The face is cut wherever
// a support changes, and the pieces are added to `blend_faces_found`. Also fails with API_EMPTY_ARRAY.
outcome api_set_exp_co_ro_ffbl_att(ENTITY_LIST const& start_coeds, ENTITY_LIST const& end_coeds,
                                   ENTITY_LIST const& left_coeds, ENTITY_LIST const& right_coeds, double radius,
                                   double len_tol, ENTITY_LIST& blend_faces_found, OrvoOptions* options = nullptr);

}  // namespace qel
