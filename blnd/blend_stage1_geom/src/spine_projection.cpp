/*
 * Projects a spine, either a curve or a point, onto a support surface to give the spring there. A
 * curve goes to the general curve projection over a chosen parameter range. A point normally has
 * one foot, but on the axis of a cone or torus, or on the core of a torus or tube, its feet form a
 * circle or arc. That curve is built directly from the geometry of the target and then turned to
 * run with the normal of the defining plane. The centre of a sphere is the extreme case, where the
 * whole sphere is the answer.
 */
#include "blnd/blend_stage1_geom/src/spine_projection.hpp"

#include "blnd/blend_stage1_geom/src/curve_projection.hpp"
#include "blnd/blend_stage1_geom/src/interpolated_projection.hpp"
#include "blnd/blend_stage1_geom/src/offset_surfaces.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

// A point on an axis or a spine of the target has a whole circle of feet.
class point_projection {
 public:
  // Only the position is copied. The spine, target and section are held by reference, so they must
  // outlive this object; project_pc uses it as a temporary within one statement.
  point_projection(point_cur const& spine, surface const& target, plane const& section, opt_ref<QELbox const> box)
      : spine_(spine), point_(spine.pos()), target_(target), section_(section), box_(box) {}

  // The special cases come first because single_foot would give one arbitrary point out of a whole
  // ring. Each helper falls back to single_foot when the point is off the axis or core.
  point_cur_surf result() const {
    if (is_sphere(&target_) && point_ == as<sphere>(target_).centre) return point_cur_surf(target_);
    if (is_cone(&target_)) return point_cur_surf(onto_cone(as<cone>(target_)));
    if (is_torus(&target_)) return point_cur_surf(onto_torus(as<torus>(target_)));
    if (std::optional<tube> const found = as_tube(target_)) return point_cur_surf(onto_tube(*found));
    return point_cur_surf(single_foot());
  }

 private:
  point_cur single_foot() const {
    surface_foot const foot = target_.find_foot(point_, opt_ref<QELpar_pos const>::from_pointer(spine_.pos_uv()));
    point_cur found(foot.point, 0.0, foot.uv);
    QEL_TRACE_ITEMS(blending_module_header, 40, "\nproject_point_to_surface ending: result is", found);
    return found;
  }

  // The triple product equals the section normal dotted with the ring's tangent direction at the
  // root point. With the centre at the origin, root (1,0,0) and ring normal +z, the tangent is +y,
  // so a section normal of -y gives -1 and the ring has to be turned.
  bool runs_against_blend(ellipse const& ring) const {
    return triple_product(section_.root_point - ring.centre, section_.normal, ring.normal) < 0.0;
  }

  // The ring is turned before the cross surface is made, so that surface is built from the final
  // direction.
  point_cur ring_of_feet(ellipse ring) const {
    if (runs_against_blend(ring)) ring.negate();
    std::unique_ptr<surface> const aux = cross_surface(ring, target_);
    return {ring, box_, opt_ref<surface const>::from_pointer(aux.get())};
  }

  // The foot is found on the one generator through the end of the major axis, then swept about the
  // axis. For a 45 degree cone of base radius 1 and a point on the axis at height 1, the foot
  // falls back to the base, giving a ring of radius 1 at height 0.
  point_cur onto_cone(cone const& target) const {
    ellipse const& base = target.base;
    QELvector const generator = target.cosine_angle * base.normal + target.sine_angle * normalise(base.major_axis);
    QELposition const foot = proj_pt_to_line(point_, base.centre + base.major_axis, generator);
    QELposition const centre = proj_pt_to_line(foot, base.centre, base.normal);
    if (!cross(point_ - base.centre, base.normal).is_zero()) return single_foot();
    // At the apex the ring would have no radius and no major axis, so a plain point is returned
    // instead.
    if (foot == centre) return {centre, 0.0};
    return ring_of_feet(ellipse(centre, base.normal, foot - centre, base.radius_ratio));
  }

