#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_attrib_concurrent/src/start_search.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Puts one side of the first slice on the face or edge where its ball rests.
std::unique_ptr<support_entity> rest_on(ATTRIB_BLEND* blend, march_record& march, resting_ball const& ball, int side) {
  ball_contact const& contact = ball.contact[side];
  blend_slice& slice = *march.first_slice;
  if (contact.edge) {
    auto support = std::make_unique<support_edge>(blend, contact.edge);
    QELinterval const range = contact.edge->param_range();
    march.support_curve[side] = std::make_unique<BOUNDED_CURVE>(support->crv(), range);
    slice.support_type[side] = support_is_edge;
    CVEC& at = slice.cvec[side].emplace(march.support_curve[side].get(), support->crv()->param(contact.point));
    at.overwrite(at.base_t());
    support->direction = at.Pt() % ball.along > 0.0 ? edge_runs_along : edge_runs_against;
    slice.containment[side] = range >> at.t() ? point_inside_face : point_outside_face;
    return support;
  }
  auto support = std::make_unique<support_face>(blend, contact.face);
  march.support_surface[side] = BSF_make_bounded_surface(support->sf(), contact.range);
  slice.support_type[side] = support_is_face;
  slice.svec[side].emplace(march.support_surface[side].get(), contact.uv);
  slice.rev_offset[side] = ball.convex;
  slice.off_face[side] = contact.off_face;
  point_face_containment const where = point_in_face(contact.point, contact.face, NULL_REF, contact.uv);
  bool const on_boundary = where == point_boundary_face && !contact.off_face;
  slice.containment[side] = on_boundary ? point_inside_face : where;
  return support;
}

}  // namespace

bool ATTRIB_CONC_BLEND::find_start_point() {
  EDGE* const edge = entity_cast<EDGE>(owner());
  if (!edge || !definition_) sys_error(BL_INTERNAL_ERR);
  definition_->state = edge->periodic() ? blend_definition::edge_is_periodic
                       : edge->closed() ? blend_definition::edge_is_closed
                                        : blend_definition::chain_unclassified;
  resting_ball const ball = find_resting_ball(edge, *definition_);
  if (!ball.valid) return false;

  march_record& march = begin_march();
  march.convexity = ball.convex ? blend_is_convex : blend_is_concave;
  march.first_slice = new blend_slice(&march);
  blend_slice& slice = *march.first_slice;
  slice.spine_pos = ball.centre;
  for (slice_derivs& derivs : slice.derivs) derivs.spine_dir = ball.along;
  march.supports = rest_on(this, march, ball, 0);
  march.supports->set_next(rest_on(this, march, ball, 1));
  slice.data_set = true;
  if (!slice.iterate_slice() || !slice.eval_derivs(2)) return false;
  march.march_state = march_started;
  check_if_analaytic_surface();
  return true;
}

}  // namespace qel
