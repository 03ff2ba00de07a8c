/*
 * Makes the mitre at a vertex where two evaluated blends end. form_standard_mitre gets the two
 * blended edges from find_mitre_atts, builds a segend for each, and returns early if they are
 * mitred already. Otherwise it has the sheet ends cut, by the new method or the old, and joins the
 * faces unless the cutting has done so or the end is pointy. False means that there is nothing to
 * mitre here or, with `unhandled` set, that the mitre was not handled; failures raise an error.
 */
#include "blnd/blend_stage1_protoend_mitring/standard_mitre.hpp"

#include <algorithm>

#include "blnd/blend_attrib/biblend_info.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1/evaluated_ends.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/sheet_joining.hpp"
#include "blnd/blend_stage1_protoend_mitring/sheet_end_mitre.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/old_mitre.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The sheet face may be held by an entity blend that names this edge as its parent, so the
// candidates are searched for one that has both.
bool made_by_entity_blend(EDGE const* edge, ENTITY_LIST const& candidates) {
  for (ENTITY const* candidate : candidates) {
    auto const* stand_in = entity_cast<ATT_BL_ENT_ENT>(candidate);
    bl_parent_seq_info const* parent = stand_in ? stand_in->parent_seq() : nullptr;
    if (parent && parent->seq_edge && parent->seq_edge->edge == edge && stand_in->sheet_face(0)) return true;
  }
  return false;
}

// A blend counts as evaluated once a sheet face exists: its own, that of an entity blend made from
// the edge, or that of the blend now active in its biblend record.
bool is_evaluated(ATTRIB_BLEND* blend, EDGE const* edge, ENTITY_LIST const& candidates) {
  if (blend->sheet_face(0) || made_by_entity_blend(edge, candidates)) return true;
  auto const* taken_over = find<ATTRIB_PROP_BIBLEND_INFO>(blend);
  return taken_over && taken_over->active() && taken_over->active()->sheet_face(0);
}

bool already_mitred(segend const& first, segend const& second) {
  // Those of a tolerant corner may have been joined at their caps.
  if (first.cross_sh_coed && first.cross_sh_coed->partner() == second.cross_sh_coed) return true;
  COEDGE const* a = first.cross_sh_coed ? first.cross_sh_coed->partner() : nullptr;
  COEDGE const* b = second.cross_sh_coed ? second.cross_sh_coed->partner() : nullptr;
  ATT_BL_SEG const *const on_a = find_seg_attrib(a), *const on_b = find_seg_attrib(b);
  // Without a direct join, the partners of the two cross coedges must both be marked as cross
  // edges with new_att set. One marked side is not enough.
  return segment_kinds::is_cross_edge(on_a) && segment_kinds::is_cross_edge(on_b) && on_a->new_att() && on_b->new_att();
}

// Whether a face beside the mitre goes on smoothly as another, and the blends have come to that place, or past it.
bool pass_a_smooth_edge(segend const& first, segend const& second) {
  auto const is_smooth = [](EDGE* edge) { return bl_edge_mid_smooth(edge); };
  ENTITY_LIST edges, ends;
  for (segend const* section : {&first, &second}) {
    for (intercept const* reached : {&section->left_intercept, &section->right_intercept})
      if (reached->coedge()) edges.add(reached->coedge()->edge());
  }
  for (EDGE* edge : edges.array<EDGE>()) {
    if (is_smooth(edge)) return true;
    for (VERTEX* vertex : vertices_of(edge)) {
      // `ends` holds the vertices met so far, so one found there has come up before, as where two
      // of the reached edges share it. Then a smooth edge anywhere round it counts.
      if (ends.contains(vertex) && std::ranges::any_of(edges_around(vertex), is_smooth)) return true;
      ends.add(vertex);
    }
  }
  return false;
}

bool cut_both_ends(segend* first, segend* second, bool& joined, ENTITY_LIST& del_list, opt_ref<bool> unhandled) {
  // The new method takes both ends in one call. The old one cuts the first and then, if that
  // succeeded without joining them, the second with the arguments exchanged.
  if (new_mitre.on()) return new_mitre_sheet_end(first, second, joined, del_list, unhandled);
  return mitre_sheet_end(first, second, joined) && (joined || mitre_sheet_end(second, first, joined));
}

}  // namespace

