/*
 * Turns one face-face blend attribute into sheet faces and reports whether it was handled, has to
 * stop or failed. Ordinary blends go through a face_face_run, which settles ends and mates first,
 * then the geometry, the chain of segments and finally the faces. Blends that need reordering are
 * built against the open ends of the neighbouring sequences instead, unless they have no
 * neighbours. The run may work at a changed global resolution, which is put back when it ends,
 * except after its faces have been made.
 */
#include "blnd/blend_stage1/src/face_face_sheet.hpp"

#include <cstdlib>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1/src/face_face_run.hpp"
#include "blnd/blend_stage1/src/stage_one_checks.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_protoend_reorder/closed_reorder.hpp"
#include "blnd/blend_stage1_protoend_reorder/open_reorder.hpp"
#include "blnd/blend_stage1_protoend_reorder/reorder_lookups.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Indexed by the value of cvxty() in the trace below, so the order has to follow that enumeration.
constexpr char const* blend_convexity_name[] = {"undefined",     "convex",         "concave",
                                                "convex_smooth", "concave_smooth", "smooth",
                                                "convex_cusp",   "concave_cusp",   "cusp"};

// Callers use the reference without a check, so a missing graph is raised as an error here.
blend_graph& running_graph() {
  if (!current_blend_graph()) sys_error(BL_NO_INIT);
  return *current_blend_graph();
}

// The open end of the neighbouring sequence, against which a reordered one is built.
ATT_BL_SEG* neighbouring_end(blend_seq* seq, blend_end end) {
  // A sequence without a node at this end has no neighbour there, which make_reordered_faces must
  // tell apart from a neighbour whose segment is still missing.
  if (!seq->node(end)) return nullptr;
  blend_seq_end const link = blend_seq_end{seq, end == at_end}.link();
  blend_edge* neighbour = !link.seq ? nullptr : link.end ? link.seq->last : link.seq->first;
  // A reversed edge has its ends exchanged relative to its sequence. At the sequence's end a
  // forward edge gives true and a reversed one false; at its start the answers are the other way
  // round.
  return neighbour ? find_reorder_seg_att(neighbour, (neighbour->sense == REVERSED) != link.end) : nullptr;
}

// False when a neighbour is still missing.
bool make_reordered_faces(ATTRIB_FFBLEND* att, blend_edge* edge) {
  ATT_BL_SEG* start = neighbouring_end(edge->seq, at_start);
  ATT_BL_SEG* end = neighbouring_end(edge->seq, at_end);
  if ((!start && edge->seq->node(at_start)) || (!end && edge->seq->node(at_end))) return false;
  // Segments at both ends close the gap, and one alone gives an open construction. Having neither
  // is an error, as is a construction that fails.
  bool const made = start && end ? compute_closed_reordered_blend_faces(edge, att, start, end)
                                 : (start || end) && compute_open_reordered_blend_faces(edge, att, start, end);
  if (!made) bl_sys_error(BL_CANNOT_REORDER, edge->edge);
  return true;
}

// A blend that would wait for its neighbours, but has none.
bool stands_alone(ATTRIB_FFBLEND const* att) {
  // A blend without an edge, or whose edge is not in the graph, does not count as standing alone.
  blend_edge const* edge = att->blended_edge() ? current_blend_edge(att->blended_edge()) : nullptr;
  return edge && !edge->seq->node(at_end) && !edge->seq->node(at_start);
}

// A constant blend whose springs are within the resolution of one line would make a face without area.
bool is_sliver(ATTRIB_FFBLEND const* att, ffblend_geom const& geom, double resolution) {
  constexpr double largest_suspect_size = 1e4;  // in resolutions; spares ordinary blends the projections
  // With a resolution of 1e-6, blends larger than 0.01 are passed without projecting anything.
  // Variable blends are never judged slivers here.
  if (is_ATTRIB_VAR_BLEND(att) || att->blend_size(true) > largest_suspect_size * resolution) return false;
  auto const contact = [&](point_cur const& spring, QELposition const& near) {
    return spring.is_curve() ? spring.cur()->eval_position(spring.cur()->foot_param(near)) : spring.pos();
  };
  // The right contact is sought from the left one, not from the middle of the edge, so that the
  // distance is measured across the blend. At a resolution of 1e-6, contacts less than 2e-6 apart
  // make a sliver.
  QELposition const left = contact(geom.left_spring, edge_mid_pos(att->blended_edge()));
  return distance(left, contact(geom.right_spring, left)) < 2.0 * resolution;
}

}  // namespace

