/*
 * Provides the curves that cross a blend at its ends, and their images in the parameter space of
 * the blend surface. One part intersects two surfaces and picks the branch that passes through
 * both given points. Another lays a straight parameter line between the left and right points of a
 * section and hands it to the section and its coedge. Apart from these, an ellipse can be cut down
 * to the arc inside a box that comes nearest to a given point, using its sorted crossings with the
 * six box faces.
 */
#include "blnd/blend_stage1_geom/cross_curves.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>
#include <vector>

#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

constexpr int box_face_count = 6;

// Indices 0 to 2 are the low faces in x, y and z, and 3 to 5 the high ones. Index 4, for instance,
// has the outward normal (0, 1, 0) and passes through the high corner.
plane box_face(QELbox const& box, int index) {
  bool const high = index >= box_face_count / 2;
  QELvector outward;
  outward[index % 3] = high ? 1.0 : -1.0;
  return {high ? box.high() : box.low(), outward};
}

struct arc_point {
  double t;
  QELposition position;
};

void insert_in_order(std::vector<arc_point>& points, arc_point const& point) {
  auto const place = std::ranges::lower_bound(points, point.t, {}, &arc_point::t);
  // An ellipse that meets an edge or corner of the box hits several face planes at one point.
  // Keeping only one of them avoids arcs of no length. Equal points lie next to each other in
  // parameter order, so the two neighbours are enough to test.
  if (place != points.end() && same_point(place->position, point.position)) return;
  if (place != points.begin() && same_point(place[-1].position, point.position)) return;
  points.insert(place, point);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\t\tpoint added: ", point.position);
}

std::vector<arc_point> box_crossings(ellipse const& cur, QELbox const& box) {
  std::vector<arc_point> points;
  for (int index = 0; index < box_face_count; ++index) {
    plane const side = box_face(box, index);
    QEL_TRACE(blend1_module_header, 40, "\n\ttesting plane %d\n", index);
    // An ellipse whose plane is parallel to the face either misses it or lies in it, so there is
    // no crossing to find.
    if (biparallel(cur.normal, side.normal)) continue;
    curve_surf_list const hits = int_ell_pla(cur, side);
    for (curve_surf_int const& hit : records_of(hits)) {
      // The face planes are unbounded, so hits beyond the box itself are dropped.
      if (box >> hit.int_point) insert_in_order(points, {hit.param, hit.int_point});
    }
  }
  for (std::size_t i = 0; i < points.size(); ++i) {
    QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\t", i, ": ", points[i].position);
  }
  return points;
}

// Expects at least two crossings in rising order. Between neighbouring crossings the ellipse is
// either all inside or all outside, so the middle of an arc decides for the whole of it. The
// result stays empty if no arc is inside.
QELinterval nearest_arc_inside(ellipse const& cur, std::vector<arc_point> const& points, QELbox const& box,
                               QELposition const& near_pos) {
  QELinterval best;
  double least = std::numeric_limits<double>::infinity();
  double const foot_param = cur.foot_param(near_pos);
  int inside = 0;
  for (std::size_t i = 0; i < points.size(); ++i) {
    arc_point const& start = points[i];
    arc_point const& end = points[(i + 1) % points.size()];
    // The last arc runs over the seam to the first point. Crossings at 1 and 5 give the arcs 1 to
    // 5 and 5 to 7.28.
    QELinterval const arc(start.t, end.t < start.t ? end.t + cur.param_range().length() : end.t);
    QELposition const middle = cur.eval_position(arc.mid_pt());
    QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\ti ", i, " mid_param ", arc.mid_pt(), "\n\tmid_pos ", middle,
                    "\n\tstart_par ", arc.start_pt(), " end_par ", arc.end_pt());
    if (!(box >> middle)) continue;
    ++inside;
    // The two flanks of a slender ellipse are closer to each other than either is to its own ends.
    QELposition const foot = cur.eval_position(arc.clamp(nearest_periodic(foot_param, QEL_TWO_PI, arc.mid_pt())));
    double const gap = std::min({distance(start.position, near_pos), distance(middle, near_pos),
                                 distance(end.position, near_pos), distance(foot, near_pos)});
    QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\t kept: dist ", gap, "\n\t interval ", arc);
    if (gap < least) {
      least = gap;
      best = arc;
    }
  }
  QEL_TRACE(blend1_module_header, 40, "\n\t%d hits found", inside);
  return best;
}

bool within_terminators(surf_surf_int const& branch, double t) {
  // The distance tolerance is turned into a parameter step by the speed of the curve at the point.
  double const tol = QELresabs / branch.cur->eval_deriv_len(t);
  double const low = (branch.start_term ? branch.start_param : 0.0) - tol;
  double const high = (branch.end_term ? branch.end_param : 0.0) + tol;
  if (double const period = branch.cur->param_period(); period > 0.0) {
    // The point may have been found a turn away from the terminators. With these at 5 and 7 and a
    // period of 6.28, 0.5 becomes 6.78 and is accepted, while 2 goes up to 8.28, comes back to 2
    // and is refused.
    if (t < low) t += period * std::ceil((low - t) / period);
    if (t > high) t -= period * std::ceil((t - high) / period);
  }
  return !(branch.start_term && t < low) && !(branch.end_term && t > high);
}

