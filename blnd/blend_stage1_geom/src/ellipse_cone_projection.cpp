/*
 * Projects an ellipse onto a cone or cylinder by taking the feet of a few of its points and
 * rebuilding an ellipse from them. Parallel and tilted axes are handled separately, each refusing
 * the positions whose feet it cannot express. Refusals are traced and come back as an unset
 * point_cur. projected_axes does the rebuilding, and its square() must hold before as_ellipse is
 * used, because an ellipse can only be made from perpendicular axes.
 */
#include "blnd/blend_stage1_geom/src/ellipse_cone_projection.hpp"

#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

namespace {

point_cur refuse(char const* why) {
  QEL_TRACE(blending_module_header, 30, "%s", why);
  return {};
}

// From the feet of the ends of one axis of the ellipse, and of one end of the other.
struct projected_axes {
  projected_axes(ellipse const& ring, QELvector const& axis, cone const& target) {
    auto const foot = [&](QELvector const& reach) { return target.find_foot(ring.centre + reach).point; };
    QELposition const end = foot(axis);
    // The image's centre is halfway between the feet of opposite ends, which need not be the foot
    // of the ring's centre.
    centre = interpolate(0.5, end, foot(-axis));
    major = end - centre;
    minor = foot(ring.radius_ratio * cross(ring.normal, axis)) - centre;
  }

  // Far from the origin the angle between short axes is mostly rounding, so it is judged as a length too.
  bool square() const {
    // Dividing the dot product by the major length leaves the part of minor that runs along major,
    // which may be at most a hundredth of QELresabs.
    return perpendicular(major, minor) || std::abs(dot(major, minor)) < 0.01 * QELresabs * major.len();
  }

  point_cur as_ellipse(QELvector const& sense, bool circular) const {
    QELvector const normal = cross(major, minor);
    return point_cur(ellipse(centre, dot(normal, sense) < 0.0 ? -normal : normal, major,
                             circular ? 1.0 : minor.len() / major.len()));
  }

  QELposition centre;
  QELvector major;
  QELvector minor;
};

// The cross-section of the cylinder in the plane of the ellipse.
point_cur cylinder_section(ellipse const& ring, cone const& cylinder) {
  ellipse const& base = cylinder.base;
  QELposition const centre = base.centre + dot(ring.centre - base.centre, base.normal) * base.normal;
  // A circular section may put its major axis anywhere, so it follows the ring's; an elliptical
  // one must keep its own.
  QELvector const major = base.circular() ? base.major_axis_length() * normalise(ring.major_axis) : base.major_axis;
  return point_cur(ellipse(centre, ring.normal, major, base.radius_ratio));
}

point_cur along_parallel_axis(ellipse const& ring, cone const& target) {
  QEL_TRACE(blending_module_header, 30, "\naxes parallel\n");
  double const apart = cross(target.base.centre - ring.centre, ring.normal).len();
  // With the axes apart, only a cylinder keeps the feet in the ring's plane. At 2 apart, a ring of
  // major length 3 is accepted and one of major length 1 refused.
  if (apart > QELresabs) {
    if (!target.cylinder()) return refuse("\ncone not cylindrical");
    if (apart - ring.major_axis_length() > QELresabs) return refuse("\ncone axis not within ellipse");
    return cylinder_section(ring, target);
  }
  if (target.circular() && target.cylinder()) return cylinder_section(ring, target);
  if (!ring.circular() && !biparallel(ring.major_axis, target.base.major_axis)) {
    return refuse("\ncone and ellipse differ in orientation");
  }

  projected_axes const feet(ring, ring.major_axis, target);
  // All the sampled feet have run together, which is a valid answer only at the apex. A cylinder
  // has none, so that is tested first.
  if (feet.major.is_zero() && feet.minor.is_zero()) {
    return !target.cylinder() && feet.centre == target.get_apex() ? point_cur(target.get_apex(), 0.0) : point_cur();
  }
  return feet.square() ? feet.as_ellipse(ring.normal, ring.circular() && target.circular())
                       : refuse("\nnon-orthog. axes");
}

point_cur along_crossing_axis(ellipse const& ring, cone const& target) {
  QEL_TRACE(blending_module_header, 30, "\naxes not parallel\n");
  ellipse const& base = target.base;
  QELvector const tilt = cross(ring.normal, base.normal);
  QELunit_vector const hinge = normalise(tilt);
  // The hinge is square to both axes, so this component is the distance between them; beyond
  // tolerance they pass without meeting.
  if (tilt.len() <= QELresnor || std::abs(dot(ring.centre - base.centre, hinge)) > QELresabs) {
    return refuse("\nnon-parallel axes do not intersect");
  }
  auto const askew = [&](ellipse const& e) { return !e.circular() && !perpendicular(e.major_axis, hinge); };
  if (askew(ring) || askew(base)) return refuse("\nnon-elliptical projection");

  // A circle has no preferred axis, so the one square to the hinge is chosen, in the plane that
  // holds both axes.
  QELvector const axis = ring.circular() ? ring.major_axis_length() * cross(hinge, ring.normal) : ring.major_axis;
  projected_axes const feet(ring, axis, target);
  return feet.square() ? feet.as_ellipse(ring.normal, false) : refuse("\naxes not orthog.");
}

}  // namespace

point_cur project_ellipse_to_cone(ellipse const& ring, cone const& target) {
  QEL_TRACE(blending_module_header, 30, "\nprojecting ellipse to cone");
  // The allowed angle shrinks as the ring grows, so that the tilt lifts the end of its major axis
  // by about a tenth of QELresabs, but it never drops below ten times QELresnor.
  double const angle = std::max(QELresabs / (10.0 * ring.major_axis_length()), 10.0 * QELresnor);
  return biparallel(ring.normal, target.base.normal, angle) ? along_parallel_axis(ring, target)
                                                            : along_crossing_axis(ring, target);
}

}  // namespace qel
