/*
 * Finds where one blend runs smoothly into the next at a vertex, and marks such vertices as
 * bi-blends. Walks begin at the start of a coedge and step from blend to blend through
 * bi_blend_vertex_exit, which reads the neighbours in the current blend graph. find_bi_blend
 * gathers the blends it passes, so that they are not tested again, while unsuspend_bl_atts takes
 * similar steps once sheet faces exist and lifts suspensions. Variable-radius blends are chained
 * separately, through their own smooth links.
 */
#include "blnd/blend_stage1/smooth_biblends.hpp"

#include <algorithm>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"

namespace qel {

namespace {

ENTITY_LIST const& graph_atts() {
  if (!current_blend_graph()) sys_error(BL_NO_INIT);
  return *current_blend_graph()->all_imp_atts();
}

// An exit coedge leads away from the shared vertex on the opposite side, so its loop is compared
// with that of the coedge's partner and the other way round.
bool between_same_loops(COEDGE const* coedge, COEDGE const* exit) {
  return coedge->loop() == exit->partner()->loop() && coedge->partner()->loop() == exit->loop();
}

// Directly, or across an edge that has the loop on both sides.
bool follows(COEDGE const* before, COEDGE const* after) {
  COEDGE const* next = before->next();
  return next == after || (is_seam(next) && next->partner()->next() == after);
}

// First picks the coedge of each edge that runs through the shared vertex in one direction,
// `before` into it and `after` out of it. The edges must then follow each other in the loop on one
// side and, in reverse order, in the loop on the other.
bool adjacent_on_both_sides(COEDGE const* last, COEDGE const* exit) {
  COEDGE const* before = last->end() == exit->start() || last->end() == exit->end() ? last : last->partner();
  COEDGE const* after = before->end() == exit->start() ? exit : exit->partner();
  return follows(before, after) && follows(after->partner(), before->partner());
}

ATTRIB_VBLEND* mark_bi_blend(VERTEX* vertex) {
  auto* joint = new ATTRIB_VBLEND(vertex);
  joint->set_bi_blend(bl_v_bi_blend);
  blend_graph const* graph = current_blend_graph();
  graph->imp_atts(graph->find_sequence(joint))->add_imp_att(joint);
  joint->set_primary(false);
  return joint;
}

// The next blend has come to nothing, and the one after it, which lies between the same loops, covers this edge too.
bool covered_from_beyond(COEDGE const* coedge, COEDGE const* exit, ATTRIB_BLEND const* exit_att) {
  // bi_blend_vertex_exit looks beyond the start of the coedge, whereas this asks for a neighbour
  // beyond its end.
  blend_edge const* edge = current_blend_edge(coedge->edge());
  if (covered_edges_have_a_neighbour() && !edge->neighbour(edge->sense == coedge->sense() ? at_end : at_start))
    return false;
  // A blend not yet attempted may still get faces, so having none counts only after an attempt.
  if (exit_att->attempt_count() == 0 || exit_att->n_sheet_faces() > 0) return false;
  ATTRIB_BLEND* far_att = nullptr;
  // The partner of the exit starts at its far vertex, so this steps one blend further.
  COEDGE const* far_exit = bi_blend_vertex_exit(exit->partner(), graph_atts(), far_att);
  return far_exit && far_att->n_sheet_faces() > 0 && between_same_loops(coedge, far_exit);
}

FACE* first_of(std::vector<FACE*> const& faces) { return faces.empty() ? nullptr : faces.front(); }

// Follows the recorded links to the last face in one direction. A ring of faces ends the walk when
// a face comes up again.
FACE* last_face_along(FACE* face, bool backward) {
  ENTITY_LIST met{face};
  while (ATTRIB_EXPBLEND const* record = find_expblend_attrib(face)) {
    FACE* next = first_of(backward ? record->prev_faces() : record->next_faces());
    if (!next || met.contains(next)) break;
    met.add(face = next);
  }
  return face;
}

// The coedges before and after the cross one in its loop tell which edge of the sequence the sheet
// ends beside. An unknown side is accepted, but with the version switch on at least one must be
// known.
bool lies_beside_only(COEDGE const* cross, blend_edge const* edge) {
  blend_edge* beside[2] = {};
  if (ATT_BL_SEG const* before = find_seg_attrib(cross->previous())) before->end_seq_coed(edge->seq, beside[0]);
  if (ATT_BL_SEG const* after = find_seg_attrib(cross->next())) after->start_seq_coed(edge->seq, beside[1]);
  if (sheet_must_end_beside_its_edge() && !beside[0] && !beside[1]) return false;
  return std::ranges::all_of(beside, [&](blend_edge const* found) { return !found || found == edge; });
}

bool sheet_ends_on_own_edge(FACE* first_face, COEDGE const* coedge) {
  blend_edge const* edge = current_blend_edge(coedge->edge());
  FACE const* end_face = last_face_along(first_face, edge->sense == REVERSED);
  return std::ranges::any_of(coedges_of(end_face->loop()), [&](COEDGE const* candidate) {
    ATT_BL_SEG const* segment = find_seg_attrib(candidate);
    return segment && segment->cross() && segment->support()->reversed == (coedge->sense() == FORWARD) &&
           lies_beside_only(candidate, edge);
  });
}

// Adds the blends that continue `att` beyond one end, and answers whether the last of them runs the way that it does.
bool follow_variable_blends(ATTRIB_VAR_BLEND* att, bool backward, ENTITY_LIST& chain, bool& all_variable) {
  bool forward = true;
  bool at_start = backward;
  ENTITY_LIST met{att};
  for (ATTRIB_VAR_BLEND* blend = att;;) {
    bool joined_at_start = false;
    ATTRIB_FFBLEND* next = blend->find_next_smooth_blend(at_start, &joined_at_start, nullptr);
    blend = entity_cast<ATTRIB_VAR_BLEND>(next);
    // A blend of constant radius ends the chain without joining it, and this flag is the trace it
    // leaves.
    if (next && !blend) all_variable = false;
    if (!blend || met.contains(blend)) return forward;
    met.add(blend);
    chain.add(blend);
    forward = joined_at_start != backward;
    at_start = !joined_at_start;
  }
}

}  // namespace

// Steps over the start of the coedge to the neighbouring edge in the blend sequence, provided its
// blend is in `atts`. With no neighbour exit_att keeps its old value, so callers must test the
// result first.
COEDGE* bi_blend_vertex_exit(COEDGE const* coedge, ENTITY_LIST const& atts, ATTRIB_BLEND*& exit_att) {
  blend_edge const* edge = current_blend_edge(coedge->edge());
  blend_edge const* neighbour = edge ? edge->neighbour(edge->sense != coedge->sense() ? at_end : at_start) : nullptr;
  if (!neighbour) return nullptr;
  exit_att = blended_in_list(neighbour->edge, atts);
  // A left coedge gives the right coedge of the neighbour and vice versa, which makes the exit
  // lead away from the vertex.
  return exit_att ? neighbour->left_coedge(coedge == edge->left_coedge(/*right=*/false)) : nullptr;
}

// Tests whether the blend may pass smoothly through the start of the coedge. The outputs are
// cleared first, so after an early false they hold zero and nulls, or just the count and first
// smooth edge.
bool bi_blend_vertex(COEDGE const* coedge, ENTITY_LIST const& done, int& n_smooth, EDGE*& first_smooth,
                     ATTRIB_BLEND*& exit_att, COEDGE*& exit) {
  n_smooth = 0;
  first_smooth = nullptr;
  exit_att = nullptr;
  exit = nullptr;
  ATTRIB_BLEND const* att = blended_in_list(coedge->edge(), graph_atts());
  if (!att || start_smooth(coedge) || done.contains(att)) return false;

  n_smooth = num_smooth_edges_at_vertex(coedge->start(), first_smooth);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\t", n_smooth, " smooth edges at vertex ", coedge->start());
  if (n_smooth == 0) return false;
  exit = bi_blend_vertex_exit(coedge, graph_atts(), exit_att);
  if (!exit) return false;
  // A single smooth edge is not enough when the next blend is suspended; two or more are.
  if (exit_att->n_sheet_faces() == 0) return n_smooth > 1 || !exit_att->suspended();
  // One that was made already and needs no face here has taken the mark off again.
  return n_smooth > 1 &&
         (!bi_blends_beside_finished_blends_are_marked() || blended_in_list(coedge->start(), graph_atts()));
}

// Walks through consecutive bi-blend vertices and marks one if the walk ends well. new_start
// receives the coedge to go on from, and stays null when there is no bi-blend, the edge is covered
// from beyond, or the vertex holds some other blend.
bool find_bi_blend(COEDGE* coedge, int& n_smooth, EDGE*& first_smooth, ENTITY_LIST& passed,
                   opt_ref<COEDGE*> new_start) {
  new_start.set(nullptr);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "find_bi_blend: at start of coedge ", coedge);
  ATTRIB_BLEND* exit_att = nullptr;
  COEDGE* exit = nullptr;
  if (!bi_blend_vertex(coedge, passed, n_smooth, first_smooth, exit_att, exit)) return false;

