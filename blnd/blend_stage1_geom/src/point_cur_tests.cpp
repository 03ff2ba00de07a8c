/*
 * Answers geometric questions about the springs and spine of a blend, each of which may be a curve
 * or a single point. The tests on pairs and spheres compare lines, circles and points within
 * tolerances. To meet a section plane, find_spring_points goes through meet_plane and
 * pos_from_cur_sur to int_from_cur_sur, which picks one hit from the list of intersections.
 * check_blgeom_cvtr_ok samples the spine to see whether it bends too sharply for the ball. No
 * state is kept between calls.
 */
#include "blnd/blend_stage1_geom/point_cur_tests.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "blnd/blend_stage1_geom/curve_intervals.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/fine_resolution.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

namespace {

straight const* line_of(point_cur const& pc) { return pc.is_curve() ? as<straight>(pc.cur()) : nullptr; }

ellipse const* circle_of(point_cur const& pc) {
  if (!pc.is_curve() || !is_ellipse(pc.cur())) return nullptr;
  auto const* arc = as<ellipse>(pc.cur());
  return arc->circular() ? arc : nullptr;
}

// The part of the offset perpendicular to the normal is the distance from the axis line, so the
// height of the point along the axis does not count.
bool on_axis(QELposition const& point, ellipse const& circle) {
  return perpendicular_part(circle.centre - point, circle.normal).len() < QELresabs;
}

// An unknown or coincident relation neither goes the wrong way nor the right one.
bool crosses_wrongly(curve_surf_int const& hit, bool out_in) {
  // With out_in true, a hit is wrong if it is in on its low side or out on its high side; one such
  // side is enough.
  return out_in_req(!out_in, hit.low_rel) || out_in_req(out_in, hit.high_rel);
}

// Both sides have to agree here, whereas one that disagrees is enough for crosses_wrongly.
bool crosses_rightly(curve_surf_int const& hit, bool out_in) {
  return out_in_req(out_in, hit.low_rel) && out_in_req(!out_in, hit.high_rel);
}

// Takes the first hit that is not wrong, then lets a later one replace it if that crosses rightly
// and is strictly nearer to near_pos. With out_in given and hits at distances 5 (unknown), 3
// (unknown) and 4 (right), the first is taken, the second passed over and the third returned.
// Without near_pos the first choice stands. The result points into the list.
curve_surf_int const* choose_hit(curve_surf_list const& hits, opt_ref<QELposition const> near_pos,
                                 opt_ref<bool const> out_in) {
  curve_surf_int const* best = nullptr;
  for (curve_surf_int const& hit : records_of(hits)) {
    if (!best) {
      if (!out_in || !crosses_wrongly(hit, *out_in)) best = &hit;
    } else if (near_pos && (!out_in || crosses_rightly(hit, *out_in)) &&
               distance(hit.int_point, *near_pos) < distance(best->int_point, *near_pos)) {
      best = &hit;
    }
  }
  return best;
}

bool meet_plane(point_cur const& pc, plane const& section, QELbox const& box, bool backwards,
                opt_ref<QELposition> point) {
  // A point that was not asked for counts as met, so it cannot make the whole query fail.
  if (!point) return true;
  if (pc.is_point()) *point = pc.pos();
  // The plane's root point serves as near_pos and backwards as out_in.
  return pc.is_point() ||
         (pc.is_curve() && pos_from_cur_sur(pc.cur(), &section, box, section.root_point, backwards, NULL_REF, *point));
}

// An end of the major axis if the range holds one, else the end of the range that is nearer to it.
double sharpest_param(curve const* spine, double t0, double t1) {
  // An ellipse bends most at the ends of its major axis, at parameters 0 and pi, so these are
  // looked for first.
  curve_interval const range(t0, t1, spine);
  if (range >> 0.0) return 0.0;
  if (range >> -QEL_PI) return -QEL_PI;
  double const middle = 0.5 * (t0 + t1);
  // From 0.2 to 1.0 the middle is 0.6, where the curvature falls with t, so t0 is the sharper end.
  // From 2.0 to 2.6 it rises towards pi, and t1 is taken.
  bool const flattening = (middle > 0.0 && middle <= QEL_HALF_PI) || (middle > -QEL_PI && middle <= -QEL_HALF_PI);
  return flattening ? t0 : t1;
}

// The blend surface folds where its section reaches the spine's centre of curvature.
bool section_clears_centre(curve const& left, curve const& right, curve const& spine, double blend_curvature,
                           int sample, double t) {
  QELvector const bend = spine.eval_curvature(t);
  double const curvature = bend.len();
  QEL_TRACE(blending_module_header, 40, "\n\n\ti=%d par %g cvtr %g", sample, t, curvature);
  // A spine that is nearly straight has its centre of curvature too far off to matter, and the
  // vector could not be made a unit one reliably.
  if (curvature < curvature_tolerance()) return true;

  QELposition const centre = spine.eval_position(t);
  QELvector const to_left = left.eval_position(t) - centre;
  QELvector const to_right = right.eval_position(t) - centre;
  QELunit_vector const inward(bend);
  QELunit_vector const along = spine.eval_direction(t);
  // How far the contacts go from the spine towards its centre of curvature.
  double const reach = std::max(dot(to_left, inward), dot(to_right, inward));
  QEL_TRACE_ITEMS(blending_module_header, 40, "\n\tspine_pnt ", centre, "\n\tleft_pnt ", centre + to_left,
                  "\n\tright_pnt ", centre + to_right, "\n\tleft_diff ", to_left, "\n\tright_diff ", to_right,
                  "\n\tspine_dir ", along, "\n\tcvtr_dir ", inward, "\n\tl_comp ", dot(to_left, inward), " r_comp ",
                  dot(to_right, inward));
  // Contacts that coincide, or that both lie on the outer side of the bend, cannot reach the
  // centre.
  if ((to_left - to_right).len() < QELresabs || reach <= QELresnor) return true;

  double const turn = triple_product(to_left, to_right, along) > 0.0 ? 1.0 : -1.0;
  double const left_angle = triple_product(to_left, inward, along);
  double const right_angle = triple_product(to_right, inward, along);
  // The inward direction lies between the two contacts, so the arc passes through it and reaches a
  // full radius inwards. With radius 2 the limit is 0.5: a spine curvature of 0.4 passes and 0.6
  // does not.
  if (turn * left_angle > 0.0 && turn * right_angle < 0.0) {
    QEL_TRACE(blending_module_header, 40, "\n\tl_ang %g\n\tr_ang %g\n\tequator cvtr %g", left_angle, right_angle,
              curvature);
    return curvature <= blend_curvature;
  }
  QEL_TRACE(blending_module_header, 40, "\n\tinner comp %g", reach);
  // Here the contact further in is the innermost point of the arc. If it reaches 1 inwards, a
  // curvature of 0.6 passes even for a ball of radius 2.
  return curvature <= 1.0 / reach;
}

}  // namespace

