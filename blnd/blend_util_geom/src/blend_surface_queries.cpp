/*
 * Decides whether the edge that caps a blend bends the same way, convex or concave, as the blend.
 * Both convexity tests read the bit flags from cap_edge_convexity and treat tangent edges apart
 * from sharp ones. A further test recognises parametric blend surfaces.
 */
#include "blnd/blend_util_geom/blend_surface_queries.hpp"

#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/base/fine_resolution.hpp"
#include "kernel/base/version.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

bool SUR_is_parametric_blend(surface const& sf) {
  return SUR_is_rb_blend(sf) || SUR_is_var_blend(sf) || SUR_is_pipe(sf);
}

int capping_univex(COEDGE* coedge, double t, bool convex) {
  if (!coedge) return 0;
  int const convexity = cap_edge_convexity(coedge->edge());
  // A sharp edge settles the matter: a convex edge with convex true gives 1, and with convex false
  // -1.
  if (!(convexity & cvty_tangent)) return ((convexity & cvty_convex) != 0) == convex ? 1 : -1;
  if (!coedge->partner()) return 0;
  if (ends_at_smooth_edges::any()) return 1;

  // Each side maps t to its own sense first, so both curvatures are taken at the same place on the
  // edge.
  auto const across = [t](COEDGE const* side) { return coedge_param_cross(side, by_sense_of(side, t)); };
  double const excess = across(coedge) - across(coedge->partner());
  return (convex ? excess : -excess) <= curvature_tolerance() ? 1 : 0;
}

bool bl_intercept_univex(blend_int const* contact, bool convex, contact_side side) {
  // Without a boundary nothing can disagree, whereas a boundary with no capping coedge fails.
  if (!contact->boundary()) return true;
  COEDGE const* coedge = contact->capping_coed(side);
  if (!coedge) return false;
  int const convexity = cap_edge_convexity(coedge->edge());
  return (convexity & cvty_tangent) || ((convexity & cvty_convex) != 0) == convex;
}

}  // namespace qel
