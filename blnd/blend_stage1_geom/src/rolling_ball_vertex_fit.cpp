/*
 * Fills a three-sided vertex blend with the surface of a ball that rolls between two circular
 * cross sections. The chain is first sorted into the start circle, the open section and the end
 * circle. A blend attribute of constant or changing radius is then built between the circles, and
 * it computes the geometry from two end sections whose corners rest on the neighbouring blend. Its
 * surface, springs and pcurves go into the vertex blend after the result has been tested against
 * the boundary, so an attempt that ends earlier leaves that blend as it was.
 */
#include "blnd/blend_stage1_geom/src/rolling_ball_vertex_fit.hpp"

#include <optional>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/end_mates.hpp"
#include "blnd/blend_stage1/evaluated_ends.hpp"
#include "blnd/blend_stage1_geom/cross_curves.hpp"
#include "blnd/blend_util_geom/vertex_section_ends.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

ellipse const* circle_across(vsegend const& section) {
  auto const* ring = as<ellipse>(section.cross_cur.get());
  return ring && ring->circular() ? ring : nullptr;
}

// The ball rolls from one circle to the other, along the open section on its right and the spring on its left.
struct rolling_boundary {
  vsegend* start;
  vsegend* open;
  vsegend* end;
};

// Tries each of the three places in the ring until it meets a section without a cross curve, and
// judges the shape on that one alone. If it is sections[1], the end is sections[2] and the start
// is sections[0]. The chain must hold at least three sections, since the links are followed
// without a test; the caller checks the count first.
std::optional<rolling_boundary> rolling_shape(vsegend* first) {
  vsegend* const sections[] = {first, first->next.get(), first->next->next.get()};
  for (int i = 0; i < 3; ++i) {
    vsegend &open = *sections[i], &end = *sections[(i + 1) % 3], &start = *sections[(i + 2) % 3];
    if (open.cross_cur) continue;
    // The open section must join the two circles exactly, while their far ends must lie apart, or
    // the left spring would shrink to a point.
    bool const fits = start.end_pos == open.start_pos && end.start_pos == open.end_pos &&
                      start.start_pos != end.end_pos && circle_across(start) && circle_across(end);
    return fits ? std::optional<rolling_boundary>({&start, &open, &end}) : std::nullopt;
  }
  return std::nullopt;
}

// The section of the blend on the coedge's edge, with its sides as the rolling ball has them. Null if it is not made.
std::unique_ptr<segend> ball_section(ATTRIB_VBLEND* att, COEDGE* leaving, blend_end end, ENTITY_LIST const& atts) {
  // The sense is the same for a forward coedge at the end and for a reversed one at the start. An
  // evaluated section is told this through the flag, while a mate that is looked up has its
  // intercepts exchanged here.
  ATTRIB_FFBLEND* const blend = find_ffblend_attrib(leaving->edge());
  if (!blend) return nullptr;
  bool const same_sense = (leaving->sense() == REVERSED) == (end == at_start);
  if (blend->sheet_face(0)) return ext_segend_of_eval_bl_edge(blend, leaving, same_sense);
  if (!patches_meet_where_the_edge_needs_no_face() || !blend->accept_zero_face_attr()) return nullptr;
  std::unique_ptr<segend> section = find_vertex_mate(att, atts, leaving);
  if (section && !same_sense) std::swap(section->left_intercept, section->right_intercept);
  return section;
}

// The corner is at one end of a spring of the blend that is rolled on.
void rest_on_blend(segend& section, COEDGE const* spring, bool at_spring_start) {
  intercept& corner = section.right_intercept;
  corner.si_rel = si_in_face;
  corner.si_ent = spring->face();
  double const t = at_spring_start ? spring->start_param() : spring->end_param();
  corner.face_pars = spring->geometry() ? spring->geometry()->equation().eval_position(t) : QELpar_pos();
  corner.face_pars_set = spring->geometry() != nullptr;
}

