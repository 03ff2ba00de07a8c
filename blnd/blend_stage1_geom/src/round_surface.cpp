// What follows from the spine of a constant round: its springs, its surface and its cross-sections.

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_stage1_geom/src/round_spine.hpp"
#include "blnd/blend_stage1_geom/src/spine_projection.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Builds the rest of a constant round once its spine is known. The spine is projected on to each
// support to give the springs; spine and springs together then decide whether the surface is a
// cylinder, torus, sphere or pipe, and a cross-section is an arc about a spine point between two
// spring points. The ffblend_geom carries the result from step to step, so the spine must be set
// before the springs are sought, and the springs before the surface. The radius is signed here,
// positive for a convex round.
double signed_radius(ATTRIB_CONST_ROUND const& round) { return round.convex() ? round.radius() : -round.radius(); }

// Roughly where on a free-form support the ball touches.
std::optional<QELpar_pos> contact_guess(ATTRIB_CONST_ROUND& round, blend_side side, segend const* start,
                                        segend const* end) {
  for (segend const* section : {start, end}) {
    if (contacts_are_guessed_from_end_sections() && section && section->side_intercept(side).face_pars_set) {
      return section->side_intercept(side).face_pars;
    }
  }
  // Without a usable end section the middle of the edge stands in, for example parameter 2 of a
  // coedge that runs from 0 to 4. The coedge must have a pcurve and lie on this side's own face,
  // or its parameters would belong to another surface.
  COEDGE const* coedge = round.blended_edge() ? side_coedge(round.blended_edge(), side) : nullptr;
  if (!coedge || !coedge->geometry() || coedge->face() != round.side_face(side)) return std::nullopt;
  return coedge->geometry()->equation().eval_position(coedge->param_range().mid_pt());
}

std::unique_ptr<surface> cylinder_about(ATTRIB_CONST_ROUND const& round, ffblend_geom const& geom) {
  auto const& axis = as<straight>(*geom.spine.cur());
  auto const contact = [&](blend_side side) {
    return proj_pt_to_line(axis.root_point, as<straight>(*geom.spring(side).cur()).root_point, axis.direction);
  };
  // Both contacts are feet of the axis root on the spring lines, so they lie in one cross-section.
  // With the root at the origin, radius 5 and contacts (5,0,0) and (0,5,0), the mean is
  // (2.5,2.5,0), and the cylinder's major axis becomes about (3.54,3.54,0), midway between the
  // springs.
  QELvector bisector = interpolate(0.5, contact(left_side), contact(right_side)) - axis.root_point;
  // Springs on opposite sides of the axis have their mean on it, which gives no direction. For a
  // round owned by a face the cross product supplies one, and the sign of the radius picks the
  // half; for other owners no cylinder is made.
  if (bisector.is_zero()) {
    if (!is_FACE(round.owner())) return nullptr;
    bisector = signed_radius(round) * cross(contact(right_side) - contact(left_side), axis.direction);
  }
  return std::make_unique<cone>(axis.root_point, axis.direction, round.radius() * normalise(bisector), 1.0, 0.0,
                                round.convex() ? 1.0 : -1.0);
}

std::unique_ptr<surface> pipe_about(ATTRIB_CONST_ROUND const& round, ffblend_geom& geom) {
  constexpr int curvature_samples = 16;
  curve const &spine = *geom.spine.cur(), &left = *geom.left_spring.cur(), &right = *geom.right_spring.cur();
  QELinterval const range = spine.param_range();
  if (!is_FACE(round.owner()) && !check_blgeom_cvtr_ok(&left, &right, &spine, round.radius(), curvature_samples,
                                                       range.start_pt(), range.end_pt())) {
    bl_sys_error(BL_BLEND_TOO_BIG, round.owner());
  }
  if (bl_new_technology.count() != 0 && bl_new_technology.count() != 2) bl_sys_error(BL_NO_PIPES, round.owner());

  bs2_curve_ptr on_left, on_right;
  // The pipe's constructor fills in both parameter curves, so it has to run before they are moved
  // into the springs.
  auto pipe =
      std::make_unique<spline>(spline(new pipe_spl_sur(signed_radius(round), spine, left, right, on_left, on_right)));
  geom.left_spring.set_bl_pcur(pcurve(std::move(on_left), QELresfit, *pipe));
  geom.right_spring.set_bl_pcur(pcurve(std::move(on_right), QELresfit, *pipe));
  return pipe;
}

}  // namespace

