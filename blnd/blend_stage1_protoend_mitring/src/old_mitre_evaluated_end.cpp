/*
 * Brings this sheet's corner to the one the other, already cut sheet ended with. If the two
 * coincide, at most the cross edge needs splitting. If the target lies on this spring's unbounded
 * curve, the corner moves or the spring is prolonged; otherwise a curve is laid across the other
 * blend's support, which may have to be extended first.
 */
#include "blnd/blend_stage1_protoend_mitring/src/old_mitre_evaluated_end.hpp"

#include "blnd/blend_stage1_proto/remote_intervals.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/old_mitre_corner.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace old_mitre_steps;

namespace {

// So that it matches the two parts of the other sheet's cross curve.
void split_cross_edge(old_mitre_site const& site) {
  COEDGE*& across = site.blends[this_blend].section->cross_sh_coed;
  if (!site.other_was_split || is_spring_edge(across->next()->edge())) return;
  QEL_TRACE(blend1_module_header, 40, "\nSplit edge at start of other_sheet_coed");
  bl_split_edge(across, site.cross_coedge(other_blend));
  // The name is a reference into the section, so stepping back here changes the section's own
  // cross coedge.
  across = across->previous();
}

void reach_along_spring(old_mitre_site const& site, mitre_side& side, double t) {
  EDGE const* spring = side.flanks[this_blend].spring->edge();
  // At a mixed vertex the corner moves only if the target falls within the spring's edge at t. A
  // target beyond it is reached by prolonging the spring.
  if (side.same_cvxty || (site.four_edge_mixed && pt_on_edge(side.pos, t, spring))) {
    move_corner(site, side, side.pos);
  } else {
    continue_spring(side);
  }
}

bool find_curve_on_extended_support(old_mitre_site const& site, mitre_side& side, surface const& support) {
  if (!is_spline(&support)) return false;
  QELposition const& corner = side.flanks[this_blend].corner()->position();
  // Twice the gap leaves room past the target: corners 3 apart ask for an extension of 6.
  auto const extended = blend_new_extend_spline(as<spline>(support), corner, 2.0 * distance(corner, side.pos));
  if (!extended || !find_lateral_curve(site, side, *extended)) return false;
  // Comes last, so a failed search leaves the support face as it was.
  adopt_extended_surface(other_lateral_face(side), *extended, site.blends[this_blend].face);
  return true;
}

void reach_across_support(old_mitre_site& site, mitre_side& side) {
  std::unique_ptr<surface> const support = other_lateral_surface(side);
  if (!find_lateral_curve(site, side, *support) && !find_curve_on_extended_support(site, side, *support)) {
    site.fail(BL_MITRE_AWRY);
  }
  QELposition const corner = side.flanks[this_blend].corner()->position();
  move_corner(site, side, corner);

  COEDGE const* other_spring = side.flanks[other_blend].spring;
  QELunit_vector const into_other =
      side.which == left_side ? -coedge_end_dir(other_spring) : coedge_start_dir(other_spring);
  bool const mixed_gap = dot(corner - side.pos, into_other) > 0.0;
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nmxd_", side.which == left_side ? "left" : "right", "_gap_exists ",
                  mixed_gap);
  // Differing convexity alone calls for a cap except at a mixed vertex, where the sign decides
  // too. A step of (2,0,0) from side.pos to the corner along a direction (1,0,0) gives 2 and a
  // cap; against (-1,0,0) it gives -2 and none.
  site.capping[side.which] = !side.same_cvxty && (!site.four_edge_mixed || mixed_gap);
  side.flanks[this_blend].cap_pos = side.which == left_side ? other_spring->start_pos() : other_spring->end_pos();
}

}  // namespace

void reach_evaluated_corner(old_mitre_site& site, mitre_side& side) {
  mitre_flank const& own = side.flanks[this_blend];
  side.pos = side.flanks[other_blend].corner()->position();
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nthis corner ", own.corner()->position(), "\nother corner ", side.pos);
  if (side.pos == own.corner()->position()) return split_cross_edge(site);

  double t = 0.0;
  // Tested on the curve without its limits, so that a target past the spring's end still counts as
  // lying on it.
  if (own.spring->edge()->geometry()->equation().unsubset()->test_point_tol(side.pos, QELresabs, NULL_REF, t)) {
    reach_along_spring(site, side, t);
  } else {
    reach_across_support(site, side);
  }
}

}  // namespace qel
