/*
 * Makes the cross sections of an edge blend and finds the spring points between which they run. An
 * oblique section first asks which point faces `own` across the blend: if that is `far`, the
 * section is normally built square to the spine, otherwise a slanted curve is laid on the blend
 * surface. The other functions supply end points, by dropping a foot on a spring or by sliding a
 * point along it.
 */
#include "blnd/blend_stage1_protoend_vblend/src/oblique_sections.hpp"

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_stage1_geom/cross_curves.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr double edge_setback_fraction = 0.2;

}  // namespace

facing_point get_other_spring_pt_info(QELposition const& spring_point, COEDGE* coedge) {
  leaving_blend const blend(coedge);
  ffblend_geom_ptr const geom = blend.geometry();
  if (!geom) bl_sys_error(BL_NO_X_CURVE, coedge->edge());
  curve const& spine = *geom->spine.cur();
  // A point that is not on the right spring is taken to be on the left one without a test, so the
  // caller must pass a point of one of the two.
  blend_side const side = geom->right_spring.cur()->test_point_tol(spring_point) ? right_side : left_side;
  curve const& other = *geom->spring(opposite(side)).cur();

  facing_point facing;
  if (blend.goes_by_parameter(*geom)) {
    // The springs share the spine's parameter, the left one with its sign changed.
    double const on_spring = geom->spring(side).cur()->param(spring_point);
    double const t = side == right_side ? on_spring : -on_spring;
    facing.spine = {t, spine.eval_position(t), spine.eval_direction(t)};
    // Changing the sign serves both ways: 3 on the right spring faces -3 on the left, and -3 on
    // the left faces 3 on the right, with the spine at 3 in either case.
    facing.point = other.eval_position(-on_spring);
  } else {
    facing.spine = station_nearest(spine, spring_point);
    // The foot is dropped from the spine and not from the given point, so that it belongs to the
    // station returned with it.
    other.point_perp(facing.spine.point, facing.point);
  }
  return facing;
}

std::unique_ptr<segend> make_isoparam_segend(QELposition const& own, QELposition const& far, ffblend_geom* geom,
                                             COEDGE* coedge, spine_station const& spine) {
  leaving_blend const blend(coedge);
  std::unique_ptr<curve> const across = blend.plane_cross_curve(geom, spine.point, spine.tangent, own, far);
  if (!across) sys_error(BL_NO_X_CURVE);
  std::unique_ptr<segend> section = blend.make_section(own, far, across.get());
  place_on_spine(*section, spine.t, spine.point, spine.tangent);
  make_cross_pcurve(section.get(), geom, !blend.from_start());
  return section;
}

std::unique_ptr<segend> make_oblique_segend(QELposition const& own, QELposition const& far, ffblend_geom* geom,
                                            COEDGE* coedge) {
  surface const* const sf = geom->blend_surf.get();
  facing_point const facing = get_other_spring_pt_info(own, coedge);
  // On a true cone the slanted construction is used even when the points face each other.
  bool const tapered = is_cone(sf) && !is_cylinder(sf);
  if (same_point(facing.point, far) && !tapered) return make_isoparam_segend(own, far, geom, coedge, facing.spine);
  if (!sf) sys_error(BL_NO_X_CURVE);

  slanted_curve across = make_slanted_curve(*sf, own, far);
  std::unique_ptr<segend> section = leaving_blend(coedge).make_section(own, far, across.shape.get());
  section->cross_pcurve = std::move(across.on_blend);
  section->cross_ffbl_geom = geom;
  return section;
}

QELposition foot_on_spring(leaving_blend const& blend, ffblend_geom const& geom, bool own, QELposition const& point) {
  QELposition foot;
  blend.spring(geom, own).cur()->point_perp(point, foot);
  return foot;
}

QELposition spring_point_set_back(leaving_blend const& blend, ffblend_geom const& geom, bool own, double setback) {
  EDGE const* const edge = blend.coedge()->edge();
  QELposition const on_edge =
      edge_param_pos(edge, end_of_setback(edge, blend.from_start() ? at_start : at_end, setback));
  // Both springs are met from the same spine station, so one setback gives points abreast of each
  // other.
  return foot_on_spring(blend, geom, own, station_nearest(*geom.spine.cur(), on_edge).point);
}

QELposition get_new_slide_point(QELposition const& start, double chord, QELposition const& reference, curve const& path,
                                opt_ref<bool const> forward) {
  if (chord < QELresabs) return start;
  // The sphere has `start` as centre and the chord as radius, so a curve through `start` can leave
  // it on either side. Just the first two hits are compared.
  curve_surf_list const hits = int_cur_sur(path, sphere(start, chord));
  if (!hits) return start;
  if (!hits->next) return hits->int_point;
  curve_surf_int const& first = *hits;
  curve_surf_int const& second = *hits->next;
  // With `forward` true and hits at 7 and 3 the one at 7 is taken; with it false, the one at 3.
  bool const take_first = forward ? *forward == (first.param > second.param)
                                  : distance(first.int_point, reference) > distance(second.int_point, reference);
  return (take_first ? first : second).int_point;
}

double get_edge_based_setback(EDGE const* edge) {
  // A chord of zero makes get_new_slide_point leave its point where it is.
  if (!edge->geometry()) return 0.0;
  QELinterval const range = setbacks_follow_the_sense_of_the_edge() ? edge->curve_range() : edge->param_range();
  return edge_setback_fraction * edge->geometry()->equation().length(range.start_pt(), range.end_pt());
}

bool blnd_zero_rad(COEDGE* coedge) { return leaving_blend(coedge).is_zero(); }

}  // namespace qel
