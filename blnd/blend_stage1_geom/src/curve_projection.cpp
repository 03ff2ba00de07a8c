/*
 * Finds the curve traced by the feet of a line or an ellipse on a plane, cone, sphere or torus,
 * and hands interpolated curves on to another routine. The entry point at the end picks the route
 * by curve type, and a helper for each pairing of curve and surface returns a point, a curve, or
 * an unset point_cur when it has no answer. The helpers choose the axes of an ellipse to suit the
 * shape, so its parameters are brought into step with the original afterwards. A curve gets its
 * range first and its cross surface next, whereas a point is returned with neither.
 */
#include "blnd/blend_stage1_geom/src/curve_projection.hpp"

#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_stage1_geom/src/ellipse_cone_projection.hpp"
#include "blnd/blend_stage1_geom/src/interpolated_projection.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/intersect/linear.hpp"

namespace qel {

namespace {

// The direction is scaled by the line's parameter speed before it is flattened, and the length
// left over becomes the speed of the image, so equal parameters stay foot to foot. A line of scale
// 2 at 60 degrees to the plane leaves a vector of length 1, hence an image that moves 1 per unit
// of parameter. A line along the normal has a single foot.
point_cur line_onto_plane(straight const& line, plane const& target) {
  QELposition const root = line.root_point - target.signed_distance(line.root_point) * target.normal;
  if (biparallel(line.direction, target.normal)) return {root, 0.0};
  QELvector const along = perpendicular_part(line.param_scale * line.direction, target.normal);
  return point_cur(straight(root, along, along.len()));
}

bool is_axis_of(straight const& line, cone const& target) {
  QELvector const out = line.root_point - target.base.centre;
  return cross(out, line.direction).is_zero() && cross(out, target.base.normal).is_zero();
}

point_cur line_onto_cone(straight const& line, cone const& target) {
  QELunit_vector const& axis = target.base.normal;
  // The triple product vanishes when the line lies in one plane with the cone's axis. Otherwise
  // the feet would wander across generators and make no straight line.
  if (!is_slight_turn(triple_product(normalise(line.root_point - target.base.centre), axis, line.direction), line))
    return {};
  QELposition const root = target.find_foot(line.root_point).point;
  if (std::abs(cross(line.direction, axis).len() - std::abs(target.cosine_angle)) < QELresnor) return {root, 0.0};

  // The generator through the root's foot leans from the axis towards the radial by the cone's
  // half angle. On a cylinder the sine is zero and it runs parallel to the axis.
  QELunit_vector const radial = normalise(perpendicular_part(root - target.base.centre, axis));
  QELvector const generator = target.cosine_angle * axis + target.sine_angle * radial;
  // A generator has no sense of its own, so it is reversed where it would run against the line.
  return point_cur(straight(root, dot(generator, line.direction) < 0.0 ? -generator : generator));
}

// The feet lie on a great circle, which cannot share the line's parameters.
point_cur line_onto_sphere(straight const& line, sphere const& target) {
  QELvector const out = line.root_point - target.centre;
  if (cross(out, line.direction).is_zero()) return {};
  // The major axis points at the foot of the line's root, which puts angle zero of the circle
  // there.
  QELvector const major = std::abs(target.radius) * normalise(out);
  if (std::abs(dot(out, line.direction)) < QELresabs) return {target.centre + major, 0.0};
  return point_cur(ellipse(target.centre, cross(out, line.direction), major));
}

point_cur project_line(straight const& line, surface const& target) {
  // Spheres leave before the limit is applied below, since a line's range means nothing as angles
  // on a circle.
  if (is_sphere(&target)) return line_onto_sphere(line, as<sphere>(target));
  point_cur feet = is_plane(&target)  ? line_onto_plane(line, as<plane>(target))
                   : is_cone(&target) ? line_onto_cone(line, as<cone>(target))
                                      : point_cur();
  if (feet.is_curve() && line.subsetted()) feet.cur()->limit(line.param_range());
  return feet;
}

point_cur ellipse_onto_plane(ellipse const& ring, plane const& target) {
  QELunit_vector const& normal = target.normal;
  QELposition const centre = ring.centre - target.signed_distance(ring.centre) * normal;
  // Seen edge on, the ring flattens onto the line in which its own plane meets the target.
  if (perpendicular(ring.normal, normal)) return point_cur(straight(centre, cross(normal, ring.normal)));

  // The shadows of the axes are conjugate; turning the parameter makes them the principal ones.
  double const rise1 = dot(ring.major_axis, normal), rise2 = dot(ring.minor_axis(), normal);
  QELvector const shadow1 = ring.major_axis - rise1 * normal, shadow2 = ring.minor_axis() - rise2 * normal;
  bool const level1 = std::abs(rise1) < QELresabs, level2 = std::abs(rise2) < QELresabs;
  // Twice the dot product of the shadows is -2 * rise1 * rise2, because the ring's axes are
  // perpendicular. For a unit circle tilted 60 degrees with both rises 0.612, the shadows have
  // equal length, the turn is -45 degrees and the axes come out as 1 and 0.5. With one rise near
  // zero the shadows are already perpendicular and no turn is needed.
  double const turn =
      level1 || level2 ? 0.0 : 0.5 * std::atan2(-2.0 * rise1 * rise2, shadow1.len_sq() - shadow2.len_sq());
  QELvector major = std::cos(turn) * shadow1 + std::sin(turn) * shadow2;
  QELvector minor = std::cos(turn) * shadow2 - std::sin(turn) * shadow1;

  bool const by_length = circles_are_told_by_the_length_of_their_axes();
  bool circular =
      by_length ? ring.circular() && level1 && level2 : std::abs(minor.len() / major.len() - 1.0) < QELresabs;
  // Skipping the turn can leave the longer shadow in second place, so the two are exchanged to
  // keep the ratio at most 1.
  if (!circular && minor.len() > major.len()) std::swap(major, minor);
  // Here the axes are compared as lengths, not as a ratio, and a near circle takes the mean of the
  // two as its radius.
  if (!circular && by_length && major.len() - minor.len() < QELresabs) {
    circular = true;
    major = 0.5 * (major.len() + minor.len()) * normalise(major);
  }
  // The normal is flipped where necessary so that the image turns the same way as the ring, which
  // the parameter shift in project_ellipse relies on.
  return point_cur(ellipse(centre, dot(normal, ring.normal) < 0.0 ? -normal : normal, major,
                           circular ? 1.0 : minor.len() / major.len()));
}

point_cur ellipse_onto_sphere(ellipse const& ring, sphere const& target) {
  QELvector const to_centre = target.centre - ring.centre;
  double const radius = std::abs(target.radius);
  // When the ring's plane holds the sphere's centre, every foot stays in that plane and so on its
  // great circle.
  if (std::abs(dot(to_centre, ring.normal)) < QELresabs) {
    return point_cur(ellipse(target.centre, ring.normal, radius * normalise(ring.major_axis)));
  }
  if (!ring.circular() || !cross(to_centre, ring.normal).is_zero()) return {};
  // The ring is scaled about the sphere's centre until it touches the sphere. A ring of radius 3
  // at height 4 is 5 from the centre, so a sphere of radius 10 gives scale 2, a circle of radius 6
  // at height 8.
  double const scale = radius / (to_centre + ring.major_axis).len();
  return point_cur(ellipse(target.centre - scale * to_centre, ring.normal, scale * ring.major_axis));
}

point_cur ellipse_onto_torus(ellipse const& ring, torus const& target) {
  QELvector const to_centre = target.centre - ring.centre;
  QELunit_vector const radial = normalise(ring.major_axis);
  double const tube = std::abs(target.minor_radius);
  bool const level = std::abs(dot(to_centre, target.normal)) < QELresabs;

  if (biparallel(ring.normal, target.normal)) {
    if (level) {
      bool const inner = ring.minor_axis().len() < target.major_radius;
      return point_cur(ellipse(target.centre, ring.normal, (target.major_radius + (inner ? -tube : tube)) * radial));
    }
    if (!ring.circular() || !cross(to_centre, ring.normal).is_zero()) return {};
    // The foot of one ring point is found in the half plane through the axis and then swept round.
    // With major radius 10 and tube 2, a ring of radius 13 at height 4 is (3, 4) from the core, so
    // the circle has radius 11.2 and height 1.6.
    QELposition const core = target.centre + target.major_radius * radial;
    QELposition const foot = core + tube * normalise(ring.centre + ring.major_axis - core);
    QELposition const centre = proj_pt_to_line(foot, target.centre, target.normal);
    return point_cur(ellipse(centre, ring.normal, foot - centre));
  }
  bool const round_the_tube =
      level && perpendicular(ring.normal, target.normal) && std::abs(to_centre.len() - target.major_radius) < QELresabs;
  return round_the_tube ? point_cur(ellipse(ring.centre, ring.normal, tube * radial)) : point_cur();
}

point_cur ellipse_onto(ellipse const& ring, surface const& target) {
  switch (target.type()) {
    case plane_type: return ellipse_onto_plane(ring, as<plane>(target));
    case cone_type: return project_ellipse_to_cone(ring, as<cone>(target));
    case sphere_type: return ellipse_onto_sphere(ring, as<sphere>(target));
    case torus_type: return ellipse_onto_torus(ring, as<torus>(target));
    default: orvo_printf("falling thru default"); return {};
  }
}

point_cur project_ellipse(ellipse const& ring, surface const& target) {
  QEL_TRACE(blending_module_header, 30, "\nprojecting ellipse to surface");
  point_cur feet = ellipse_onto(ring, target);
  if (!feet.is_curve() || !is_ellipse(feet.cur())) return feet;

  // Where the major axis is not the image of the ring's, the parameters must be brought back into step.
  auto& image = as<ellipse>(*feet.cur());
  // An ellipse's param_off is the parameter at the end of its major axis. If the ring's major end
  // has its foot a quarter turn along the image, taking that quarter turn off the offset gives
  // both points the same parameter. A lag shorter than QELresabs along the curve counts as none.
  double const lag = image.foot_param(target.find_foot(ring.centre + ring.major_axis).point);
  image.param_off = ring.param_off - (std::abs(lag) * image.major_axis_length() < QELresabs ? 0.0 : lag);
  if (!ring.periodic()) image.limit(ring.param_range());
  return feet;
}

}  // namespace

point_cur_surf project_curve_to_surface(curve const& cur, surface const& target, opt_ref<surface const> reference,
                                        double offset, QELinterval const& interval, double fit_tol) {
  QEL_TRACE(blending_module_header, 30, "\nprojecting curve to surface");
  point_cur feet;
  if (is_intcurve(&cur)) {
    return project_intcurve_to_surface(as<intcurve>(cur), target, reference, offset, interval, fit_tol);
  } else if (is_ellipse(&cur)) {
    feet = project_ellipse(as<ellipse>(cur), target);
  } else if (straight const* line = as<straight>(&cur)) {
    if (is_cone(&target) && is_axis_of(*line, as<cone>(target))) return point_cur_surf(target);
    feet = project_line(*line, target);
  }

  if (feet.is_point()) return point_cur_surf(std::move(feet));
  if (!feet.is_curve()) return {};
  feet.set_range(interval);
  // The cross surface is optional; without one the curve goes out with no auxiliary surface.
  if (std::unique_ptr<surface> const aux = cross_surface(*feet.cur(), target)) feet.set_aux_surf(*aux);
  point_cur_surf result(std::move(feet));
  QEL_TRACE_ITEMS(blending_module_header, 30, "\nnew result is ", result);
  return result;
}

}  // namespace qel
