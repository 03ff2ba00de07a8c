// Picking, from the intersection of two surfaces, the curve on which an edge of a cap is to lie.
#pragma once

#include "kernel/intersect/curve_curve.hpp"
#include "kernel/intersect/surface_surface.hpp"

namespace qel {

class COEDGE;
class EDGE;

// Null is ignored.
void bl_reverse_ssi(surf_surf_int* line);

// The distance in the parameter from `from` to `to`, travelling forwards or backwards. Negative only on a curve that is
// not periodic.
double bl_pspace_oriented_distance(curve const& path, bool forward, double from, double to);

// Where the edge's curve, unlimited, meets the surface nearest to `near_pos`. False when it does not; or when it does
// beyond the edge's ends, and then `off_edge` is set and the outputs are written all the same.
bool pos_from_edge_sur(EDGE const* edge, surface const* surf, QELbox const& box, opt_ref<QELposition const> near_pos,
                       double& edge_param, QELposition& position, opt_ref<bool> off_edge = NULL_REF);

// The crossing nearest ahead of the reference on `path`, which is the list's first curve or its second. Null unless it
// is at least `limit` ahead (`positive`), or at most that far behind.
curve_curve_int* bl_find_closest_cci(curve_curve_int* crossings, curve const& path, bool use_first, bool forward,
                                     opt_ref<double const> ref_param, QELposition const& ref_pos, double limit,
                                     bool positive);

enum cap_curve_side { cap_curve_enters = 0, cap_curve_along = 1, cap_curve_leaves = 2 };

// What the curve does to the coedge's face where it meets the coedge; the guess is a parameter of the coedge.
cap_curve_side bl_trim_cap_curve_with_blend_face(COEDGE const* coedge, opt_ref<double const> guess,
                                                 curve const* cap_curve, double cap_param, QELposition const& position);

// The one curve through both points, directed from the first to the second; of several, that which passes nearest to
// `near_pos` between them. Without both points it is simply the first curve, and the parameters are not set.
surf_surf_list cur_from_sur_sur_thru_pnt(surface const* first, surface const* second,
                                         opt_ref<QELposition const> thru_pos1, opt_ref<QELposition const> thru_pos2,
                                         opt_ref<QELposition const> near_pos, QELbox const& box, double& param1,
                                         double& param2);

// The same, from a point to the crossing with another curve that is nearest to `near_pos`. No fix calls this.
surf_surf_list cur_from_sur_sur_thru_pnt_crv(surface const* first, surface const* second,
                                             opt_ref<QELposition const> thru_pos, curve const* crossed,
                                             opt_ref<QELposition const> near_pos, QELbox const& box,
                                             QELposition& cross_pos, double& crossed_param, double& param1,
                                             double& param2, double tol);

// The curve of a mitre's side cap: from `furthest_pos` on `from`, across the blend face, to the edge of `to`.
// `near_pos` is a guess at that end, taken as exact if it lies on the edge and `intersect` is off, and is set to it.
surf_surf_list bl_mitre_find_sidecap_curve(surface const* furthest_blend_surf, surface const* closest_cap_surf,
                                           COEDGE const* from, COEDGE const* to, QELposition const& furthest_pos,
                                           QELbox const& box, bool intersect, QELposition& near_pos,
                                           double& coedge_param, double& param1, double& param2, double tol);

}  // namespace qel