// Whether the ball rolls from one circle to the other, and touches the supports where these do.
bool fills_boundary(ffblend_geom const& geom, rolling_boundary const& sides) {
  if (!geom.spine.is_curve() || !geom.left_spring.is_curve() || !geom.right_spring.is_curve()) return false;
  QELposition const &from = circle_across(*sides.start)->centre, &to = circle_across(*sides.end)->centre;
  auto const joins = [](point_cur const& path, QELposition const& first, QELposition const& last) {
    return path.cur()->test_point_tol(first) && path.cur()->test_point_tol(last);
  };
  // Each path has to pass through both of its end points: the spine through the circle centres,
  // the left spring through the outer ends of the circles, and the right spring through the ends
  // of the open section.
  if (rolled_corners_must_fill_their_boundary() &&
      !(joins(geom.spine, from, to) && joins(geom.left_spring, sides.start->start_pos, sides.end->end_pos) &&
        joins(geom.right_spring, sides.open->start_pos, sides.open->end_pos)))
    return false;

  // The surface stops short where the spine turns too tightly for the ball.
  if (!geom.blend_surf->parametric() || geom.blend_surf->periodic_v()) return true;
  curve const& spine = *geom.spine.cur();
  QELinterval const made = geom.spine.range();
  // Compares points and not parameters, so an overshoot too small to matter still passes. With a
  // range of 0 to 1 and a foot at 1.2, the points at 1 and 1.2 must agree; a foot at 0.7 is not
  // moved by the clamp and passes.
  auto const reaches = [&](QELposition const& centre) {
    double const t = reduce_to_range(made, spine.natural_period(), spine.foot_param(centre));
    return same_point(spine.eval_position(made.clamp(t)), spine.eval_position(t));
  };
  return reaches(from) && reaches(to);
}

// By distance from the vertex at which the coedge starts.
double radius_slope_leaving(COEDGE const* leaving) {
  ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(leaving->edge());
  if (!blend) return 0.0;
  bool const at_start = leaving->sense() == FORWARD;
  double const slope = blend->eval_end_rad_slope(at_start) / blend->def_crv_end_tan(at_start).len();
  return at_start ? slope : -slope;
}

// A ball that rolls on from one blend into the other, along one cubic, while its radius eases from one to the other.
ATTRIB_FFBLEND* make_changing_ball(ellipse const& from, ellipse const& to, COEDGE const* arriving,
                                   COEDGE const* leaving, FACE* left, FACE* right) {
  double const outwards = find_ffblend_attrib(leaving->edge())->convex() ? 1.0 : -1.0;
  QELposition const centres[] = {from.centre, to.centre};
  // The end tangents follow the circle normals, with opposite signs because the ball enters across
  // one circle and leaves across the other.
  bs3_curve_ptr path = bs3_curve_interp(centres, outwards * from.normal, -outwards * to.normal);
  // The radius function below is written over 0 to 1, so the path has to run over the same range.
  bs3_curve_reparam(0.0, 1.0, path.get());
  intcurve const defining(std::move(path));
  double const params[] = {0.0, 1.0};
  // Each pair holds the radius first and the path parameter second, hence the 1.0 in the slopes.
  QELpar_pos const radii[] = {{from.major_axis_length(), 0.0}, {to.major_axis_length(), 1.0}};
  // Multiplying by the speed of the path turns slopes per distance back into slopes per parameter.
  // The arriving slope is measured away from the vertex while the ball moves towards it, so its
  // sign changes: 0.1 at speed 4 becomes -0.4.
  QELpar_vec const slopes[] = {{-radius_slope_leaving(arriving) * defining.eval_deriv_len(0.0), 1.0},
                               {radius_slope_leaving(leaving) * defining.eval_deriv_len(1.0), 1.0}};

  auto* const ball = new ATTRIB_VAR_BLEND(nullptr, make_curve(defining), NULL_REF, {}, {}, left, right);
  ball->set_radius(functional, bs2_curve_hermite_interp(radii, slopes, params));
  return ball;
}

// Prefers the pcurves that the spring holds and falls back on those of the curve, the first for
// the blend and the second for the other surface, or null. The shape must be copied first, since
// the fallback reads it.
void take_spring(point_cur const& spring, std::unique_ptr<curve>& shape, std::unique_ptr<pcurve>& on_blend,
                 std::unique_ptr<pcurve>& on_other, std::unique_ptr<surface>& aux) {
  shape = copy_curve(spring.cur());
  auto const held_or_own = [&](pcurve const* held, int index) {
    return held ? copy_pcurve(held) : shape->has_pcur(index) ? shape->pcur(index) : nullptr;
  };
  on_blend = held_or_own(spring.bl_pcur(), 1);
  on_other = held_or_own(spring.other_pcur(), 2);
  aux = copy_surf(spring.aux_surf());
}

// If no pcurve could be made, the side keeps the one it had.
void take_cross_pcurve(segend& section, ffblend_geom* rolled, blend_end end, vsegend& side) {
  make_cross_pcurve(&section, rolled, end == at_end);
  if (section.cross_pcurve) side.cross_bl_pcur = std::move(section.cross_pcurve);
}

}  // namespace

