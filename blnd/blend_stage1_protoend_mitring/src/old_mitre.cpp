/*
 * Cuts one blend sheet against another that ends at the same vertex, one sheet per call. An
 * old_mitre_site carries the work: it is read from the two segends, classified by faces and
 * convexity, given its springs, then the corners of its left and right sides, and last its new
 * edges. Later steps read what earlier ones stored there, so their order matters. Pointy ends and
 * tolerant mitres leave early by paths of their own.
 */
#include "blnd/blend_stage1_protoend_mitring/src/old_mitre.hpp"

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_protoend_mitring/mitre_surface.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/end_classification.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/old_mitre_corner.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/old_mitre_edges.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/tolerant_mitre.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/topology/edge_convexity.hpp"

namespace qel {

namespace {

// A side with a shared face keeps same_cvxty false without any convexity being measured, so that
// flag says something only where same_face is false.
void classify_vertex(old_mitre_site& site) {
  mitre_side &left = site.left, &right = site.right;
  for (mitre_side* side : {&left, &right}) {
    side->same_face = side->lateral_coedge() == side->flanks[other_blend].edge_coedge;
    side->same_cvxty = !side->same_face && bl_edge_mid_cvx(side->lateral_coedge()->edge()) == site.convex;
  }
  site.other_evald = site.cross_coedge(other_blend)->edge()->geometry() != nullptr;
  // Mixed needs a lateral edge on both sides, with just one of them matching this blend: for a
  // convex blend, say, a convex edge on the left and a concave one on the right.
  site.four_edge_mixed = !left.same_face && !right.same_face && left.same_cvxty != right.same_cvxty;
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nthis_fwd ", site.blends[this_blend].forward, " other_fwd ",
                  site.blends[other_blend].forward, " other_evald ", site.other_evald, "\nthis_convex ", site.convex,
                  " other_convex ", site.convex, "\nsame_left ", left.same_face, " same_right ", right.same_face,
                  "\nsame_left_cvxty ", left.same_cvxty, " same_right_cvxty ", right.same_cvxty, "\nfour_edge_mixed ",
                  site.four_edge_mixed);
}

void find_springs(old_mitre_site& site) {
  mitre_side* const sides[] = {&site.left, &site.right};
  // In a sheet with a single cross edge the coedge before it is a spring. Anything else there
  // means a second cross edge.
  site.other_was_split = site.four_edge_mixed && !is_spring_edge(site.cross_coedge(other_blend)->previous()->edge());
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nother_was_split ", site.other_was_split);
  for (mitre_side* side : sides) {
    for (mitre_role const role : mitre_roles) side->flanks[role].spring = spring_beside_end(site, role, *side);
    // This blend's spring is later prolonged or intersected, so it must already have a curve.
    if (!side->flanks[this_blend].spring->edge()->geometry()) site.fail(BL_MITRE_TOO_CMPLX);
  }
  for (mitre_side const* side : sides) {
    if (find_expblend_attrib(side->flanks[this_blend].spring->partner()->face())) site.fail(BL_MITRE_AWRY);
    if (is_valid_edge_curve(side->flanks[other_blend].spring->edge())) continue;
    QEL_TRACE(blend1_module_header, 30, "\nInvalid curve found");
    site.fail(BL_MITRE_AWRY);
  }
}

}  // namespace

bool mitre_sheet_end(segend* this_segend, segend* other_segend, bool& joined) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nmitre_sheet_end starting\nthis_segend ", *this_segend, "\nother_segend ",
                  *other_segend);
  joined = false;
  if (zero_width_segend(this_segend)) {
    QEL_TRACE(blend1_module_header, 30, "\nsheet end is pointy");
    return mitre_pointy_ends(this_segend, other_segend);
  }
  if (this_segend->blend_vertex != other_segend->blend_vertex || !other_segend->cross_sh_coed) return false;

  old_mitre_site site;
  read_mitred_blends(site, this_segend, other_segend);
  classify_vertex(site);
  // The tolerant mitre settles both sheets at once, and joined tells the caller that no second
  // call is due.
  if (bl_tol_hot.count() == 1 && do_tolerant_mitre(this_segend, other_segend)) {
    QEL_TRACE(blend1_module_header, 30, "\nDone mitre with tolerant modeling");
    joined = true;
    return true;
  }

  find_springs(site);
  // Must come before the corners, since a shared face uses this surface to find its spring
  // crossing. Later it replaces the other blend's surface when the cross curve is intersected;
  // where it is not built, the pointer stays null and the face's own surface serves.
  if (!site.four_edge_mixed && !site.face_surface(other_blend).parametric()) {
    site.mitre_surface =
        find_bl_mitre_surface(site.left.flanks[this_blend].edge_coedge, site.left.flanks[other_blend].edge_coedge);
  }
  // False comes back only from springs that do not meet on a shared face; other failures are
  // raised.
  if (!find_old_mitre_corner(site, site.left) || !find_old_mitre_corner(site, site.right)) return false;
  make_old_mitre_edges(site);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nmitre_sheet_end ending with new sheet coedge ",
                  this_segend->cross_sh_coed);
  return true;
}

}  // namespace qel