  ATTRIB_BLEND* att = blended_in_list(coedge->edge(), graph_atts());
  if (covered_from_beyond(coedge, exit, exit_att)) {
    passed.add(att);
    passed.add(exit_att);
    return false;
  }
  if (ATTRIB_BLEND const* existing = blended_in_list(coedge->start(), graph_atts())) {
    auto const* joint = entity_cast<ATTRIB_VBLEND>(existing);
    if (!joint || !joint->bi_blend()) return false;
    new_start.set(coedge);
    return true;
  }

  bool const retest = bi_blends_are_tested_at_each_vertex();
  bool at_bi_blend = true;
  COEDGE* last = nullptr;
  // Meeting the first edge again ends the walk on a closed sequence.
  while (at_bi_blend && exit && exit->edge() != coedge->edge() && between_same_loops(coedge, exit) &&
         adjacent_on_both_sides(last ? last : coedge, exit) && (!retest || att->identity() == exit_att->identity())) {
    QEL_TRACE_ITEMS(blend1_module_header, 30, "exit coedge when prop bi-blend suspended is ", exit,
                    " with tangent_att ", exit_att);
    // Clearing `exit` ends the loop when the far end of the coedge has been reached and no further
    // step is taken.
    last = std::exchange(exit, nullptr);
    // exit_att is overwritten below, and this blend may join `passed` only after the test, because
    // bi_blend_vertex refuses one that is in the list.
    ATTRIB_BLEND* const last_att = exit_att;
    if (last->end() != coedge->end()) {
      if (retest) {
        at_bi_blend = bi_blend_vertex(last->partner(), passed, n_smooth, first_smooth, exit_att, exit);
      } else {
        exit = bi_blend_vertex_exit(last->partner(), graph_atts(), exit_att);
      }
    }
    passed.add(last_att);
  }
  if (at_bi_blend) {
    // With retesting, the mark goes where the walk stopped. After passing B and C from A, that is
    // the far end of C; without retesting it is the start of A.
    ATTRIB_VBLEND const* joint = mark_bi_blend(retest && last ? last->end() : coedge->start());
    QEL_TRACE_ITEMS(blend1_module_header, 10, "eval. list given bi-blend vertex ", joint->owner(), " att (",
                    graph_atts().lookup(joint), " in list is ) ", joint);
  }
  QEL_TRACE_ITEMS(blend1_module_header, 20, "find_bi_blend returning coedge ", last);
  new_start.set(last ? last->partner() : coedge);
  return at_bi_blend;
}