bool point_cur::parallel(point_cur const& other) const {
  straight const* a = line_of(*this);
  straight const* b = line_of(other);
  // Two stretches of the same line do not count as parallel: they must lie more than QELresabs
  // apart.
  return a && b && perpendicular_part(a->root_point - b->root_point, a->direction).len() > QELresabs &&
         is_slight_turn(cross(a->direction, b->direction).len(), *a);
}

// At least one of the two has to be a circle; a pair of points gives false, and so does a circle
// with a curve of another kind.
bool point_cur::coaxial(point_cur const& other) const {
  ellipse const* own = circle_of(*this);
  ellipse const* others = circle_of(other);
  if (own && others) return on_axis(others->centre, *own);
  if (own) return other.is_point() && on_axis(other.pos(), *own);
  return others && is_point() && on_axis(pos_, *others);
}

bool point_cur::on_sphere(sphere const& ball) const {
  auto const on_ball = [&](QELposition const& point) {
    // The radius may carry a sign, so its size is compared.
    return std::fabs(distance(point, ball.centre) - std::fabs(ball.radius)) < QELresabs;
  };
  if (is_point()) return on_ball(pos_);
  ellipse const* circle = circle_of(*this);
  // If the axis goes through the ball's centre, all points of the circle are equally far from it,
  // and testing one of them is enough.
  return circle && on_axis(ball.centre, *circle) && on_ball(circle->centre + circle->major_axis);
}

bool is_slight_turn(double sine, straight const& line) {
  constexpr double share_of_resolution = 0.1;
  constexpr double shortest = 1.0;  // A blend may go on past the end of a shorter one.
  if (std::abs(sine) < QELresnor) return true;
  QELinterval const range = line.param_range();
  if (!lines_are_parallel_within_their_ranges() || !range.finite()) return false;
  // Sine times length is how far the lines drift apart over the range. A line of length 50 may
  // have a sine below 0.002 QELresabs; one of length 0.3 is judged as if it were 1 long.
  double const length = std::max(std::abs(line.length(range.start_pt(), range.end_pt())), shortest);
  return std::abs(sine) * length < share_of_resolution * QELresabs;
}

// A tangent contact counts with the side it lies on.
bool out_in_req(bool out_in, curve_surf_rel relation) {
  return out_in ? relation == curve_out || relation == curve_out_tangent
                : relation == curve_in || relation == curve_in_tangent;
}

