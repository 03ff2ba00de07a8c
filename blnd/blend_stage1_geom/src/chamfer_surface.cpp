/*
 * Builds the surface of a constant chamfer from its spine. The spine is first projected onto both
 * supports to give the spring curves, and the kind of these curves then decides the surface: a
 * plane between parallel lines, or a cone or plane of revolution between coaxial circles, one of
 * which may be a point. Any other pair raises an error. The cross curve is the straight line
 * between the two spring points of a section.
 */
#include "blnd/blend_stage1_geom/src/chamfer_surface.hpp"

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_stage1_geom/src/chamfer_supports.hpp"
#include "blnd/blend_stage1_geom/src/spine_projection.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

// The normal at the circle is cosine times radial minus sine times the axis, and the sign of
// `scale` turns it towards `outward`. A generator of 3 along the radius and 4 along the axis has
// length 5, so sine is 0.6 and cosine 0.8, or both negative if `outward` points inwards.
std::unique_ptr<surface> revolved_chamfer(ellipse const& base, QELvector const& generator, QELvector const& outward) {
  QELunit_vector const radial = normalise(base.major_axis);
  double const rise = dot(generator, base.normal);
  double flare = dot(generator, radial);
  // A flare within tolerance becomes exactly zero, so that the cone is a true cylinder.
  if (std::abs(flare) < QELresnor * generator.len()) flare = 0.0;

  double const scale = std::copysign(std::hypot(rise, flare), dot(rise * radial - flare * base.normal, outward));
  double const cosine = rise / scale, sine = flare / scale;
  // Without any rise the line sweeps a flat disc, and only the axial part of the normal is left.
  if (std::abs(rise) < QELresabs) return std::make_unique<plane>(base.centre, -sine * base.normal);
  return std::make_unique<cone>(base, sine, cosine);
}

namespace {

template <class Curve>
Curve const* curve_as(point_cur const& spring) {
  // A spring may also be a point, which has no curve to cast.
  return spring.is_curve() ? dynamic_cast<Curve const*>(spring.cur()) : nullptr;
}

ellipse const* circle_of(point_cur const& spring) {
  ellipse const* ring = curve_as<ellipse>(spring);
  return ring && ring->circular() ? ring : nullptr;
}

std::unique_ptr<surface> plane_between(straight const& left, straight const& right) {
  // The root points need not lie opposite each other, since the cross product drops any shift
  // along the lines. The side that the normal faces follows from the direction of the right line.
  return std::make_unique<plane>(interpolate(0.5, left.root_point, right.root_point),
                                 cross(right.direction, left.root_point - right.root_point));
}

// Between two circles on one axis, of which one may be a point. It faces the way that its supports do on the whole.
std::unique_ptr<surface> cone_between(ATTRIB_CONST_CHAMFER const& chamfer, ffblend_geom const& geom) {
  // At least one spring must be a circle here, which the caller has checked.
  ellipse const *left = circle_of(geom.left_spring), *right = circle_of(geom.right_spring);
  ellipse base = right ? *right : *left;
  QELunit_vector const radial = normalise(base.major_axis);

  left_and_right<QELposition> centres, ends;
  QELvector outward;
  for (blend_side const side : {right_side, left_side}) {
    ellipse const* circle = side == left_side ? left : right;
    centres[side] = circle ? circle->centre : geom.spring(side).pos();
    // Both ends lie in the same half plane through the axis, so their difference is a generator. A
    // point spring counts as a circle of radius 0.
    ends[side] = centres[side] + (circle ? circle->major_axis_length() : 0.0) * radial;
    outward += chamfer_support_surface(chamfer, side)->point_normal(ends[side]);
  }
  // The base moves to the circle halfway, with its axis pointing from right to left, so the rise
  // is not negative. Radii 4 and 2 give a base of radius 3.
  if (left && right) {
    QELposition const centre = interpolate(0.5, centres.right, centres.left);
    QELvector const axis = dot(centres.left - centres.right, base.normal) < 0.0 ? -base.normal : base.normal;
    base = ellipse(centre, axis, interpolate(0.5, ends.right, ends.left) - centre);
  }
  return revolved_chamfer(base, ends.left - ends.right, outward);
}

}  // namespace

ffblend_geom_ptr ATTRIB_CONST_CHAMFER::find_ffblend_spring_curves(ffblend_geom* geom, bool open_at_start,
                                                                  bool open_at_end, segend* start, segend* end,
                                                                  opt_ref<QELbox const> region) {
  if (!geom) bl_sys_error(BL_CHAMFER_NOT_IMPL, owner());
  if (geom->left_spring.is_curve()) return geom;  // They have come with the spine.
  QELbox const box = region ? *region : find_ffblend_region(open_at_start, open_at_end, start, end);
  QEL_TRACE_ITEMS(blending_module_header, 20, "\n\tintbox is\n\t", box);

  for (blend_side const side : {left_side, right_side}) {
    // The ranges are crossed over on purpose: where the supports are square to each other, the
    // spine is as far from one as the chamfer reaches along the other.
    point_cur_surf const spring =
        project_pc(geom->spine, *chamfer_support_surface(*this, side), NULL_REF,
                   side == left_side ? right_range_ : left_range_, def_plane(), box, QELresfit);
    if (spring.kind() != pcs_point_curve) return nullptr;
    geom->spring(side) = spring.pc();
  }
  return geom;
}

ffblend_geom_ptr ATTRIB_CONST_CHAMFER::find_ffblend_surface(ffblend_geom* geom) {
  // A null from a failed search for the springs passes straight through.
  if (!geom) return nullptr;
  point_cur const &left = geom->left_spring, &right = geom->right_spring;
  if (curve_as<straight>(left) && curve_as<straight>(right) && left.parallel(right)) {
    geom->blend_surf = plane_between(*curve_as<straight>(left), *curve_as<straight>(right));
  } else if ((circle_of(left) || circle_of(right)) && left.coaxial(right)) {
    geom->blend_surf = cone_between(*this, *geom);
  } else {
    bl_sys_error(BL_CHAMFER_NOT_IMPL, owner());
  }
  QEL_TRACE_ITEMS(blending_module_header, 30, "\nchamfer surface made is ", *geom->blend_surf);
  return geom;
}

std::unique_ptr<curve> ATTRIB_CONST_CHAMFER::find_ffblend_cross_curve(
    ffblend_geom* geom, opt_ref<plane const> cross_plane, opt_ref<QELbox const> region, opt_ref<QELposition const> left,
    opt_ref<QELposition const> right, opt_ref<QELposition const>) {
  QELposition from = left.value_or(QELposition()), to = right.value_or(QELposition());
  // One given point is not enough. Unless both are there, both are found again from the cross
  // plane.
  if (!left || !right) {
    if (!cross_plane ||
        !find_spring_points(geom, *cross_plane, region.value_or(QELbox::everywhere()), from, to, NULL_REF)) {
      return nullptr;
    }
  }
  // Coincident points give no direction for a line, as where the chamfer runs out to nothing.
  if (distance(from, to) <= QELresabs) return nullptr;
  return std::make_unique<straight>(interpolate(0.5, from, to), to - from);
}

}  // namespace qel
