/*
 * Moves a surface along its normal by a signed distance, giving a surface of the same kind, the
 * curve or point it shrinks to, or nothing. offset_by_kind picks the function for the kind of
 * surface, and cylinders, spheres, tori and tubes then ask fate_of what becomes of the radius. A
 * spline gives a result just where it is a tube shrinking to its spine, which as_tube recognises.
 */
#include "blnd/blend_stage1_geom/src/offset_surfaces.hpp"

#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

// A radius is signed, negative where the normal points at the centre, so an offset always adds to it.

namespace {

enum class fate { survives, collapses, turns_inside_out };

// A radius of -5 survives a distance of 3 as -2, collapses at 5, and is turned inside out at 7,
// where the sum 2 has the other sign.
fate fate_of(double radius, double distance) {
  if (std::abs(radius + distance) <= QELresabs) return fate::collapses;
  return (radius + distance > 0.0) == (radius > 0.0) ? fate::survives : fate::turns_inside_out;
}

point_cur_surf offset_cylinder(cone const& cylinder, double distance, opt_ref<QELbox const> box) {
  ellipse const& base = cylinder.base;
  double const radius = std::copysign(base.major_axis_length(), cylinder.cosine_angle);
  fate const outcome = fate_of(radius, distance);
  if (outcome == fate::collapses) return point_cur_surf(point_cur(straight(base.centre, base.normal), box));
  if (outcome == fate::turns_inside_out) return {};
  // The scale is positive because a surviving radius keeps its sign: -5 moved by 3 gives 0.4. The
  // sign itself goes into the cosine.
  return point_cur_surf(cone(base.centre, base.normal, (radius + distance) / radius * base.major_axis, 1.0, 0.0,
                             std::copysign(1.0, radius)));
}

// The base is widened or slid along the axis, whichever cannot take it past the apex.
point_cur_surf offset_cone(cone const& sf, double distance) {
  ellipse base(sf.base.centre, sf.base.normal, sf.base.major_axis);
  // With a sine of 0.6 and a cosine of 0.8, a distance of 4 widens the radius by 5, and a distance
  // of -3 slides the base by 5 along its normal.
  if ((sf.cosine_angle < 0.0) == (distance < 0.0)) {
    base.major_axis += distance / sf.cosine_angle * normalise(base.major_axis);
  } else {
    base.centre -= distance / sf.sine_angle * base.normal;
  }
  return point_cur_surf(cone(base, sf.sine_angle, sf.cosine_angle));
}

point_cur_surf offset_sphere(sphere const& ball, double distance) {
  fate const outcome = fate_of(ball.radius, distance);
  if (outcome == fate::collapses) return point_cur_surf(point_cur(ball.centre, 0.0));
  return outcome == fate::survives
             ? point_cur_surf(sphere(ball.centre, ball.radius + distance, ball.pole_dir, ball.uv_oridir))
             : point_cur_surf();
}

point_cur_surf offset_torus(torus const& ring, double distance, opt_ref<QELbox const> box) {
  // Just the tube radius changes, so a collapse leaves the circle through the middle of the tube.
  fate const outcome = fate_of(ring.minor_radius, distance);
  if (outcome == fate::turns_inside_out) return {};
  if (outcome == fate::survives) {
    return point_cur_surf(
        torus(ring.centre, ring.normal, ring.major_radius, ring.minor_radius + distance, ring.origin_dir));
  }
  return point_cur_surf(point_cur(ellipse(ring.centre, ring.normal, ring.major_radius * ring.origin_dir), box));
}

point_cur_surf collapse_tube(spline const& sf, double distance) {
  std::optional<tube> const found = as_tube(sf);
  bool const collapses = found && fate_of(found->radius, distance) == fate::collapses;
  // A spline that is no tube, or a tube that would survive, gives an unset result as well.
  return collapses ? point_cur_surf(point_cur(*found->spine)) : point_cur_surf();
}

point_cur_surf offset_by_kind(surface const& sf, double distance, opt_ref<QELbox const> box) {
  switch (sf.type()) {
    case plane_type: {
      auto const& flat = as<plane>(sf);
      return point_cur_surf(plane(flat.root_point + distance * flat.normal, flat.normal));
    }
    case cone_type: {
      auto const& conic = as<cone>(sf);
      // The offset of an elliptical cone is not itself a cone, so the result stays unset.
      if (!conic.circular()) return {};
      return conic.cylinder() ? offset_cylinder(conic, distance, box) : offset_cone(conic, distance);
    }
    case sphere_type: return offset_sphere(as<sphere>(sf), distance);
    case torus_type: return offset_torus(as<torus>(sf), distance, box);
    case spline_type: return collapse_tube(as<spline>(sf), distance);
    default: return {};
  }
}

}  // namespace

std::optional<tube> as_tube(surface const& sf) {
  // Reversing the surface turns its normal and so the sign: a reversed pipe of radius 3 counts as
  // -3 and collapses at a distance of 3.
  auto const facing = [&](double radius) { return as<spline>(sf).reversed() ? -radius : radius; };
  // The tube does not own its spine, which is borrowed from the surface's own data.
  if (auto const* pipe = spl_sur_of<pipe_spl_sur>(sf)) return tube{&pipe->spine(), facing(pipe->radius())};
  auto const* ball = spl_sur_of<rb_blend_spl_sur>(sf);
  if (!ball) return std::nullopt;
  return tube{&ball->def_curve(), facing(ball->faces_outwards() ? ball->radius() : -ball->radius())};
}

point_cur_surf offset_surface(surface const& sf, double distance, opt_ref<QELbox const> box) {
  QEL_TRACE(blend1_module_header, 30, "\n\nfinding offset by %g ", distance);
  if (box) QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\tin box ", *box);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\tof surface ", sf);
  point_cur_surf result = offset_by_kind(sf, distance, box);
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\noffset result is ", result, "\n");
  return result;
}

}  // namespace qel