// Answers not_made where the corner does not suit a ball or the ball does not fill it, and failed
// where the coedges or the end sections to work from are lacking.
vertex_fit rolling_ball_fits(ATTRIB_VBLEND* att, vblend_geom* geom, COEDGE* rbvbl_spr_coed, COEDGE* sheet_coed,
                             ENTITY_LIST const& list, int n_segs, int n_coinc) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\trolling_ball_fits called: n_segs=", n_segs, " n_coinc=", n_coinc,
                  "\n\t\tspr_coed ", rbvbl_spr_coed, "\n\t\tsh_coed ", sheet_coed);
  if (!v_blend_opt_rb.on() || n_segs != 3 || n_coinc != 2) return vertex_fit::not_made;
  std::optional<rolling_boundary> const sides = rolling_shape(geom->vseg_chain.get());
  if (!sides) return vertex_fit::not_made;
  auto const chamfered = [](EDGE const* edge) {
    auto const* const blend = find<ATTRIB_BLEND>(edge);
    auto const* const variable = entity_cast<ATTRIB_VAR_BLEND>(blend);
    return is_chamfer(blend) || (variable && variable->is_VOR_VAR_CHAMFER());
  };
  if (chamfered_corners_are_not_rolled() && std::ranges::any_of(edges_of(att->owner()), chamfered))
    return vertex_fit::not_made;

  if (!rbvbl_spr_coed || !sheet_coed) return vertex_fit::failed;
  // Both coedges passed here start at the same vertex, as the partner of the previous coedge runs
  // back along the edge by which the loop arrives.
  std::unique_ptr<segend> const start = ball_section(att, rbvbl_spr_coed->previous()->partner(), at_start, list);
  std::unique_ptr<segend> const end = ball_section(att, rbvbl_spr_coed, at_end, list);
  if (!start || !end) return vertex_fit::failed;

  ellipse const& from = *circle_across(*sides->start);
  ellipse const& to = *circle_across(*sides->end);
  FACE *const left = rbvbl_spr_coed->face(), *const right = sheet_coed->face();
  // Radii of 5 and 5 give a constant round, 5 and 6 a ball that changes along a cubic.
  bool const steady = std::fabs(from.major_axis_length() - to.major_axis_length()) < QELresabs;
  scoped_entity<ATTRIB_FFBLEND> const ball(
      steady ? new ATTRIB_CONST_ROUND(nullptr, from.major_axis_length(), {}, {}, left, right)
             : make_changing_ball(from, to, rbvbl_spr_coed->previous()->partner(), rbvbl_spr_coed, left, right));
  // The plane lies midway between the centres, square to the line through them: centres at x = 0
  // and x = 4 give the plane x = 2.
  ball->set_def_plane(plane(interpolate(0.5, from.centre, to.centre), to.centre - from.centre));
  ball->set_cvxty(find_ffblend_attrib(rbvbl_spr_coed->edge())->cvxty());
  // This has to come before the geometry is asked for, which works from these sections. The ball
  // runs against the sheet coedge, from the spring that follows it to the spring that precedes it.
  rest_on_blend(*start, sheet_coed->next(), true);
  rest_on_blend(*end, sheet_coed->previous(), false);

  ffblend_geom_ptr const rolled = ball->find_ffblend_geometry(/*open_at_start=*/false, /*open_at_end=*/false,
                                                              start.get(), end.get(), NULL_REF, NULL_REF);
  if (!rolled || !rolled->blend_surf || !fills_boundary(*rolled, *sides)) {
    QEL_TRACE(blend1_module_header, 40, "\n\tfailed to find rb_vb geom (rb_possible T)");
    return vertex_fit::not_made;
  }

  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\trb_vb geom found is\n", *rolled);
  vsegend &open = *sides->open, &last = *sides->end;
  // The right spring supplies the cross curve that the open section lacked, and the left one
  // becomes the spring of the end section.
  take_spring(rolled->right_spring, open.cross_cur, open.cross_bl_pcur, open.cross_other_pcur, open.cross_aux_surf);
  take_spring(rolled->left_spring, last.spring_cur, last.spring_bl_pcur, last.spring_other_pcur, last.spring_aux_surf);
  geom->blend_surf = rolled->blend_surf->copy_surf();
  take_cross_pcurve(*start, rolled.get(), at_start, *sides->start);
  take_cross_pcurve(*end, rolled.get(), at_end, last);
  return vertex_fit::made;
}

}  // namespace qel
