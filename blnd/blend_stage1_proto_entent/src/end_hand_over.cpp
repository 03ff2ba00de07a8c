/*
 * Hands a constant-radius face-face blend on to a new ATT_BL_CR where the ball leaves the old
 * supports at one end. do_tvx_husk_processing reads both intercepts of the end section, puts what
 * the ball rests on next and where the section lies into an earmark, and adds the new attribute to
 * the old blend's sequence in the current graph, which must be set up beforehand. Two further
 * functions strip blend and ATT_BL_INST attributes from a blank body.
 */
#include "blnd/blend_stage1_proto_entent/end_hand_over.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

void give_up(char const* reason) { QEL_TRACE(blend1_module_header, 30, "\n\t%s\n\tGive up", reason); }

// An intercept that is off the edges counts as smooth. One on an edge but without a coedge counts
// as not smooth, because there is no edge to test.
bool ends_smoothly(intercept const& end) {
  if (end.si_rel != si_on_edge && end.si_rel != si_along_edge) return true;
  return end.coedge() && bl_edge_param_smooth(end.coedge()->edge(), end.edge_par);
}

// What the ball goes on to rest on.
bl_earmark::section_end continuation(intercept const& end) {
  bool const known = end.si_rel != si_unknown && end.si_rel != si_at_vertex;
  ENTITY* entity = known ? end.si_ent : nullptr;
  // The parameter is measured on the edge, so a coedge gives way to its edge before the kind of
  // parameter is chosen.
  if (auto const* coedge = entity_cast<COEDGE>(entity)) entity = coedge->edge();
  bl_earmark::section_end next{entity, end.pos, {}, {}};
  if (is_EDGE(entity)) {
    next.par = bl_par_info::on_edge(end.edge_par);
  } else if (is_FACE(entity)) {
    next.par = bl_par_info::on_face(end.face_pars);
  } else {
    give_up("Could not determine next entities to blend");
    tvx_sys_error(TVX_TRANS_COMPLEX);
  }
  return next;
}

ENTITY* owner_for(ATTRIB_BLEND const* att) {
  BODY* const body = get_owning_body(att->owner());
  return body ? static_cast<ENTITY*>(body) : att->owner();
}

}  // namespace

void do_tvx_husk_processing(ATTRIB_FFBLEND* att, opt_ref<ENTITY_LIST>, segend* section, bool at_start) {
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\ndo_tvx_husk_processing called at ", at_start ? "start" : "end",
                  " for ffbl att ", att, " and seg ", static_cast<void const*>(section), "\n");
  // One side that is not smooth is enough to go on.
  if (ends_smoothly(section->left_intercept) && ends_smoothly(section->right_intercept)) {
    return give_up("Both edges smooth");
  }
  bl_earmark mark;
  mark.first = continuation(section->left_intercept);
  mark.second = continuation(section->right_intercept);
  auto const* round = entity_cast<ATTRIB_CONST_ROUND>(att);
  if (!round) return give_up("Can't yet do anything but const rounds");

  bool const convex = att->convex();
  // A zero spine_dir means that the section has not been worked out yet. The results are stored in
  // the section, so a later call finds them ready.
  if (section->spine_dir.len_sq() == 0.0) {
    section->spine_pos = section->ref_pos = pos_from_segend(section);
    section->spine_dir = dir_from_segend(section, at_start, convex);
  }
  mark.cross_ref_pos = mark.cross_spine_pos = section->spine_pos;
  // The sign depends on the end: a spine_dir of (0, 0, 1) gives (0, 0, -1) at the start and stays
  // as it is at the end.
  mark.cross_dir = at_start ? -section->spine_dir : section->spine_dir;
  mark.end_condition = bl_end_unknown;

  auto* const next = new ATT_BL_CR(owner_for(att), convex ? bl_convex : bl_concave, NULL_REF, round->radius());
  next->trans_blend({.with_base = true});
  next->set_parent(section->cross_sh_coed);
  next->set_earmark(mark);
  // The entities are set before the graph is touched, so a failed attribute can be lost without
  // leaving an entry in the pending list.
  if (!next->set_entities(mark.first.entity, mark.second.entity)) {
    give_up("New attribute not made successfully");
    next->lose();
    return;
  }
  blend_graph const* graph = current_blend_graph();
  graph_impl_atts* const pending = graph->imp_atts(graph->find_sequence(att));
  pending->add_imp_att(next);
  next->set_primary(false);
  QEL_TRACE_ITEMS(blend1_module_header, 10, "\n\nmaking new ATT_BL_CR attribute ", next, " at end of list (",
                  pending->pending.lookup(next), ")\n\n");
}

void tvx_husk_cleanup_blank_body(BODY* blank) {
  lose_attribs<ATTRIB_BLEND>(blank);
  for (FACE* face : faces_of(blank)) remove_inst_atts(face);
  for (EDGE* edge : edges_of(blank)) remove_inst_atts(edge);
  for (VERTEX* vertex : vertices_of(blank)) remove_inst_atts(vertex);
}

void remove_inst_atts(ENTITY* entity) { lose_attribs<ATT_BL_INST>(entity); }

// False for every input, so the arguments have no names.
bool tvx_husk_processing_needed(ENTITY const*, QELposition const&, int, ENTITY const*, QELposition const&, int) {
  return false;
}

}  // namespace qel
