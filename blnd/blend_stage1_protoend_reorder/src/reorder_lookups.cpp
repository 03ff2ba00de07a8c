/*
 * Helpers shared by the reordering code for finding a neighbour's open end, merging shells and
 * dropping attributes that are no longer wanted. They change the model in place.
 */
#include "blnd/blend_stage1_protoend_reorder/reorder_lookups.hpp"

#include "blnd/blend_attrib/biblend_info.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

using namespace segment_kinds;

ATT_BL_SEG* find_reorder_seg_att(blend_edge const* neighbour, bool right) {
  ATTRIB_BLEND* blend = neighbour ? find<ATTRIB_BLEND>(neighbour->edge) : nullptr;
  // A blend without sheet faces of its own may be covered by an active biblend, whose faces are
  // searched instead.
  if (blend && blend->n_sheet_faces() == 0) blend = find_active_biblend_attrib(blend);
  if (!blend) return nullptr;

  for (FACE const* face : blend->sheet_faces()) {
    for (COEDGE const* coedge : coedges_of(face)) {
      ATT_BL_SEG* const segment = find_seg_attrib(coedge);
      // With right set, an end cap that does not start on the left is wanted, otherwise one that
      // does. The first match is returned.
      if (is_end_cap(segment) && starts_on_left(segment) != right) return segment;
    }
  }
  return nullptr;
}

void move_faces_to_shell(SHELL* source, SHELL* target) {
  // The list is copied first, because the loop below changes the shells and links that it is read
  // from.
  std::vector<FACE*> const faces = faces_of(source);
  if (source == target || faces.empty()) return;
  for (FACE* face : faces) face->set_shell(target);
  // Puts the moved faces in front of those the target already has. The last one must be linked to
  // the old head before the head is replaced.
  faces.back()->set_next(target->face());
  target->set_face(faces.front());
  // The source has to let go of its faces before its body is deleted, or they would still hang on
  // it. The whole owning body goes, so nothing else in it may be needed.
  source->set_face(nullptr);
  delete_body(get_owning_body(source));
}

void clean_non_blank_atts(COEDGE* coedge, BODY const* blank) {
  auto const on_blank = [blank](ATT_BL_SEG const* segment) {
    return get_owning_body(segment->support()->lateral_face()) == blank;
  };
  for (COEDGE const* side : ring_of(coedge)) {
    // On coedges a cross segment goes whatever its support. On the vertices only the support
    // decides, so cross segments of the blank stay there.
    if (ATT_BL_SEG* const segment = find_seg_attrib(side); segment && (segment->cross() || !on_blank(segment))) {
      QEL_TRACE_ITEMS(nblend_module_header, 30, "Removing seg_attrib from coedge: ", side, "\n");
      segment->lose();
    }
    for (ATT_BL_SEG* segment : attribs_of<ATT_BL_SEG>(side->start())) {
      if (!on_blank(segment)) segment->lose();
    }
  }
}

}  // namespace qel
