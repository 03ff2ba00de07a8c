// Geometric questions about spines and springs.
//
// `out_in`, where given, keeps only the places where the curve passes from outside the surface to inside (true) or from
// inside to outside (false).
#pragma once

#include <memory>

#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "kernel/intersect/curve_surface.hpp"

namespace qel {

class plane;
class straight;

// Whether the line hardly moves, all along, when its direction turns by so little.
bool is_slight_turn(double sine, straight const& line);

// Whether the relation is outside (with `out_in`) or inside (without), tangentially or not.
bool out_in_req(bool out_in, curve_surf_rel relation);

// The suitable hit nearest `near_pos`, or the first; null when there is none.
std::unique_ptr<curve_surf_int> int_from_cur_sur(curve const* cur, surface const* sf, QELbox const& box,
                                                 opt_ref<QELposition const> near_pos,
                                                 opt_ref<bool const> out_in = NULL_REF);
// The same as a parameter and a point, which are left alone when there is none.
bool pos_from_cur_sur(curve const* cur, surface const* sf, QELbox const& box, opt_ref<QELposition const> near_pos,
                      opt_ref<bool const> out_in, opt_ref<QELparameter> t, QELposition& point);

// Where the springs and the spine pass forwards through the plane; true when all that were asked for are found.
bool find_spring_points(ffblend_geom const* geom, plane const& section, QELbox const& box, opt_ref<QELposition> left,
                        opt_ref<QELposition> right, opt_ref<QELposition> centre);

// False when the spine bends more sharply than the blend can follow at any of `samples` places from t0 up to t1. All
// three curves are evaluated at the same parameter.
bool check_blgeom_cvtr_ok(curve const* left, curve const* right, curve const* spine, double radius, int samples,
                          double t0, double t1);

QELunit_vector perp(QELunit_vector const& v);

}  // namespace qel
