/*
 * Finds where the mitre's cross curve ends on the left and on the right. Each side goes one of two
 * ways: on a shared face the end is sought where the springs meet, otherwise on the single edge
 * between the supports. The site must be fully classified first, springs included.
 */
#include "blnd/blend_stage1_protoend_mitring/src/end_positions.hpp"

#include "blnd/blend_stage1_protoend_mitring/src/edge_positions.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/end_classification.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_site.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/shared_face_positions.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/version_changes.hpp"

namespace qel {

namespace {

char const* name_of(mitre_side const& side) { return side.which == left_side ? "left" : "right"; }

bool end_on_shared_face(mitre_site const& site, mitre_side& side, mitre_side const& opposite_side) {
  QEL_TRACE(blend1_module_header, 30, "\nBlends share same support face on %s of mitre.", name_of(side));
  // The surfaces touch where the springs cross, and the traced curve stops there by itself.
  if (side.tangent && !site.cone_case) return true;

  // The convexity is taken from the opposite side, because a side with a shared face has no
  // lateral edge to supply one.
  side.known = find_same_face_pos(side.flanks[this_blend], side.flanks[other_blend], site.vertex->position(),
                                  opposite_side.same_cvxty, site.mitre_surface.get(), side.pos);
  if (!side.known) QEL_TRACE(blend1_module_header, 20, "\nFailed to find same face position.");
  // A tangent side may succeed with known still false, so a caller must test known before it uses
  // pos.
  return side.known || (side.tangent && tangent_springs_may_never_cross());
}

bool end_on_lateral_edge(mitre_site const& site, mitre_side& side) {
  // Must come before the search, which assumes just one edge between the supports.
  if (!one_intervening_edge(site, side)) {
    QEL_TRACE(blend1_module_header, 10, "\nMore than one intervening edge on %s of mitre.", name_of(side));
    site.fail(BL_MITRE_TOO_CMPLX);
  }
  QEL_TRACE(blend1_module_header, 30, "\nDifferent support faces on %s of mitre.", name_of(side));
  side.known = find_int_edge_pos(site, side);
  if (!side.known)
    QEL_TRACE(blend1_module_header, 20, "\nFailed to find intersections on %s side of mitre.", name_of(side));
  return side.known;
}

bool find_end(mitre_site const& site, mitre_side& side, mitre_side const& opposite_side) {
  return side.same_face ? end_on_shared_face(site, side, opposite_side) : end_on_lateral_edge(site, side);
}

}  // namespace

bool find_mitre_end_positions(mitre_site& site) {
  // The right side is not tried once the left has failed, and then keeps its earlier values.
  return find_end(site, site.left, site.right) && find_end(site, site.right, site.left);
}

}  // namespace qel
