#include "blnd/blend_stage1_protoend_mitring/mitring_driver.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_mitring/mitre_cap_records.hpp"
#include "blnd/blend_stage1_protoend_mitring/mitring_by_capping.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/open_end_mitre.hpp"
#include "blnd/blend_stage1_protoend_mitring/standard_mitre.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

bool cap_and_intersect(COEDGE* blended, ENTITY_LIST& del_list) {
  return attempt_cap_mitre(find_ffblend_attrib(blended->edge()), blended, blended->partner(), /*mitre_first=*/true,
                           /*mitre_second=*/false, del_list, nullptr);
}

// Tries each of the two blends in turn as the one to be capped. False when they are not both there.
bool mitre_by_capping(VERTEX* vertex, ENTITY_LIST const& atts, ENTITY_LIST& del_list) {
  COEDGE *first = nullptr, *second = nullptr;
  find_mitre_atts(vertex, atts, &first, &second);
  if (!first || !second) {
    QEL_TRACE(blend1_module_header, 30, "blended edges absent or unevaluated");
    return false;
  }
  ENTITY_LIST const marked_before = del_list;
  if (bulletin_block([&] { return outcome(cap_and_intersect(first, del_list) ? 0 : BL_MITRE_AWRY); }).ok()) return true;
  del_list = marked_before;
  if (!cap_and_intersect(second, del_list)) bl_sys_error(BL_MITRE_AWRY);
  return true;
}

bool make_delayed_cap(COEDGE* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  blend_end const end = segment->start()->boundary() ? at_start : at_end;
  COEDGE const* capping = segment->contact(end)->capping_coed(end == at_start);
  if (!capping) return false;
  bool const convex = find_expblend_attrib(coedge->face())->cvxty() == bl_ed_convex;
  return bl_mitre_cap_info(coedge, end, capping->partner(), convex).do_cap();
}

}  // namespace

bool bl_do_new_mitring(blend_graph* graph, BODY* sheet, ENTITY_LIST& del_list) {
  if (!graph || !sheet) return false;
  bool all_mitred = true;
  for (blend_node const* node = graph->nodes; node; node = node->next) {
    if (node->kind != bl_node_mitre) continue;
    ORVOExceptionCheck();
    bool unhandled = false;
    if (bl_cap_mitre.on()) {
      form_open_end_mitre(node->vertex, sheet);
    } else if (!form_standard_mitre(node->vertex, del_list, unhandled)) {
      if (unhandled && !mitre_by_capping(node->vertex, *graph->all_imp_atts(), del_list)) return false;
      all_mitred = all_mitred && unhandled;
    }
  }
  return all_mitred && bl_do_post_mitre_processing(sheet);
}

bool bl_do_post_mitre_processing(BODY* sheet) {
  // A cap replaces the coedge for which it is made. If one is found a second time, capping it again would change
  // nothing.
  ENTITY_LIST capped;
  while (COEDGE* coedge = find_delayed_cap_coedge(sheet)) {
    if (capped.contains(coedge) || !make_delayed_cap(coedge)) return false;
    capped.add(coedge);
  }
  return true;
}

COEDGE* find_delayed_cap_coedge(BODY const* sheet) {
  for (FACE const* face : faces_of(sheet)) {
    if (!find_expblend_attrib(face)) continue;
    for (COEDGE* coedge : coedges_of(face)) {
      ATT_BL_SEG const* segment = find_seg_attrib(coedge);
      if (segment && segment->delay_capping() && segment->spring() && segment->cap() &&
          (segment->start()->boundary() || segment->end()->boundary())) {
        return coedge;
      }
    }
  }
  return nullptr;
}

}  // namespace qel
