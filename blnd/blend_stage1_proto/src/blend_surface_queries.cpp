/*
 * Answers small questions about a blend and its surface: which type the blend is, whether the
 * surface is one of three parametric kinds, and whether a capping edge bends the same way as the
 * blend. No state is kept. Both capping tests look at the tangent bit of cap_edge_convexity before
 * they let the convex bit decide.
 */
#include "blnd/blend_stage1_proto/blend_surface_queries.hpp"

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1/vertex_walks.hpp"
#include "blnd/blend_stage1_imprint/blend_int.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "kernel/base/version.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

bl_blend_type get_blend_type(ATTRIB_BLEND const* att) {
  if (is_ATTRIB_CONST_ROUND(att)) return bl_type_round;
  if (is_ATTRIB_CONST_CHAMFER(att)) return bl_type_chamfer;
  auto const* variable = entity_cast<ATTRIB_VAR_BLEND>(att);
  return variable && version_at_least(14, 0, 0) && variable->is_VOR_VAR_CHAMFER() ? bl_type_chamfer : bl_type_other;
}

bool SUR_is_parametric_blend(surface const& sf) {
  return SUR_is_rb_blend(sf) || SUR_is_var_blend(sf) || SUR_is_pipe(sf);
}

// Gives 1 for agreement and -1 for a sharp edge of the other convexity. A missing coedge or a
// tangent edge without a partner gives 0.
int capping_univex(COEDGE* coedge, double t, bool convex) {
  if (!coedge) return 0;
  int const convexity = cap_edge_convexity(coedge->edge());
  if (!(convexity & cvty_tangent)) return ((convexity & cvty_convex) != 0) == convex ? 1 : -1;
  if (!coedge->partner()) return 0;

  auto const across = [t](COEDGE const* side) { return coedge_param_cross(side, by_sense_of(side, t)); };
  double const excess = across(coedge) - across(coedge->partner());
  // A tangent edge is judged by the difference between its two sides; an excess against the
  // blend's convexity gives 0, not -1.
  return (convex ? excess : -excess) <= QELresnor / QELresabs ? 1 : 0;
}

bool bl_intercept_univex(blend_int const* contact, bool convex, bool side) {
  if (!contact->boundary()) return true;
  COEDGE const* coedge = contact->capping_coed(side);
  if (!coedge) return false;
  int const convexity = cap_edge_convexity(coedge->edge());
  return (convexity & cvty_tangent) || ((convexity & cvty_convex) != 0) == convex;
}

}  // namespace qel
