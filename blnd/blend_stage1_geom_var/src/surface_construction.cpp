/*
 * Turns the slices of a variable-radius blend into a finished swept surface and the geometry built
 * on it: two springs and the defining curve. If the surface fits itself, it computes its own
 * support curves and is then approximated over the range of the slices. Otherwise parameter curves
 * are interpolated through the slices here, a cubic B-spline is laid through their sections, and
 * its measured deviation becomes the fit tolerance. In both ways the support curves come before
 * the approximation, and the result is cached, so later calls return the same geometry.
 */
#include "blnd/blend_stage1_geom_var/surface_construction.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/blend_surfaces/list_of_contacts.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/entity_drawing.hpp"

namespace qel {

namespace {

debug_break const old_method_break("Surface approx OldMethod", "Blend");

// A point where the ball turns on the spot.
point_cur make_point_cur(spline const& whole, var_blend_spl_sur const& swept, blend_surface_side side) {
  // The left spring is the surface's line at u = 0, the right one at u = 1.
  double const u = side == blend_left ? 0.0 : 1.0;
  QELinterval const range = swept.v_range();
  std::unique_ptr<curve> const spring = whole.v_param_line(u);
  // Without a parameter line the spring is reduced to its position at the start of the range.
  if (!spring) return point_cur(whole.eval_position({u, range.start_pt()}), range.start_pt());

  blend_support const& support = swept.support(side);
  // Without a support surface there is nothing to lay a strip on, so the curve stands alone.
  if (support.type() != blend_support_surface) return point_cur(*spring, range);
  pcurve const on_support(bs2_curve_copy(support.get_bs2_curve()), QELresfit, *support.get_surface());
  // A support curve that is already known is passed on; otherwise the strip is made from the
  // spring and the surface alone.
  opt_ref<pcurve const> const known = on_support.undefined() ? NULL_REF : opt_ref(on_support);
  return point_cur(*spring, range, stripc(*spring, *support.get_surface(), known), *support.get_surface());
}

ffblend_geom_ptr geometry_on(var_blend_spl_sur& swept) {
  spline const whole{use_handle<spl_sur>(&swept)};
  point_cur left = make_point_cur(whole, swept, blend_left);
  // The left spring runs against v, while the right one and the defining curve keep their
  // direction.
  left.negate();
  return make_handle<ffblend_geom>(std::move(left), make_point_cur(whole, swept, blend_right),
                                   point_cur(swept.def_curve(), swept.v_range()), &whole);
}

// Settles the surface's range between the first and the last slice.
bool span_slices(var_blend_spl_sur& swept, list_of_contacts const& slices, opt_ref<double const> start = NULL_REF) {
  // Here end() is the last slice itself, not a place past it, so the list must not be empty.
  QELinterval const range(slices.first()->v, slices.end()->v);
  // A periodic surface starts from its seam, an open one from its middle, unless the caller names
  // a start.
  double const seed = swept.v_closure() == PERIODIC ? range.start_pt() : range.mid_pt();
  return swept.make_approximating_surface(range, start.value_or(seed));
}

// A spring in the parameters of its support: one point, with its derivatives by v, for each slice.
struct spring_path {
  std::vector<double> params;
  std::vector<QELpar_pos> points;
  std::vector<QELpar_vec> tangents;
};

spring_path path_on(var_blend_spl_sur const& swept, blend_surface_side side, list_of_contacts const& slices) {
  surface const& on = *swept.support(side).get_surface();
  spring_path path;
  for (v_bl_contacts slice : slices.slices()) {
    // The loop works on a copy of the slice, so raising its level to get first derivatives leaves
    // the list as it was.
    if (!swept.raise_level(slice, 1)) sys_error(VRBLN_BAD_SLICE);
    QELpar_pos uv = slice.svec[side].uv();
    for (int const d : {u_direction, v_direction}) {
      // Keeps the path continuous across a seam. With a period of 6.28, a point at 0.1 after one
      // at 6.2 becomes 6.38, so the curve does not run all the way back.
      if (!path.points.empty()) uv[d] = nearest_periodic(uv[d], on.period(d), path.points.back()[d]);
    }
    path.params.push_back(slice.v);
    path.points.push_back(uv);
    // The contact's derivative in space is turned into a direction in the support's parameters.
    path.tangents.push_back(slice.svec[side].direction(slice.contact[side].d[0]));
  }
  return path;
}

// An end on the seam of a closed support belongs to the side that its neighbour is on.
void adjust_for_closedness(spring_path& path, surface const& on) {
  std::vector<QELpar_pos>& points = path.points;
  // With two points each end is the other's neighbour, so there is no inner point to decide by.
  if (points.size() < 3 || !(on.closed_u() || on.closed_v())) return;
  int const d = on.closed_u() ? u_direction : v_direction;
  QELinterval const range = on.range(d);
  auto const at_start = [&](QELpar_pos const& uv) { return std::abs(uv[d] - range.start_pt()) <= QELresnor; };
  auto const on_seam = [&](QELpar_pos const& uv) {
    return at_start(uv) || std::abs(uv[d] - range.end_pt()) <= QELresnor;
  };
  auto const jumps = [&](QELpar_pos const& end, QELpar_pos const& next) {
    // On a range of 0 to 10, an end at 0 whose neighbour is at 9.5 jumps, and is moved to 10. The
    // small margin leaves a neighbour exactly half way round undecided.
    return on_seam(end) && std::abs(next[d] - end[d]) > 0.5 * range.length() + QELresmch;
  };
  auto const cross_seam = [&](QELpar_pos& uv) { uv[d] = at_start(uv) ? range.end_pt() : range.start_pt(); };

  QELpar_pos &first = points.front(), &last = points.back();
  bool const first_jumps = jumps(first, points[1]), last_jumps = jumps(last, points[points.size() - 2]);
  if (first_jumps) cross_seam(first);
  if (last_jumps) cross_seam(last);
  // Half way round, the neighbour is as near to both sides. The way in which the spring sets out then decides.
  bool const once_round = points.size() == 3 && !first_jumps && !last_jumps && on_seam(first) && !on_seam(points[1]) &&
                          std::abs(first[d] - last[d]) < QELresmch;
  // If the spring sets out upwards from the start of the range, its last point moves to the end;
  // likewise the last point moves to the start if it sets out downwards from the end. Otherwise
  // the first point is on the wrong side and moves instead.
  if (once_round) cross_seam(at_start(first) == (path.tangents.front()[d] > 0.0) ? last : first);
}

// Shortens tangents that would make a cubic run back over itself on the way to the next point.
void taut_tangents(spring_path& path) {
  constexpr double steepest = 3.0;  // Less would bend the path of a spring that only speeds up.
  for (std::size_t i = 1; i < path.points.size(); ++i) {
    QELpar_vec const chord = path.points[i] - path.points[i - 1];
    double const step = path.params[i] - path.params[i - 1], length = chord.len();
    // Points that coincide give no direction to measure along, and the length is a divisor below.
    if (length <= QELresnor) continue;
    for (QELpar_vec* const tangent : {&path.tangents[i - 1], &path.tangents[i]}) {
      double const along = std::abs(step * dot(*tangent, chord)) / length;
      // With a chord of 1, a tangent that covers 4 along it is scaled by 1/16 and then covers
      // 0.25. An inner tangent is tested against the chords on both its sides.
      if (along > steepest * length) *tangent *= (length * length) / (along * along);
    }
  }
}

bs2_curve_ptr interpolated(spring_path const& path, closed_forms form) {
  bs2_curve_ptr line = bs2_curve_hermite_interp(path.points, path.tangents, path.params);
  line->set_form(form);
  return line;
}

// Parameter curves through the slices, for supports that need them.
void interpolate_springs(var_blend_spl_sur& swept, list_of_contacts const& slices) {
  swept.set_v_range(slices.first()->v, slices.end()->v);
  for (blend_surface_side const side : both_blend_sides) {
    surface const* const on = swept.support(side).get_surface();
    // Other supports keep whatever parameter curve they have.
    if (!on || !on->parametric()) continue;
    spring_path path = path_on(swept, side, slices);
    // The seam has to be settled before the tangents are shortened, since a jump across it would
    // give a false chord to compare them with.
    adjust_for_closedness(path, *on);
    taut_tangents(path);
    swept.set_support_pcurve(side, interpolated(path, swept.v_closure()));
  }
}

// How far a B-spline strays from the surface between slices.
double strays_by(bs3_surf_def const& fitted, var_blend_spl_sur const& swept, std::span<double const> params) {
  constexpr int samples = 5;
  // The tolerance never falls below this floor, however close the fit.
  double worst = 10.0 * QELresabs;
  for (std::size_t i = 1; i < params.size(); ++i) {
    for (int k = 1; k <= samples; ++k) {
      // Five points strictly between neighbouring slices: for slices at 0 and 6 they are 1, 2, 3,
      // 4 and 5. The slices themselves are left out, as the B-spline was made from them.
      double const v = std::lerp(params[i - 1], params[i], static_cast<double>(k) / (samples + 1));
      for (double const u : {0.0, 0.5, 1.0}) {
        QELposition const exact = swept.evaluate({u, v}, 0, nullptr);
        worst = std::max(worst, distance(exact, fitted.evaluate({u, v}, 0, nullptr)));
      }
    }
  }
  return worst;
}

}  // namespace

bool construct_approx(var_blend_spl_sur* blend, list_of_contacts const& slices, opt_ref<double const> start) {
  // A single slice spans no range.
  if (!blend || slices.count() < 2) return false;
  interpolate_springs(*blend, slices);
  return span_slices(*blend, slices, start);
}

ffblend_geom_ptr ATTRIB_VAR_BLEND::construct_geom() {
  // Each failure below returns before the cache is set, so a later call tries again from the
  // slices.
  if (cached_geom()) return cached_geom();
  if (!blend_splsur()->fits_itself()) return construct_geom_old();
  blend_splsur()->calculate_support_pcurves(contacts());
  if (!span_slices(*blend_splsur(), contacts())) return nullptr;
  ffblend_geom_ptr const geom = geometry_on(*blend_splsur());
  set_cached_geom(geom.get());
  return geom;
}

// For a surface that leaves its B-spline to the caller: one through the sections of the slices.
ffblend_geom_ptr ATTRIB_VAR_BLEND::construct_geom_old() {
  var_blend_spl_sur& swept = *blend_splsur();
  if (!construct_approx(&swept, contacts())) return nullptr;
  std::vector<ratBez_section> sections;
  std::vector<double> params;
  for (v_bl_contacts const& slice : contacts().slices()) {
    sections.push_back(swept.get_section(slice));
    params.push_back(slice.v);
    // One section without points is enough to give up the whole fit.
    if (sections.back().size() == 0) return nullptr;
  }
  std::unique_ptr<bs3_surf_def> fitted = cubic_bspline_srf(sections, params);
  if (!fitted) return nullptr;
  show_at_break(old_method_break, [&](RenderingObject* drawing) {
    // The drawing gets its own copy, because the fitted surface is still needed below.
    spline const shape(bs3_surface_copy(fitted.get()));
    show_surface(&shape, MAGENTA, drawing);
  });
  // Measured while the B-spline is still held here; the next line gives it away to the swept
  // surface.
  double const tolerance = strays_by(*fitted, swept, params);
  swept.set_sur(std::move(fitted));
  swept.set_fitol(tolerance);
  ffblend_geom_ptr const geom = geometry_on(swept);
  set_cached_geom(geom.get());
  return geom;
}

}  // namespace qel
