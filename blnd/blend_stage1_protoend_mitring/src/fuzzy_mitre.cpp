/*
 * Mitres two blends whose ends have to be opened first. Each end is opened by moving one corner of
 * its cross edge to the next contact along the spring and removing the cross curve, after which
 * the standard mitre is tried. If either end cannot be opened or the mitre fails, the saved
 * corner, curves and attributes are put back. What was saved must therefore outlive the attempt,
 * and saving must come before the first change.
 */
#include "blnd/blend_stage1_protoend_mitring/fuzzy_mitre.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_stage1/evaluated_ends.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_mitring/standard_mitre.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// Null if there is no sheet face at the start of the blend coedge, or if no edge in its loop is
// marked as a cross edge for that coedge.
COEDGE* cross_coedge_at(ATTRIB_FFBLEND* att, COEDGE const* blend_coedge) {
  FACE const* face = find_sheet_face_for_mitre(att, blend_coedge->start());
  for (COEDGE* coedge : coedges_of(face ? face->loop() : nullptr)) {
    if (find_xedge_attrib(coedge->edge(), blend_coedge)) return coedge;
  }
  return nullptr;
}

COEDGE* spring_at(COEDGE const* cross, blend_end end) { return end == at_start ? cross->previous() : cross->next(); }

// The next one along the spring, past the corner.
blend_int* contact_beyond(COEDGE const* cross, blend_end end) {
  ATT_BL_SEG const* spring = find_seg_attrib(spring_at(cross, end));
  if (!spring) return nullptr;
  // The spring meets the cross edge with its opposite end: one that precedes the cross edge ends
  // where the cross edge starts.
  blend_int const* corner = spring->contact(opposite(end));
  // The direction along the contacts depends on the end and on the support's sense. At the start,
  // a reversed support leads to prev and a forward one to next; at the end it is the other way
  // round. Null means that there is no further contact.
  return (end == at_start) == spring->support()->reversed ? corner->prev() : corner->next();
}

// Used both to open an end, with null curves, and to restore it, with the saved ones.
void move_corner(COEDGE* cross, blend_end end, blend_int* contact, CURVE* path, PCURVE* image) {
  (end == at_start ? cross->start() : cross->end())->set_geometry(new APOINT(contact->point()));
  EDGE* const spring = spring_at(cross, end)->edge();
  // The spring now ends elsewhere, so the range and bound that belonged to the old corner are
  // dropped.
  spring->set_param_range(NULL_REF);
  spring->set_bound(nullptr);
  cross->edge()->set_geometry(path);
  cross->set_geometry(image);
  fuzzy_mitre_cross_info::update_attributes(cross, end == at_start, contact);
}

bool try_standard_mitre(VERTEX* vertex, ENTITY_LIST& del_list) {
  ENTITY_LIST const listed = del_list;
  bool mitred = false;
  if (bulletin_block([&] { mitred = form_standard_mitre(vertex, del_list); }).ok()) return mitred;
  // A failed block may have added to the list, so the copy is put back. If the block succeeds but
  // no mitre is formed, the list keeps its additions.
  del_list = listed;
  return false;
}

}  // namespace

// Keeps the spring and not the cross coedge, which restoring finds again as the spring's
// neighbour. Must run before move_corner replaces what is saved here.
void fuzzy_mitre_cross_info::save_info(COEDGE* cross, bool at_start) {
  cross_curve.emplace(cross->edge()->geometry());
  cross_pcurve.emplace(cross->geometry());
  if (ATT_BL_SEG const* segment = find_seg_attrib(cross)) contact = segment->contact(end_from_flag(at_start));
  end = end_from_flag(at_start);
  spring = spring_at(cross, end_from_flag(at_start));
}

