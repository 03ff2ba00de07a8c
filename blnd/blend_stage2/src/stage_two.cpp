/*
 * Gives the sheet and the blank their known intersections, then runs the first Boolean stage on
 * them and returns its graph. The blends attach their own records first, then the edge-face and
 * face-face records of the whole sheet follow, and all have to be in place before the Boolean
 * starts. Afterwards the shell list of the graph is rewritten and containments are repaired, in
 * that order.
 */
#include "blnd/blend_stage2/stage_two.hpp"

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage2/face_face_records.hpp"
#include "blnd/blend_stage2/src/containment_repair.hpp"
#include "blnd/blend_stage2/src/sheet_edge_records.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/boolean/boolean_stages.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"

namespace qel {

namespace {

// No convexity that was measured before the stage is used in it, and none that it measured is used afterwards.
struct convexity_cache_scope {
  convexity_cache_scope() { bl_edge_clear_cvxty_attribs(); }
  ~convexity_cache_scope() { bl_edge_clear_cvxty_attribs(); }
};

void dump_bodies(BODY const* sheet, BODY const* blank, char const* when) {
  if (!blend2_module_header.at_least(40)) return;
  for (auto const& [name, body] : {std::pair("Sheet", sheet), std::pair("Blank", blank)}) {
    orvo_printf("\n\n!!!! %s %s:\n\n", name, when);
    debug_entity(body, debug_file_ptr);
    orvo_printf("\n!!!!\n\n");
  }
}

std::vector<ATTRIB_BLEND*> blends_of(BODY const* sheet) {
  ENTITY_LIST blends;
  for (FACE const* face : faces_of(sheet)) {
    ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(face);
    if (marker && !marker->mixed_cvxty_end()) blends.add(marker->imp_blend());
  }
  return blends.array<ATTRIB_BLEND>();
}

// Voids and other lumps survive, whichever side of the sheet they are on.
void retain_all_shells(BODY* graph, BODY const* blank) {
  // The new list is built beside the old one, which is read twice and can be lost only after that.
  // Shells of the blank that the graph does not name are added as retained.
  ATTRIB_INTGRAPH* const present = find<ATTRIB_INTGRAPH>(graph);
  ENTITY_LIST named;
  for (shell_lump const& entry : records_of(present->sl_list())) named.add(entry.shell);

  std::unique_ptr<shell_lump> list;
  for (SHELL* shell : shells_of(blank)) {
    if (!named.contains(shell))
      list = std::make_unique<shell_lump>(std::move(list), shell, true, nullptr, face_body_retain);
  }
  for (shell_lump const& entry : records_of(present->sl_list())) {
    // An unknown relation is kept as it is, so that it still shows as undecided; others become
    // retained.
    face_body_rel const relation = entry.relation == face_body_unknown ? face_body_unknown : face_body_retain;
    list = std::make_unique<shell_lump>(std::move(list), entry.shell, entry.of_blank, entry.lump, relation);
  }
  present->lose();
  new ATTRIB_INTGRAPH(graph, std::move(list));
}

}  // namespace

// Springs are tangent to their supports, so intersecting them would be ill-conditioned; the sheet already knows the
// answer.
BODY* blend_stage_two(BODY* sheet, BODY* blank) {
  dump_bodies(sheet, blank, "at start of blend2");
  // Lives until the function returns or throws, so the cache is cleared on both ways out.
  convexity_cache_scope const fresh_convexity;
  init_attrib_efint_list();

  for (ATTRIB_BLEND* blend : blends_of(sheet)) blend->attach_ints(sheet, blank);
  attach_efints(sheet, blank);
  attach_faceints(sheet, blank);
  dump_bodies(sheet, blank, "before face-face ints");

  BODY* const graph = bool_stage_one_protected(sheet, blank);
  retain_all_shells(graph, blank);
  fix_blend_containments(graph);
  ORVOExceptionCheck();
  return graph;
}

}  // namespace qel