sheet_faces_result ATTRIB_FFBLEND::make_sheet_faces(blend1_data& data, BODY* sheet) {
  int const index = data.att_list.lookup(this);
  // A blend that needs reordering but has no neighbours takes the ordinary route.
  if (!needs_reorder() || stands_alone(this)) {
    int const result = make_sheet_faces_for_ff(data, index, sheet);
    if (result < 0 && needs_reorder()) set_error_mess(BL_CANNOT_REORDER);
    note_attempt();
    // A positive result means handled, zero stops, and a negative one carries an error number and
    // means failure.
    return result > 0 ? sheet_faces_handled : result == 0 ? sheet_faces_stop : sheet_faces_failed;
  }
  if (!blended_edge() || suspended()) return sheet_faces_handled;
  blend_edge* edge = current_blend_edge(blended_edge());
  if (!edge) bl_sys_error(BL_CANNOT_REORDER, owner());
  // With graph processing off, the initial entries only have their sequence prepared. With four
  // initial entries, index 2 is prepared here, while index 6 goes on to have its faces made.
  if (!blnd_process_graphs.on() && index < data.num_initial_atts) {
    preprocess_reorder_sequence(edge->seq, data, true);
  } else if (!make_reordered_faces(this, edge)) {
    set_error_mess(BL_CANNOT_REORDER);
    note_attempt();
    return sheet_faces_failed;
  }
  return sheet_faces_handled;
}

int make_sheet_faces_for_ff(blend1_data& data, int index, BODY* sheet) {
  QEL_TRACE(blndtop_module_header, 10, "\nmake_sheet_faces_for_ff (%d in list) ", index);
  ENTITY* entry = data.att_list[index];
  // The deleted mark is not null but is no real entity either, so both have to be caught before
  // the owner is asked for.
  if (!entry || entry == LIST_ENTRY_DELETED) {
    QEL_TRACE(blndtop_module_header, 10, "\n\tblend_att is %s", entry ? "LIST_ENTRY_DELETED" : "NULL");
    return sheet_faces_handled;
  }
  ENTITY const* owner = entry->owner();
  QEL_TRACE_ITEMS(blndtop_module_header, 10, "\n\tblend_att is ", entry->type_name(), " ", entry,
                  owner ? " for " : " ent is null", owner ? owner->type_name() : "", " ", owner);
  ATTRIB_FFBLEND* att = entity_cast<ATTRIB_FFBLEND>(entry);
  if (!att) return sheet_faces_handled;

  QEL_TRACE(blndtop_module_header, 10, "\n\t%s %s  size %g\n\tsetbacks: at start %g at end %g",
            blend_convexity_name[std::as_const(*att).cvxty()], att->is_zero() ? "zero-blend" : "",
            att->blend_size(true), att->setback_at_start(), att->setback_at_end());
  if (att->is_zero()) return sheet_faces_handled;
  // Its springs could not be told from the edge.
  if (is_ATTRIB_CONST_ROUND(att) && att->blend_size(true) <= QELresabs) bl_sys_error(TVX_RADIUS_SMALL, att->owner());
  // The run is a temporary, so its destructor has dealt with the resolution by the time this
  // returns.
  return face_face_run(att, data, index, sheet).make();
}

// The resolution is saved before any step can change it. Members are initialised in the order of
// their declaration, so blend_edge_ has to stay declared before graph_set_, which is chosen by its
// sequence.
face_face_run::face_face_run(ATTRIB_FFBLEND* att, blend1_data& data, int index, BODY* sheet)
    : att_(att),
      edge_(att->blended_edge()),
      data_(data),
      index_(index),
      sheet_(sheet),
      convexity_(att->cvxty()),
      resolution_to_restore_(QELresabs),
      blend_edge_(current_blend_edge(edge_)),
      graph_set_(*running_graph().imp_atts(blend_edge_ ? blend_edge_->seq : nullptr)),
      all_(*running_graph().all_imp_atts()) {}

face_face_run::~face_face_run() {
  // Runs on each way out of make(), early returns included. An empty value means that the current
  // resolution is to stay.
  if (resolution_to_restore_) QELresabs = *resolution_to_restore_;
}

int face_face_run::make() {
  // A blend that is not on an edge has no ends to find. When another blend covers this edge, the
  // entry counts as handled.
  if (edge_ && !find_ends()) return handled;
  if (!take_faces_from_mate() || defer_variable_sequence()) return handled;

  request_geometry();
  if (geom_ && !geom_->impossible()) {
    reject_remote_deletion();
    // Retreating may replace the geometry, which is why it is tested afresh below.
    if (must_make_own_edge_alone()) retreat_to_own_edge();
  }
  if (geom_ && geom_->impossible()) {
    QEL_TRACE(blndtop_module_header, 20, "\nGeometry declared impossible.");
    // The sign is forced to negative so that the caller reads the error number as a failure,
    // however it was stored.
    return -std::abs(att_->error_mess());
  }
  if (!geom_ || !geom_->blend_surf) return fail();
  // Compares with the resolution saved at the start, as the current one may have been refined
  // since. It needs an edge, because the springs are measured from the middle of it.
  if (edge_ && is_sliver(att_, *geom_, *resolution_to_restore_)) bl_sys_error(TVX_RADIUS_SMALL, edge_);
  if (postpone_degenerate_sphere()) return handled;

  if (!make_chain()) return fail();
  reject_other_track();
  if (!complete_chain()) return -std::abs(att_->error_mess());
  make_faces();
  // Faces that were made at a finer resolution need it for the rest of the run.
  resolution_to_restore_.reset();
  return handled;
}

}  // namespace qel