void fuzzy_mitre_cross_info::update_attributes(COEDGE* cross, bool at_start, blend_int* contact) {
  if (ATT_BL_SEG* across = find_seg_attrib(cross)) {
    at_start ? across->set_start(contact) : across->set_end(contact);
    // The flag is flipped, not set, so opening and then restoring brings it back: true, false,
    // true. Calls must therefore come in pairs when an end is to be restored.
    across->set_cross_curve(!across->cross());
  }
  if (ATT_BL_SEG* corner = find_seg_attrib(at_start ? cross->start() : cross->end())) corner->set_start(contact);
  // The spring is updated at its opposite end, as it ends where the cross edge starts and starts
  // where that ends.
  if (ATT_BL_SEG* along = find_seg_attrib(spring_at(cross, end_from_flag(at_start)))) {
    at_start ? along->set_end(contact) : along->set_start(contact);
  }
}

std::unique_ptr<fuzzy_mitre_cross_info> extend_non_transition_end(ATTRIB_FFBLEND* att, COEDGE* coedge) {
  QEL_TRACE(blend1_module_header, 20, "\nEntering extend_non_transition_end ");
  COEDGE* const cross = cross_coedge_at(att, coedge);
  ATT_BL_SEG const* segment = find_seg_attrib(cross);
  // If the contact at the end of the cross edge is marked as a change, the start is the corner to
  // move; otherwise it is the end.
  blend_end const end = segment && segment->end()->change() ? at_start : at_end;
  blend_int* const target = segment ? contact_beyond(cross, end) : nullptr;
  if (!target) {
    QEL_TRACE(blend1_module_header, 20, "\nLeaving extend_non_transition_end, extension failed ");
    return nullptr;
  }
  auto info = std::make_unique<fuzzy_mitre_cross_info>(att, coedge);
  info->save_info(cross, end == at_start);
  move_corner(cross, end, target, nullptr, nullptr);
  QEL_TRACE(blend1_module_header, 20, "\nLeaving extend_non_transition_end, extension succeeded ");
  return info;
}

void restore_non_transition_end(fuzzy_mitre_cross_info const* info) {
  QEL_TRACE(blend1_module_header, 20, "\nEntering restore_non_transition_end ");
  // The inverse of spring_at: the spring follows the cross coedge at its end and precedes it at
  // its start.
  COEDGE* const cross = info->end == at_end ? info->spring->previous() : info->spring->next();
  if (find_seg_attrib(cross) && find_seg_attrib(info->spring)) {
    move_corner(cross, info->end, info->contact, info->cross_curve->get(), info->cross_pcurve->get());
  }
  QEL_TRACE(blend1_module_header, 20, "\nLeaving restore_non_transition_end ");
}

void form_fuzzy_biblend_mitre(VERTEX* vertex, ENTITY_LIST& del_list) {
  COEDGE* coedges[2] = {};
  ATTRIB_FFBLEND* blends[2] = {};
  find_mitre_atts(vertex, *current_blend_graph()->all_imp_atts(), &coedges[0], &coedges[1], &blends[0], &blends[1]);
  if (!coedges[1]) {
    QEL_TRACE(blend1_module_header, 30, "\nblended edges absent or unevaluated");
    return;
  }
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\n**************************************************",
                  "\nEntering form_fuzzy_biblend_mitre for ", shown(bl_debug_attrib, blends[0], 1), "\n",
                  shown(bl_debug_attrib, blends[1], 1), "\n");

  std::unique_ptr<fuzzy_mitre_cross_info> opened[2];
  // Errors are held back so that a failure at the second end does not leave the first one open.
  outcome const opening = trap_errors([&] {
    for (int const i : {0, 1}) opened[i] = extend_non_transition_end(blends[i], coedges[i]);
  });
  // The standard mitre is tried only with both ends open. On success nothing is restored, and the
  // moved corners stay.
  if (!opened[0] || !opened[1] || !try_standard_mitre(vertex, del_list)) {
    for (auto const& info : opened) {
      if (info) restore_non_transition_end(info.get());
    }
  }
  // Reports a held error only after the ends have been restored.
  check_outcome(opening);
  QEL_TRACE(blend1_module_header, 20, "\nLeaving form_fuzzy_biblend_mitre ");
}

}  // namespace qel
