/*
 * Judges whether a blend may go on over an edge by comparing the direction of its spring with that
 * of the edge. Both public tests at a segment's end come down to `blend_transition_possible`, each
 * with its own least cosine. They differ in what they do before that: one looks at the neighbours
 * in the blend graph, the other at smooth edges, where it may also change the end caps.
 */
#include "blnd/blend_stage1_proto/src/transition_legality.hpp"

#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/proto_pass.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr double min_rollon_cosine = 0.15;  // An edge may turn from the spring by about 81 degrees.

bool at_sequence_end(ATT_BL_SEG const* segment, blend_edge const* edge) {
  return segment->start()->support()->reversed == edge->sense;
}

bool is_smooth_at(EDGE* edge, double t) {
  EDGE_cvty const convexity = edge->get_convexity();
  return convexity == edge_cvty_unknown ? bl_edge_param_smooth(edge, t) : convexity == edge_cvty_tangent;
}

// Both sides of the joint are marked, so that they agree: for `at_end`, this edge's end cap and
// the start cap of the neighbour there.
void ask_for_two_face_caps(blend_edge* edge, blend_end end) {
  (end == at_end ? edge->end_endcap : edge->start_endcap) = bl_endcap_two_face;
  if (blend_edge* beyond = edge->neighbour(end))
    (end == at_end ? beyond->start_endcap : beyond->end_endcap) = bl_endcap_two_face;
}

// The spring's tangent is turned round if the support is reversed, so that opposite directions
// fail. An edge at 75 degrees to the spring has a cosine of about 0.26, which passes
// `min_rollon_cosine` but not `min_takeover_cosine`.
bool edge_blend_transition_possible(bl_ent_list const& option, blend_int const& contact, COEDGE const* coedge,
                                    double min_cosine) {
  support_entity const* support = contact.support();
  double const cosine = dot(support->point_curve->eval_tangent(contact.param()),
                            coedge_param_dir(coedge, by_sense_of(coedge, option.par.t())));
  return (support->reversed ? -cosine : cosine) > min_cosine;
}

}  // namespace

bool illegal_blend_transition(ATT_BL_SEG const* segment, blend_end end, blend_edge const* edge,
                              blend_edge const* start_neighbour, blend_edge const* end_neighbour) {
  blend_edge const* neighbour = end == at_start ? start_neighbour : end_neighbour;
  if (!segment || !edge || !neighbour || neighbour == edge) return false;
  // A neighbour that itself has a further neighbour at this end raises no objection.
  if (neighbour->neighbour(at_sequence_end(segment, edge) ? at_end : at_start)) return false;
  blend_int const* contact = segment->contact(end);
  // A spring without any option is illegal too, as a null option makes the transition impossible.
  return has_spring_curve(contact) && !blend_transition_possible(segment->next_ent(end), contact, min_takeover_cosine);
}

bool edge_rollon_possible(ATT_BL_SEG const* segment, blend_end end, blend_edge* edge) {
  if (!segment || !edge) return false;
  blend_int const* contact = segment->contact(end);
  if (!contact->support() || !has_spring_curve(contact)) return true;
  bl_ent_list const* option = segment->next_ent(end);
  EDGE* rolled_over = option ? entity_cast<EDGE>(option->entity) : nullptr;
  // Just the first option is looked at, and it has to be an edge.
  if (!rolled_over) return false;
  if (is_smooth_at(rolled_over, option->par.t()) && !find_rollon_inst_attrib(rolled_over, contact->point())) {
    ask_for_two_face_caps(edge, at_sequence_end(segment, edge) ? at_end : at_start);
    return false;
  }
  return blend_transition_possible(option, contact, min_rollon_cosine);
}

bool blend_transition_possible(bl_ent_list const* option, blend_int const* contact, double min_cosine) {
  auto const* edge = option ? entity_cast<EDGE>(option->entity) : nullptr;
  support_entity const* support = contact ? contact->support() : nullptr;
  if (!edge || !edge->coedge() || !support || !support->point_curve || !support->point_curve->cur()) return false;
  // The coedge on the support's face gives the edge its direction. If the first coedge is not on
  // that face, its partner is used, and without a partner the answer is no.
  COEDGE const* coedge = edge->coedge()->face() == support->entity ? edge->coedge() : edge->coedge()->partner();
  return coedge && edge_blend_transition_possible(*option, *contact, coedge, min_cosine);
}

}  // namespace qel