void find_mitre_atts(VERTEX* vertex, ENTITY_LIST const& candidates, COEDGE** first_coedge, COEDGE** second_coedge,
                     ATTRIB_FFBLEND** first_blend, ATTRIB_FFBLEND** second_blend) {
  COEDGE* coedges[2] = {};
  ATTRIB_FFBLEND* blends[2] = {};
  int found = 0;
  for (COEDGE* coedge : fan_round(vertex->edge(), vertex).coedges) {
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nfind_mitre_atts: testing coedge ", coedge);
    auto* blend = entity_cast<ATTRIB_FFBLEND>(blended_in_list(coedge->edge(), candidates));
    if (!blend || ends_short_of(vertex, coedge->edge()) || !is_evaluated(blend, coedge->edge(), candidates)) continue;
    // Two blends make a mitre; a third that reaches the vertex is raised as too complex.
    if (found == 2) bl_sys_error(BL_MITRE_TOO_CMPLX, blend->owner(), vertex);
    coedges[found] = coedge;
    blends[found++] = blend;
  }
  // Of a closed edge's two ends, the mitre takes the first for the one that arrives.
  if (blends[0] && blends[0] == blends[1] && coedges[0]->sense() == FORWARD) std::swap(coedges[0], coedges[1]);

  // A caller may pass null for what it does not want. With fewer than two blends found the rest
  // are null, which is why form_standard_mitre need only test the second coedge.
  if (first_coedge) *first_coedge = coedges[0];
  if (second_coedge) *second_coedge = coedges[1];
  if (first_blend) *first_blend = blends[0];
  if (second_blend) *second_blend = blends[1];
}

bool form_standard_mitre(VERTEX* vertex, ENTITY_LIST& del_list, opt_ref<bool> unhandled) {
  unhandled.set(false);
  COEDGE *first_coedge = nullptr, *second_coedge = nullptr;
  ATTRIB_FFBLEND *first_blend = nullptr, *second_blend = nullptr;
  find_mitre_atts(vertex, *current_blend_graph()->all_imp_atts(), &first_coedge, &second_coedge, &first_blend,
                  &second_blend);
  if (!second_coedge) {
    QEL_TRACE(blend1_module_header, 30, "\nblended edges absent or unevaluated");
    return false;
  }

  std::unique_ptr<segend> const first = ext_segend_of_eval_bl_edge(first_blend, first_coedge, true);
  std::unique_ptr<segend> const second = ext_segend_of_eval_bl_edge(second_blend, second_coedge, true);
  QEL_TRACE_ITEMS(blend1_module_header, 18, "\n\tmate_at_start ", first != nullptr, " mate_at_end ", second != nullptr,
                  "\n\tfirst_fwd ", first_coedge->sense() == REVERSED, " last_fwd ", second_coedge->sense() == FORWARD);
  if (!first || !second) {
    QEL_TRACE(blend1_module_header, 20, "\nstart or end mate missing for mitre vertex");
    return false;
  }
  // A further call for a vertex already done is answered here, before anything is cut.
  if (already_mitred(*first, *second)) return true;

  bool joined = false, mitred = false;
  // Trapped so that a missed mitre can be noted in the run record before the error is raised
  // again.
  outcome const tried =
      trap_errors([&] { mitred = cut_both_ends(first.get(), second.get(), joined, del_list, unhandled); });
  if (!mitred && pass_a_smooth_edge(*first, *second)) note_in_record(&run_record::mitres_missed);
  check_outcome(tried);
  // Must come before the test of `mitred`, which would raise an error for a mitre that was merely
  // left unhandled.
  if (unhandled.value_or(false)) {
    QEL_TRACE(blend1_module_header, 18, "\nUnhandled mitre\n");
    return false;
  }
  if (!mitred) bl_sys_error(BL_MITRE_AWRY, first->blend_edge, first->blend_vertex);

  QEL_TRACE_ITEMS(blend1_module_header, 18, "\nafter mitre, segends are:\nStart segend:", *first,
                  "\nEnd segend:", *second, "\n\nBlend sheet after mitre:\n\n",
                  shown(bl_debug_body, get_owning_body(first->cross_sh_coed), 3));
  // Pointy ends have no edge to join along. Any others that stayed apart would leave the corner open.
  if (!joined && !zero_width_segend(first.get()) && !join_sheet_faces(first.get(), second.get(), del_list)) {
    // The joining itself is done in the condition above, as its last step, and this is raised when
    // it fails.
    bl_sys_error(BL_MITRE_AWRY, first->blend_edge, first->blend_vertex);
  }
  return true;
}

}  // namespace qel