void make_single_bi_blend(COEDGE* coedge) {
  ATTRIB_BLEND* exit_att = nullptr;
  VERTEX* vertex = coedge->start();
  if (num_smooth_edges_at_vertex(vertex) > 0 && bi_blend_vertex_exit(coedge, graph_atts(), exit_att) &&
      blended_in_list(vertex, graph_atts())) {
    mark_bi_blend(vertex);
  }
}

// Lifts the suspension of following blends once the sheet of this one is seen to end on its own
// edge. The blend must have its sheet faces recorded by then.
void unsuspend_bl_atts(COEDGE* coedge, ENTITY_LIST const& atts) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "Checking suspended attributes at start of coedge ", coedge);
  ATTRIB_BLEND const* att = blended_in_list(coedge->edge(), atts);
  if (!att || num_smooth_edges_at_vertex(coedge->start()) == 0) return;

  ATTRIB_BLEND* exit_att = nullptr;
  COEDGE const* last = coedge;
  for (COEDGE const* exit = bi_blend_vertex_exit(coedge, atts, exit_att);
       exit && exit->edge() != coedge->edge() && between_same_loops(coedge, exit);
       exit = bi_blend_vertex_exit(last->partner(), atts, exit_att)) {
    if (exit_att->suspended()) {
      FACE* face = att->sheet_face(0);
      ATTRIB_EXPBLEND const* record = find_expblend_attrib(face);
      // A face that is its own predecessor closes on itself, and one followed by a different face
      // is not the last, so neither can settle the matter.
      if (!adjacent_on_both_sides(last, exit) || !record || first_of(record->prev_faces()) == face) return;
      if (!record->next_faces().empty() && record->next_faces().front() != face) return;
      if (sheet_ends_on_own_edge(face, coedge)) exit_att->lift_suspension();
    }
    if (exit->end() == coedge->end()) return;
    last = exit;
  }
}

// The flags tell whether the first and last blends run the same way as `att`. A null `att` leaves
// all three true.
void find_var_blend_seq(ATTRIB_VAR_BLEND* att, ENTITY_LIST& chain, bool& first_forward, bool& last_forward,
                        bool& all_variable) {
  chain = {att};
  first_forward = last_forward = all_variable = true;
  if (!att) return;
  first_forward = follow_variable_blends(att, true, chain, all_variable);
  // The backward walk gives att, P1, P2; reversed, this is P2, P1, att, and the forward walk can
  // simply append.
  chain.reverse();
  last_forward = follow_variable_blends(att, false, chain, all_variable);

  QEL_TRACE(blend1_module_header, 30, "\tfind_var_blend_seq returning sequence of %d var blends:", chain.count());
  for (ENTITY const* member : chain) QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\t\t", member);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\t\tfirst_fwd is ", first_forward, "; last_fwd is ", last_forward,
                  "; all_vars is ", all_variable, ".");
}

void ENTITY_LIST__reverse(ENTITY_LIST& list) { list.reverse(); }

}  // namespace qel
