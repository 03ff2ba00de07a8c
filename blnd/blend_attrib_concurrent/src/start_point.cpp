/*
 * Sets up the first slice of a march from a ball resting against both sides of the blended edge.
 * The ball supplies the centre, the spine direction and two contacts, and rest_on turns each
 * contact into a support and a containment. The slice is then iterated and its derivatives
 * evaluated. The march's first slice must exist before rest_on is called, since that writes into
 * it.
 */
#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_attrib_concurrent/src/first_slice.hpp"
#include "blnd/blend_attrib_concurrent/src/start_search.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

void rest_on(ATTRIB_BLEND* blend, march_record& march, resting_ball const& ball, int side) {
  ball_contact const& contact = ball.contact[side];
  blend_slice& slice = *march.first_slice;
  // A contact with an edge takes precedence over one with a face, and is inside when its parameter
  // lies in the edge's range.
  if (contact.edge) {
    rest_on_edge(blend, march, side, contact.edge, contact.point);
    slice.containment[side] =
        contact.edge->param_range() >> slice.get_esupp_t(side) ? point_inside_face : point_outside_face;
    return;
  }
  rest_on_face(blend, march, side, contact.face, contact.uv);
  slice.off_face[side] = contact.off_face;
  point_face_containment const where = point_in_face(contact.point, contact.face, NULL_REF, contact.uv);
  // A start on the boundary counts as inside, unless the contact is marked as off the face.
  bool const on_boundary = where == point_boundary_face && !contact.off_face;
  slice.containment[side] = on_boundary ? point_inside_face : where;
}

}  // namespace

bool ATTRIB_CONC_BLEND::find_start_point() {
  EDGE* const edge = entity_cast<EDGE>(owner());
  if (!edge || !definition_) sys_error(BL_INTERNAL_ERR);
  definition_->state = edge->periodic() ? blend_definition::edge_is_periodic
                       : edge->closed() ? blend_definition::edge_is_closed
                                        : blend_definition::chain_unclassified;
  resting_ball const ball = find_resting_ball(edge, *definition_);
  // Returning here leaves no march begun.
  if (!ball.valid) return false;

  march_record& march = begin_march();
  march.convexity = ball.convex ? blend_is_convex : blend_is_concave;
  march.may_roll_onto_edges = how_ == bl_how_roll_on;
  march.first_slice = new blend_slice(&march);
  blend_slice& slice = *march.first_slice;
  slice.spine_pos = ball.centre;
  for (slice_derivs& derivs : slice.derivs) derivs.spine_dir = ball.along;
  for (int const side : {0, 1}) rest_on(this, march, ball, side);
  slice.data_set = true;
  bool const moves = slice.iterate_slice() && slice.eval_derivs(2);
  check_if_analaytic_surface();
  // A failed iteration is accepted only for a march that turns on the spot.
  if (!moves && !march.turns_on_the_spot()) return false;
  march.march_state = march_started;
  return true;
}

}  // namespace qel