bool passes_through(surf_surf_int const& branch, QELposition const& p0, QELposition const& p1) {
  if (!branch.cur) return false;
  double t0 = 0.0;
  double t1 = 0.0;
  bool const on0 = branch.cur->test_point_tol(p0, 0.0, NULL_REF, t0);
  bool const on1 = branch.cur->test_point_tol(p1, 0.0, NULL_REF, t1);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\tp0_on_cur ", on0, " p1_on_cur ", on1);
  if (!on0 || !on1) return false;
  // A branch without terminators is usable over its whole length, so being on the curve is enough.
  if (!branch.start_term && !branch.end_term) return true;
  QEL_TRACE(blend1_module_header, 30, "\n\tpar_0 %g par_1 %g period %g\n\tstart_p %g end_p %g", t0, t1,
            branch.cur->param_period(), branch.start_param, branch.end_param);
  return within_terminators(branch, t0) && within_terminators(branch, t1);
}

surf_surf_int const* choose_branch(surf_surf_list const& branches, QELposition const& p0, QELposition const& p1,
                                   QELposition const& pnt) {
  // A lone branch is taken without testing the points, since there is nothing to choose between.
  if (branches && !branches->next) return branches->cur ? branches.get() : nullptr;
  surf_surf_int const* best = nullptr;
  double best_score = -1.0;
  int tested = 0;
  int candidates = 0;
  for (surf_surf_int const& branch : records_of(branches)) {
    QEL_TRACE(blend1_module_header, 30, "\n\ttest curve (%d of %d)\n", ++tested, records_of(branches).size());
    if (!passes_through(branch, p0, p1)) continue;
    ++candidates;
    // The score is highest for the branch that runs most directly towards or away from `pnt` at
    // both points. An offset of (1, 0) from `pnt` adds 1 for the direction (1, 0) and nothing for
    // (0, 1). The best score starts below zero so that even a branch scoring 0 can win.
    double const d0 = dot(p0 - pnt, branch.cur->point_direction(p0));
    double const d1 = dot(p1 - pnt, branch.cur->point_direction(p1));
    double const score = d0 * d0 + d1 * d1;
    QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\td0 ", d0, " d1 ", d1, " d ", score, " for\n\t", *branch.cur);
    if (score > best_score) {
      best_score = score;
      best = &branch;
    }
  }
  QEL_TRACE(blend1_module_header, 30, "\n\tnumber of candidate curves %d", candidates);
  return best;
}

bool needs_cross_pcurve(segend const& section, surface const& sf) {
  intercept const& left = section.left_intercept;
  intercept const& right = section.right_intercept;
  // Other surfaces do without a pcurve unless one of the intercepts lies on a tolerant coedge.
  if (!sf.parametric() && !is_TCOEDGE(left.si_ent) && !is_TCOEDGE(right.si_ent)) return false;
  // A section that shrinks to a point needs none either, except where a coedge is there to carry
  // it.
  return !cross_vertex(&section) && (section.cross_sh_coed || !same_point(left.pos, right.pos));
}

// On a closed spine a start section belongs below the middle of the surface's range, an end section above it.
double section_param(curve const& spine, surface const& sf, QELposition const& point, blend_end end) {
  double t = spine.param(point);
  if (!spine.periodic()) return t;
  double const period = spine.param_period();
  double const middle = sf.param_range_v().mid_pt();
  // With the range 0 to 6 and a period of 6.28, the middle is 3. A start section found at 5.5
  // moves to -0.78 and is then clamped to 0, while an end section found at 0.5 moves to 6.78 and
  // is clamped to 6. A surface periodic in v keeps the unclamped value.
  if (end == at_start && t > middle) t -= period * std::ceil((t - middle) / period);
  if (end == at_end && t < middle) t += period * std::ceil((middle - t) / period);
  return sf.periodic_v() ? t : sf.param_range_v().clamp(t);
}

QELpar_pos spring_uv_guess(point_cur const& spring, double t) {
  // The spring's own blend pcurve is preferred, then the first pcurve of an intcurve. Failing
  // both, the guess is a default position.
  if (spring.bl_pcur()) return spring.bl_pcur()->eval_position(t);
  std::unique_ptr<pcurve> const own = is_intcurve(spring.cur()) ? spring.cur()->pcur(1) : nullptr;
  return own ? own->eval_position(t) : QELpar_pos();
}

QELinterval cross_param_range(segend const& section, QELposition const& from, QELposition const& to) {
  if (COEDGE const* coedge = section.cross_sh_coed) {
    // A reversed coedge runs against its edge, so the range is negated: 2 to 5 becomes -5 to -2.
    return coedge->sense() == REVERSED ? -coedge->edge()->param_range() : coedge->edge()->param_range();
  }
  if (!section.cross_curve) sys_error(BL_NO_X_CURVE);
  return {section.cross_curve->param(from), section.cross_curve->param(to)};
}

}  // namespace

