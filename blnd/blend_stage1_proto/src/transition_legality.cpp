#include "blnd/blend_stage1_proto/transition_legality.hpp"

#include "blnd/blend_stage1/vertex_walks.hpp"
#include "blnd/blend_stage1_support/support_entity.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

bool illegal_blend_transition(ATT_BL_SEG const*, bool, blend_edge const*, blend_edge const*, blend_edge const*) {
  not_built_yet("illegal_blend_transition");
}

bool edge_rollon_possible(ATT_BL_SEG const*, bool, blend_edge const*) { not_built_yet("edge_rollon_possible"); }

bool blend_transition_possible(bl_ent_list const* option, blend_int const* contact, double min_cosine) {
  auto const* edge = option ? entity_cast<EDGE>(option->entity) : nullptr;
  support_entity const* support = contact ? contact->support() : nullptr;
  if (!edge || !edge->coedge() || !support || !support->point_curve || !support->point_curve->cur()) return false;
  COEDGE const* coedge = edge->coedge()->face() == support->entity ? edge->coedge() : edge->coedge()->partner();
  if (!coedge) return false;
  double const cosine = dot(support->point_curve->eval_tangent(contact->param()),
                            coedge_param_dir(coedge, by_sense_of(coedge, option->par.t())));
  return (support->reversed ? -cosine : cosine) > min_cosine;
}
