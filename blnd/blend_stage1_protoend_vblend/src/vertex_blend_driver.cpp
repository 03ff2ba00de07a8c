/*
 * Carries out one attempt at a blended vertex: it looks up the vertex's blend attribute and, by
 * its kind, joins two blends, makes a patch or suspends the attribute. The patch route first
 * checks whether the edge blends have to come first; if so, the attribute moves to the end of the
 * graph's pending list and the attempt ends without faces. Faces that are made are recorded on the
 * attribute, and the annotations read them back from there.
 */
#include "blnd/blend_stage1_protoend_vblend/src/vertex_blend_driver.hpp"

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/stage_one_record.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_graph/graph_attributes.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/patch_caps.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/roll_on_vertices.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/vertex_faces.hpp"
#include "blnd/blend_util_anno/blend_annotations.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// A ball that rolls round one blend of three needs the faces of those blends.
bool waits_for_edge_blends(VERTEX* vertex, ENTITY_LIST const& atts) {
  if (blnd_process_graphs.on() || !v_blend_opt_rb.on() || num_edges_at_vertex(vertex) != 3) return false;
  bool const univex = vertex_univex(vertex);
  bool all_made = true;
  bool all_variable = true;
  // Sizes are compared only at a univex vertex, so at any other this stays true and cannot prevent
  // the wait.
  bool largest_unique = true;
  double largest = -d3_large_value;
  for (COEDGE const* coedge : coedges_leaving(vertex)) {
    EDGE const* const edge = coedge->edge();
    ATTRIB_FFBLEND const* const blend = entity_cast<ATTRIB_FFBLEND>(blended_in_list(edge, atts));
    double const size = blend ? blend->blend_size(edge->start() == vertex) : 0.0;
    // An edge with no blend in the list counts as size 0, so one such edge rules out waiting. Past
    // this line the blend is not null.
    if (size == 0.0) return false;
    // A blend that accepts having no faces counts as made, so it does not hold the vertex back.
    all_made &= (blend->n_sheet_faces() > 0 && !blend->suspended()) || blend->accept_zero_face_attr();
    all_variable &= is_ATTRIB_VAR_BLEND(blend);
    if (!univex || size <= largest - QELresabs) continue;
    // Sizes 2, 2, 1 end with false: the second 2 ties with the first, and the 1 is skipped above.
    // Sizes 2, 2, 3 end with true, because the 3 beats the tie.
    largest_unique = size > largest + QELresabs;
    if (largest_unique) largest = size;
  }
  bool const waits = largest_unique && !all_made && !all_variable;
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\nrb_vertex_blend_defer returns ", waits, "\n\t(lbu ", largest_unique,
                  " all_ev ", all_made, " all_var ", all_variable, ")");
  return waits;
}

bool defer(ATTRIB_VBLEND* att, VERTEX* vertex) {
  blend_graph const* const graph = current_blend_graph();
  if (!graph || !waits_for_edge_blends(vertex, *graph->all_imp_atts())) return false;
  graph_impl_atts& pending = *graph->imp_atts();
  // Limits how often one vertex can be put off. Once the limit is reached the patch is made with
  // whatever edge blends there are, so the pending list cannot cycle for ever.
  if (pending.too_many_repeats(att, 0)) return false;
  QEL_TRACE(blend1_module_header, 20, "\n\n****deferring vertex blend****\n");
  move_bl_attrib_to_list_end(att, pending, nullptr);
  return true;
}

void make_patch(ATTRIB_VBLEND* att, VERTEX* vertex, BODY* sheet, ENTITY_LIST& del_list) {
  if (num_edges_at_vertex(vertex) == 2) bl_sys_error(BL_BAD_VBL_BNDRY, vertex);
  std::vector<FACE*> const faces = make_vertex_blend_faces(att, sheet, del_list);
  att->set_sheet_face_list(faces);
  cap_used_up_edges(faces, sheet);
  QEL_TRACE(blend1_module_header, 30, "\n%d faces made", att->n_sheet_faces());
  if (!annotations.on()) return;
  BLEND_ANNO_VERTEX* const annotation = new BLEND_ANNO_VERTEX(vertex);
  for (FACE* face : att->sheet_faces()) annotation->add_face(face);
}

void join_two_blends(ATTRIB_VBLEND* att, BODY* sheet, ENTITY_LIST& del_list) {
  std::vector<FACE*> faces;
  int const made = do_rollon_or_bi_blend_vertex(att, sheet, del_list, faces);
  if (made > 0) att->set_sheet_face_list(std::move(faces));
  // A negative count does neither: no faces are recorded and the attribute is not suspended.
  if (made == 0) att->suspend();
}

}  // namespace

void make_sheet_faces_for_vertex(VERTEX* vertex, BODY* sheet, blend1_data& data) {
  QEL_TRACE_ITEMS(blend1_module_header, 16, "\n\nmake_sheet_faces_for_vertex ", vertex);
  ATTRIB_VBLEND* const att = find_vblend_attrib(vertex);
  if (!att) return;
  switch (att->bl_v_prop()) {
    case bl_v_bi_blend:
    case bl_v_roll_on: return join_two_blends(att, sheet, data.del_list);
    case bl_v_unset:
    case bl_v_blend:
      if (!defer(att, vertex)) make_patch(att, vertex, sheet, data.del_list);
      return;
    default: return att->suspend();
  }
}

sheet_faces_result ATTRIB_VBLEND::make_sheet_faces(blend1_data& data, BODY* sheet) {
  note_attempt();
  make_sheet_faces_for_vertex(entity_cast<VERTEX>(owner()), sheet, data);
  // The result is the same whether faces were made, the blend was suspended or the attempt was put
  // off.
  return sheet_faces_handled;
}

}  // namespace qel
