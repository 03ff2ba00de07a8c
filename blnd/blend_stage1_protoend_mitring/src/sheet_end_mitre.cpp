/*
 * Mitres the sheet ends of two blends that meet at a vertex. new_mitre_sheet_end sorts out the
 * special cases and classifies the vertex into a mitre_site, from which cut_sheet_ends finds the
 * end positions and the cross curve and makes the edges, or falls back on a tolerant mitre if
 * there is no such curve. `joined` tells the caller whether the sheets are stitched already.
 * Errors are trapped on the way, so that a case left to another kind of mitre can be told from a
 * failure.
 */
#include "blnd/blend_stage1_protoend_mitring/sheet_end_mitre.hpp"

#include "blnd/blend_stage1_protoend_mitring/src/end_classification.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/end_positions.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_cross_curve.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_sheet_edges.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_site.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/tolerant_mitre.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/messages/curve.hpp"
#include "kernel/base/messages/intersect.hpp"

namespace qel {

namespace {

// Blends that are all but tangent may meet in no one curve, nor their faces, or only in a point.
bool meet_in_a_curve(mitre_site& site) {
  bool found = false;
  // `found` stays false when an error breaks off the search. The two errors tested below then
  // count as no common curve; any other is raised again.
  outcome const traced = trap_errors([&] { found = find_mitre_end_positions(site) && find_mitre_cross_curve(site); });
  if (traced.error_number() != INTERSECT_NO_CONVERGENCE && traced.error_number() != CURVE_BAD_RANGE)
    check_outcome(traced);
  return found;
}

// Answers whether the sheets are joined already.
bool cut_sheet_ends(mitre_site& site) {
  classify_mitre_sheets(site);
  if (meet_in_a_curve(site)) {
    make_mitre_sheet_edges(site);
    return false;
  }
  fall_back_on_tolerant_mitre(site);
  return true;
}

}  // namespace

bool new_mitre_sheet_end(segend* this_segend, segend* other_segend, bool& joined, ENTITY_LIST& /*del_list*/,
                         opt_ref<bool> unhandled) {
  QEL_TRACE(blend1_module_header, 10, "\nnew_mitre_sheet_end called.");
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nMitre between segends :\nthis_segend ", *this_segend, "\nother_segend ",
                  *other_segend);
  joined = false;
  if (zero_width_segend(this_segend)) {
    QEL_TRACE(blend1_module_header, 30, "\nsheet end is pointy");
    return mitre_pointy_ends(this_segend, other_segend);
  }
  if (this_segend->blend_vertex != other_segend->blend_vertex || !other_segend->cross_sh_coed) return false;

  mitre_site site;
  site.unhandled = unhandled;
  bool const may_defer = unhandled && mitres_say_when_only_capping_will_do();
  if (!classify_mitre_vertex(site, this_segend, other_segend)) {
    QEL_TRACE(blend1_module_header, 10, "\nIntercepts not at boundary of adjacent faces. Too complex for mitreing.");
    // fail() has to raise here, since the next line needs `unhandled` to be present, which
    // may_defer ensures.
    if (!may_defer) site.fail(BL_MITRE_AWRY);
    *unhandled = true;
    return false;
  }
  if (bl_tol_hot.count() == 1 && do_tolerant_mitre(this_segend, other_segend)) {
    QEL_TRACE(blend1_module_header, 30, "\nDone mitre with tolerant modeling");
    joined = true;
    return true;
  }

  outcome const result = trap_errors([&] { joined = cut_sheet_ends(site); });
  // The flag is read before the trapped error is checked, so an error that came with it is dropped
  // and form_standard_mitre sees an unhandled mitre.
  if (may_defer && *unhandled) return false;
  check_outcome(result);
  if (mitres_replace_slivers() || site.shrunk_face) joined = replace_mitre_slivers(site, joined);
  return true;
}

}  // namespace qel
