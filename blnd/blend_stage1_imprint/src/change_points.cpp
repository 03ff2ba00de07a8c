/*
 * Gives a root finder two scalar functions along the spine of a blend surface. One vanishes where
 * the normal of a neighbouring surface at the contact lies in the plane of the ball's radius and
 * the spine direction; the other vanishes where the spine crosses a plane set up at a vertex. Both
 * cut a section with eval_section and build value and derivatives from it. Each keeps its last
 * result under its parameter and returns a reference to it, so an evaluation at another parameter
 * overwrites what an earlier call returned.
 */
#include "blnd/blend_stage1_imprint/change_points.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

std::unique_ptr<BOUNDED_CURVE> bounded_spine(blend_spl_sur const& blend) {
  return std::make_unique<BOUNDED_CURVE>(&blend.spine(), blend.spine().param_range());
}

// A unit vector and how it turns; the turn is QELnull in every part when it is not known.
struct turning_direction {
  QELvector n;
  QELvector rate;
  bool known = false;
  bool rate_known = false;
};

// From the centre of the ball to the contact. Where the ball has shrunk to a point, the limit.
turning_direction towards_contact(v_bl_contacts const& slice, pt_derivs const& contact, bool beyond_middle) {
  constexpr double zero_radius_in_resabs = 0.01;
  QELvector const reach = contact.P - slice.spine.P;
  QELvector const reach_rate = contact.deriv(1) - slice.spine.deriv(1);
  if (double const radius = reach.len(); radius > zero_radius_in_resabs * QELresabs) {
    QELvector const n = reach / radius;
    // The derivative of a unit vector is the part of the rate square to it, divided by the length.
    // With n = (1,0,0), a rate of (3,4,0) and radius 2 this gives (0,2,0).
    return {n, (reach_rate - dot(n, reach_rate) * n) / radius, true, true};
  }
  // Near a zero at t0 the reach is about rate * (t - t0). At the far end of the spine t - t0 is
  // negative, hence the change of sign there.
  if (reach_rate.len() >= QELresnor) return {(beyond_middle ? -1.0 : 1.0) * reach_rate / reach_rate.len(), {}, true};
  // If the first derivative vanishes too, the reach grows with the square of t - t0, which has the
  // same sign on both sides, so no flip is needed.
  QELvector const bend = contact.deriv(2) - slice.spine.deriv(2);
  return bend.len() > 0.0 ? turning_direction{bend / bend.len(), {}, true} : turning_direction{};
}

}  // namespace

struct CHANGE_POINT_FUNCTION::face_normal {
  QELvector N;
  QELvector rate;
};

CHANGE_POINT_FUNCTION::CHANGE_POINT_FUNCTION(blend_spl_sur const& blend_surface, surface const& beside,
                                             pcurve const* edge_on_face, bool on_right)
    : CURVE_FUNCTION(bounded_spine(blend_surface), QELresnor),
      blend_(blend_surface),
      beside_(BSF_make_bounded_surface(&beside, beside.param_range())),
      edge_on_face_(edge_on_face),
      side_(side_from_flag(!on_right)),
      value_(bcu()) {}

CHANGE_POINT_FUNCTION::~CHANGE_POINT_FUNCTION() = default;

bool CHANGE_POINT_FUNCTION::find_normal(QELposition const& contact, QELvector const (&motion)[2],
                                        face_normal& found) const {
  SVEC point(beside_.get());
  point.parametrise(contact);
  QELpar_vec rate[1];
  if (point.param_derivs({motion, 1}, rate) < 1) {
    // At a pole or an apex only the edge's own parameter curve tells from where the contact comes.
    if (!edge_on_face_) return false;
    // The parameter found on the support curve is used unchanged on the parameter curve, so the
    // two must run alike.
    double const t = blend_.support(index_of(side_)).get_curve()->param(contact);
    point.overwrite(edge_on_face_->eval_position(t));
  }
  if (point.get_normals(1) < 0) return false;
  // Chain rule: with du = 2 and dv = 0 the normal turns at twice Nu per unit of spine parameter.
  found = {point.N(), rate[0].du * point.Nu() + rate[0].dv * point.Nv()};
  return true;
}