ffblend_geom_ptr ATTRIB_CONST_ROUND::find_ffblend_spring_curves(ffblend_geom* geom, bool open_at_start,
                                                                bool open_at_end, segend* start, segend* end,
                                                                opt_ref<QELbox const> region) {
  if (!round_is_set(*this)) return nullptr;
  QELbox const box = region ? *region : find_ffblend_region(open_at_start, open_at_end, start, end);
  QEL_TRACE_ITEMS(blending_module_header, 20, "\n\tintbox is\n\t", box);

  for (blend_side const side : {left_side, right_side}) {
    // A spring that is already set is kept, and only the missing side is computed.
    if (geom->spring(side).kind() != pc_unset) continue;
    std::unique_ptr<surface> const support = consistent_support(*this, side);
    plane section = def_plane();
    if (geom->spine.is_point() && support->parametric()) {
      std::optional<QELpar_pos> const guess = contact_guess(*this, side, start, end);
      geom->spine.set_pos_uv(opt_ref<QELpar_pos const>::from_pointer(guess ? &*guess : nullptr));
      QEL_TRACE_ITEMS(blending_module_header, 40, "\n\n", side == left_side ? "left" : "right", " uv_guess ",
                      or_null(guess));
    }
    // For a ball in place, the plane at its start section replaces the defining plane. It is a
    // copy made afresh for each side, so the round itself keeps its own.
    if (geom->spine.is_point() && start && balls_in_place_have_the_section_of_their_end()) {
      section = plane(start->side_pos(side, at_start), start->spine_direction());
    }
    point_cur_surf const spring =
        project_pc(geom->spine, *support, NULL_REF, signed_radius(*this), section, box, QELresfit);
    // If the right side fails, a left spring found before it stays in the geometry although null
    // is returned.
    if (spring.kind() != pcs_point_curve) return nullptr;
    geom->spring(side) = spring.pc();
  }
  return geom;
}

ffblend_geom_ptr ATTRIB_CONST_ROUND::find_ffblend_surface(ffblend_geom* geom) {
  if (!geom) return nullptr;
  point_cur const &spine = geom->spine, &left = geom->left_spring, &right = geom->right_spring;
  std::unique_ptr<surface> made;
  // The order goes from the most special shape to the most general, so that a pipe is made only
  // when no simpler surface fits. A point spine never comes to the pipe: if a spring is off the
  // ball, the surface stays null. The geometry is returned in that case too, so callers have to
  // look at blend_surf.
  if (left.parallel(right) && left.parallel(spine)) {
    made = cylinder_about(*this, *geom);
    if (!made) return nullptr;
  } else if (spine.is_curve() && spine.coaxial(left) && spine.coaxial(right)) {
    auto const& core = as<ellipse>(*spine.cur());
    made = std::make_unique<torus>(core.centre, core.normal, core.major_axis_length(), signed_radius(*this),
                                   core.major_axis);
  } else if (spine.is_point()) {
    sphere const ball(spine.pos(), signed_radius(*this));
    if (left.on_sphere(ball) && right.on_sphere(ball)) made = ball.copy_surf();
  } else if (!rb_replace_pipe.on() && spine.is_curve() && left.is_curve() && right.is_curve()) {
    made = pipe_about(*this, *geom);
  }
  geom->blend_surf = std::move(made);
  QEL_TRACE_ITEMS(blending_module_header, 30, "\nround surface made is ", or_null(geom->blend_surf));
  return geom;
}

std::unique_ptr<curve> ATTRIB_CONST_ROUND::find_ffblend_cross_curve(
    ffblend_geom* geom, opt_ref<plane const> cross_plane, opt_ref<QELbox const> region, opt_ref<QELposition const> left,
    opt_ref<QELposition const> right, opt_ref<QELposition const> centre) {
  QELposition from = left.value_or(QELposition()), to = right.value_or(QELposition()),
              middle = centre.value_or(QELposition());
  // One missing point is enough to have all three looked up, and that needs the cross plane.
  if (!left || !right || !centre) {
    QELbox const box = region.value_or(QELbox::everywhere());
    if (!cross_plane || !find_spring_points(geom, *cross_plane, box, from, to, middle)) return nullptr;
  }
  double const radius = distance(from, middle);
  QELvector const normal = cross(from - middle, to - middle);
  // An arc needs two distinct ends at the same distance from the centre. Ends exactly opposite
  // each other are refused as well, because their cross product is zero and fixes no plane.
  if (from == to || radius <= QELresabs || std::abs(radius - distance(to, middle)) >= QELresabs ||
      normal.is_zero(0.0)) {
    return nullptr;
  }

  // The major axis points to the middle of the arc, so parameter zero lies there and the seam on
  // the far side. A quarter circle runs from about -0.785 to 0.785, and the normal makes the
  // parameter rise from the left point to the right one.
  auto arc = std::make_unique<ellipse>(middle, normal, radius * normalise(interpolate(0.5, from, to) - middle));
  arc->limit({arc->param(from), arc->param(to)});
  QEL_TRACE_ITEMS(blending_module_header, 30, "\ncross curve made (for round) is ", *arc);
  return arc;
}

}  // namespace qel