std::unique_ptr<curve_surf_int> int_from_cur_sur(curve const* cur, surface const* sf, QELbox const& box,
                                                 opt_ref<QELposition const> near_pos, opt_ref<bool const> out_in) {
  QEL_TRACE_ITEMS(blending_module_header, 40, "\nint_from_cur_sur for curve ", cur, " and surface ", sf);
  if (sf) QEL_TRACE_ITEMS(blending_module_header, 40, "\n\tsurf is ", *sf);
  if (near_pos) QEL_TRACE_ITEMS(blending_module_header, 40, "\n\tnear_pos ", *near_pos);
  if (out_in) QEL_TRACE_ITEMS(blending_module_header, 40, "\n\tout_in ", *out_in);

  curve_surf_list const hits = cur && sf ? int_cur_sur(*cur, *sf, {}, box) : nullptr;
  curve_surf_int const* hit = choose_hit(hits, near_pos, out_in);
  QEL_TRACE_ITEMS(blending_module_header, 40, "\nint_from_cur_sur ending ", hit != nullptr, " ");
  if (!hit) return nullptr;
  QEL_TRACE_ITEMS(blending_module_header, 40, hit->int_point, " at ", hit->param);
  // The hit belongs to the local list, so the caller gets a copy of its own.
  return std::make_unique<curve_surf_int>(*hit);
}

// The outputs are written only on success; on false, t and point keep what they held.
bool pos_from_cur_sur(curve const* cur, surface const* sf, QELbox const& box, opt_ref<QELposition const> near_pos,
                      opt_ref<bool const> out_in, opt_ref<QELparameter> t, QELposition& point) {
  std::unique_ptr<curve_surf_int> const hit = int_from_cur_sur(cur, sf, box, near_pos, out_in);
  if (!hit) return false;
  t.set(hit->param);
  point = hit->int_point;
  return true;
}

bool find_spring_points(ffblend_geom const* geom, plane const& section, QELbox const& box, opt_ref<QELposition> left,
                        opt_ref<QELposition> right, opt_ref<QELposition> centre) {
  QEL_TRACE_ITEMS(blending_module_header, 40, "\n\tfind_spring_points: on_plane at ", &section, "\n", section);
  // All three are looked for even if one fails, so a caller that gets false may still find some
  // points filled in. The left spring is asked for with the opposite crossing sense to the other
  // two.
  bool const left_ok = meet_plane(geom->left_spring, section, box, true, left);
  bool const right_ok = meet_plane(geom->right_spring, section, box, false, right);
  bool const centre_ok = meet_plane(geom->spine, section, box, false, centre);

  auto const verdict = [](bool ok) { return ok ? "ok" : "not ok"; };
  QEL_TRACE(blending_module_header, 40, "\n\tfind_spring_points:\n\tleft %s right %s centre %s", verdict(left_ok),
            verdict(right_ok), verdict(centre_ok));
  if (left && left_ok) QEL_TRACE_ITEMS(blending_module_header, 40, "\n\t\tleft pos ", *left);
  if (right && right_ok) QEL_TRACE_ITEMS(blending_module_header, 40, "\n\t\tright pos ", *right);
  if (centre && centre_ok) QEL_TRACE_ITEMS(blending_module_header, 40, "\n\t\tcentre pos ", *centre);
  return left_ok && right_ok && centre_ok;
}

// The radius must be greater than zero, since its reciprocal is the limit for the curvature.
// Sampling stops at the first section that fails.
bool check_blgeom_cvtr_ok(curve const* left, curve const* right, curve const* spine, double radius, int samples,
                          double t0, double t1) {
  double const blend_curvature = 1.0 / radius;
  QEL_TRACE(blending_module_header, 40, "\ntesting curvature: bl_cvtr %g at %d points", blend_curvature, samples);
  if (is_ellipse(spine)) {
    // The sharpest place on an ellipse is known beforehand, so one test there replaces the
    // sampling.
    t0 = t1 = sharpest_param(spine, t0, t1);
    samples = 1;
    QEL_TRACE(blending_module_header, 40, "\n\telliptical spine: just test at par=%g", t0);
  }
  bool ok = true;
  for (int i = 0; ok && i < samples; ++i) {
    // Five samples from 0 to 10 fall at 0, 2, 4, 6 and 8.
    ok = section_clears_centre(*left, *right, *spine, blend_curvature, i, t0 + i * (t1 - t0) / samples);
  }
  QEL_TRACE(blending_module_header, 40, "\ntesting curvature: result %sok\n", ok ? "" : "not ");
  return ok;
}

QELunit_vector perp(QELunit_vector const& v) {
  // Swapping two components and negating one gives a vector at right angles, provided the two are
  // not both tiny. For (0, 0, 1) the x and y pair would give nothing, so x and z are used and the
  // result is (1, 0, 0).
  bool const along_z = std::fabs(v.z()) > std::fabs(v.x()) && std::fabs(v.z()) > std::fabs(v.y());
  return along_z ? QELunit_vector(v.z(), 0.0, -v.x()) : QELunit_vector(v.y(), -v.x(), 0.0);
}

}  // namespace qel