CHANGE_POINT_FVAL const& CHANGE_POINT_FUNCTION::curve_fval(CVEC const& point) {
  double const t = point.t();
  // An exact comparison is enough, as it only spares a repeated call at the same parameter.
  if (value_.t == t) return value_;
  v_bl_contacts const slice = blend_.eval_section(t, 2);
  pt_derivs const& contact = slice.contact[index_of(side_)];
  QELvector const& along = slice.spine.deriv(1);

  face_normal normal;
  if (slice.level < 2 || !find_normal(contact.P, {contact.deriv(1), contact.deriv(2)}, normal)) {
    value_.overwrite_cvec(point, slice.level < 2 ? QELnull : 0.0);
    return value_;
  }
  turning_direction const to_contact = towards_contact(slice, contact, t > blend_.spine_range().mid_pt());
  value_.tangent = false;
  if (!to_contact.known) {
    value_.overwrite_cvec(point, QELnull);
    return value_;
  }

  constexpr double touching_in_resabs = 0.1;
  constexpr double root_slack = 10.0;
  // The neighbour's normal may point either way, so the one nearer to the radius is taken before
  // measuring the angle.
  QELvector const nearer_normal = dot(to_contact.n, normal.N) > 0.0 ? normal.N : -normal.N;
  // For a very large ball that is finer than a root is known.
  double const angle_allowed =
      std::max(touching_in_resabs * QELresabs / (contact.P - slice.spine.P).len(), root_slack * QELresnor);
  value_.tangent = (to_contact.n - nearer_normal).len() < angle_allowed;
  // Scaled by the spine's speed, so the test doesn't depend on how the spine is parametrised.
  value_.stationary = contact.deriv(1).len() < touching_in_resabs * QELresabs * along.len();

  QELvector const across = cross(to_contact.n, along);
  // Product rule on N . (n x s'), with s' and s'' the spine derivatives: one term for each of the
  // three factors that vary. Without a known turn of n the derivative is passed on as QELnull.
  double const slope = dot(normal.rate, across) +
                       dot(normal.N, cross(to_contact.n, slice.spine.deriv(2)) + cross(to_contact.rate, along));
  value_.overwrite_cvec(point, dot(normal.N, across), to_contact.rate_known ? slope : QELnull);
  return value_;
}

// Normally the plane stands at the vertex, square to the leaving coedge. An edge without geometry
// at a cone's apex has no direction, so the cone's axis serves instead and the plane moves back
// from the apex, away from the base. With radius 2 and a sine of 0.5 it lies one unit beyond the
// apex.
plane plane_of_departure(COEDGE const* leaving, double radius) {
  QELposition const vertex = leaving->start()->position();
  if (leaving->edge()->geometry() || !coedge_start_at_apex(leaving) || !is_CONE(leaving->face()->geometry()))
    return plane(vertex, coedge_start_dir(leaving));
  auto const& sides = as<cone>(leaving->face()->geometry()->equation());
  QELunit_vector const axis = normalise(sides.base.centre - vertex);
  return plane(vertex - radius * std::fabs(sides.sine_angle) * axis, axis);
}

VTX_CHANGE_POINT_FUNCTION::VTX_CHANGE_POINT_FUNCTION(blend_spl_sur const& blend_surface, COEDGE const* leaving,
                                                     double radius)
    : CURVE_FUNCTION(bounded_spine(blend_surface), QELresnor),
      blend_(blend_surface),
      departure_(plane_of_departure(leaving, radius)),
      value_(bcu()) {}

CURVE_FVAL const& VTX_CHANGE_POINT_FUNCTION::curve_fval(CVEC const& point) {
  if (value_.t == point.t()) return value_;
  pt_derivs const spine = blend_.eval_section(point.t(), 2).spine;
  QELunit_vector const& along = departure_.normal;
  // The signed distance of the ball's centre from the plane, positive on the side its normal
  // points to. The plane is fixed, so the derivatives are just projections of the spine's.
  value_.overwrite_cvec(point, dot(spine.P - departure_.root_point, along), dot(spine.deriv(1), along),
                        dot(spine.deriv(2), along));
  return value_;
}

}  // namespace qel