  point_cur onto_torus(torus const& target) const {
    QELvector const out = point_ - target.centre;
    double const tube_radius = std::abs(target.minor_radius);
    if (perpendicular_part(out, target.normal).is_zero()) {
      // A point on the axis has no radial direction of its own, so the section's root point
      // supplies one. With major radius 5, minor radius 2 and the point at the torus centre, the
      // core lies at 5, the foot at 3, and the ring is the inner equator.
      QELunit_vector const radial = normalise(perpendicular_part(section_.root_point - target.centre, target.normal));
      QELposition const core = target.centre + target.major_radius * radial;
      QELposition const foot = core + std::copysign(tube_radius, target.major_radius) * normalise(point_ - core);
      QELposition const centre = proj_pt_to_line(foot, target.centre, target.normal);
      return ring_of_feet(ellipse(centre, target.normal, foot - centre));
    }
    // On the core means lying in the mid-plane and at the major radius from the centre, both
    // within QELresabs. The feet then form the meridian circle about the point, in the plane that
    // holds the axis.
    bool const on_core =
        std::abs(dot(out, target.normal)) < QELresabs && std::abs(out.len() - target.major_radius) < QELresabs;
    if (!on_core) return single_foot();
    return ring_of_feet(ellipse(point_, cross(target.normal, out), target.minor_radius * normalise(out)));
  }

  // The cross-section there, over the surface's range of u.
  point_cur onto_tube(tube const& target) const {
    QELposition centre;
    double const v = target.spine->point_perp(point_, centre);
    if (centre != point_) return single_foot();

    QELpar_pos const first(target_.param_range_u().start_pt(), v), last(target_.param_range_u().end_pt(), v);
    surface_derivs const start = target_.eval_derivs(first, 1);
    ellipse arc(centre, cross(start.P - centre, start.Su()), start.P - centre);
    // Arc length over radius gives the angle: u from 0 to 1 with a derivative of length 3.14 on
    // radius 2 gives 1.57. The pcurve below is made on the same interval, so arc and pcurve share
    // one parameter and must be negated together.
    QELinterval const angles(0.0, (last.u - first.u) * start.Su().len() / std::abs(target.radius));
    arc.limit(angles);
    pcurve on_target(bs2_curve_make_line(first, last, angles), 0.0, target_);

    if (SUR_is_pipe(target_) ? runs_against_blend(arc)
                             : dot(target_.eval_position(last) - start.P, section_.normal) < 0.0) {
      arc.negate();
      on_target.negate();
    }
    QEL_TRACE_ITEMS(blending_module_header, 40, "\n\tother_pcur is ", on_target);
    // Built after any reversal, since its normal follows the final arc normal, with the sign of
    // the tube radius choosing the side.
    plane const aux(point_, target.radius < 0.0 ? arc.normal : -arc.normal);
    return {arc, box_, aux, target_, NULL_REF, on_target};
  }

  point_cur const& spine_;
  QELposition point_;
  surface const& target_;
  plane const& section_;
  opt_ref<QELbox const> box_;
};

}  // namespace

point_cur_surf project_pc(point_cur const& pc, surface const& target, opt_ref<surface const> reference, double offset,
                          plane const& def_plane, opt_ref<QELbox const> box, double fit_tol) {
  QEL_TRACE_ITEMS(blending_module_header, 30, "\n\nprojecting ", pc, "\non to surface ", target);
  if (reference)
    QEL_TRACE_ITEMS(blending_module_header, 30, "\nwhich is offset by ", offset, " from this_surf ", *reference);
  if (box) QEL_TRACE_ITEMS(blending_module_header, 30, "\nwithin box\n\t", *box);

  point_cur_surf result;
  if (pc.is_curve()) {
    curve const& spine = *pc.cur();
    // A spine that has been cut to the region of the blend keeps its length, or its springs would fall short of it.
    QELinterval range = pc.range();
    // An empty or unbounded range cannot be projected, so it is replaced by the part of the spine
    // within the box, or by the curve's own range when there is no box.
    if (range.empty() || !range.finite()) range = box ? spine.param_range(*box) : spine.param_range();
    QEL_TRACE_ITEMS(blending_module_header, 30, "\n\tcur_intl ", range);
    result = project_curve_to_surface(spine, target, reference, offset, range, fit_tol);
  } else if (pc.is_point()) {
    result = point_projection(pc, target, def_plane, box).result();
  }
  QEL_TRACE_ITEMS(blending_module_header, 30, "\nafter projecting, result is ", result);
  return result;
}

}  // namespace qel