double bring_to_range(double t, curve const* cur, opt_ref<bool const> at_start) {
  if (!cur->periodic()) return t;
  QELinterval const range = cur->param_range();
  t = primary_value(t, range);
  if (at_start) {
    double const step = QELresabs / cur->eval_deriv_len(t);
    // At the seam both ends of the range are the same point, so the value alone cannot tell which
    // is meant. The caller's flag decides, and without it the value is left where it fell.
    if (step > t - range.start_pt() || step > range.end_pt() - t) t = *at_start ? range.start_pt() : range.end_pt();
  }
  QEL_TRACE(blend1_module_header, 40, "\n\t\tresult: param=%g", t);
  return t;
}

QELinterval box_ellipse(ellipse const& cur, QELbox const& box, QELposition const& near_pos) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\ntest ellipse against box:\n\t", cur, "\n\tbox\n\t", box, "\n\tnear pos ",
                  near_pos);
  // Crossings part the inside from the outside only if all are known, also those beyond the ellipse's limits.
  ellipse whole = cur;
  whole.unlimit();
  std::vector<arc_point> const points = box_crossings(whole, box);
  QELinterval result;
  // The arc found here is in the parameters of the unlimited ellipse and may run past the end of
  // its range.
  if (points.size() > 1) {
    result = nearest_arc_inside(whole, points, box, near_pos);
  } else if (box >> (points.empty() ? cur.centre + cur.major_axis : points.front().position)) {
    result = cur.param_range();
  }
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tresult interval ", result);
  return result;
}

std::unique_ptr<surf_surf_int> find_cross_curve(surface const& first, surface const& second, QELposition const& p0,
                                                QELposition const& p1, QELposition const& pnt, QELbox const& box) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nfind_cross_curve:\n\tp0 ", p0, "\n\tp1 ", p1, "\n\tpnt ", pnt);
  // The box is widened to take in both points, so that the intersection is not cut off short of
  // them.
  surf_surf_list const branches = int_surf_surf(first, second, box | p0 | p1);
  surf_surf_int const* branch = choose_branch(branches, p0, p1, pnt);
  if (!branch) sys_error(BL_NO_X_CURVE);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nfind_cross_curve: result\n\t", *branch->cur);
  // The chosen branch belongs to the list, which goes at the end of this call, so the caller gets
  // a copy.
  return std::make_unique<surf_surf_int>(*branch);
}

void make_cross_pcurve(segend* section, ffblend_geom* geom, bool rev) {
  // The old pcurve is dropped before any early return, so that a section that needs none does not
  // keep one from an earlier surface.
  section->cross_ffbl_geom = geom;
  section->cross_pcurve.reset();
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nMaking pcurve for cross edge (rev ", rev,
                  ") NEW\n and segend:", *section);
  if (!geom || !geom->blend_surf) return;
  surface const& sf = *geom->blend_surf;
  if (!needs_cross_pcurve(*section, sf)) {
    QEL_TRACE(blend1_module_header, 40,
              "\n\tmake_cross_pcurve: none made\n\t\t(blend_surf is not a spline or end is pointy)");
    return;
  }

  QELposition const left = section->left_pos(!rev);
  QELposition const right = section->right_pos(!rev);
  // The midpoint of the section stands for its place along the spine, and serves to choose the
  // right turn on a closed one.
  double const t = section_param(*geom->spine.cur(), sf, interpolate(0.5, left, right), rev ? at_end : at_start);
  QELpar_pos const right_uv = sf.param(right, spring_uv_guess(geom->right_spring, t));
  // The left spring is evaluated at the negated parameter, as the two springs are taken to run in
  // opposite directions. The result is only a starting guess for the surface.
  QELpar_pos const left_uv = sf.param(left, spring_uv_guess(geom->left_spring, -t));
  QELinterval const range = rev ? cross_param_range(*section, right, left) : cross_param_range(*section, left, right);
  // An edge that has a curve must have a range of some length. Without one the line is made with
  // no given range.
  if (range.length() <= 0.0 && section->cross_sh_coed && section->cross_sh_coed->edge()->geometry()) {
    sys_error(BL_NO_X_CURVE);
  }
  QELpar_pos const& from = rev ? right_uv : left_uv;
  QELpar_pos const& to = rev ? left_uv : right_uv;
  section->cross_pcurve = std::make_unique<pcurve>(
      range.length() > 0.0 ? bs2_curve_make_line(from, to, range) : bs2_curve_make_line(from, to), 0.0, sf);

  if (section->cross_sh_coed) {
    // The coedge receives its own PCURVE made from the section's, which the section goes on
    // holding.
    section->cross_sh_coed->set_geometry(new PCURVE(*section->cross_pcurve));
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\tpcurve reset for coedge ", section->cross_sh_coed);
  }
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tMaking pcurve for cross edge: result is\n", *section->cross_pcurve);
}

}  // namespace qel
