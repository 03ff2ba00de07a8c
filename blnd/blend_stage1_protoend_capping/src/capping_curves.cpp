/*
 * Intersects two surfaces and picks, among the lines found, the one that a cap should follow, with
 * the parameters at which to enter and leave it. The three searches work alike: they drop the
 * lines that miss the starting point, turn the others the right way as a stretch and offer them to
 * a best_line, which keeps the one nearest to a wanted point. A reversal is noted by negated
 * parameters at first and done on the winning line when it is taken. The mitre search also asks on
 * which side of a coedge the curve runs.
 */
#include "blnd/blend_stage1_protoend_capping/capping_curves.hpp"

#include <optional>

#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr unsigned every_step = 40;

// Such a curve meets itself, but its parameter does not wrap round, so the one point has two
// parameters, the start and the end of the range, and two directions.
bool closed_with_corner(curve const& path) { return path.closed() && !path.periodic(); }

bool at_terminator(surf_surf_term_ptr const& term, QELposition const& position) {
  return term && same_point(term->term_pos, position);
}

// Whether a point of the line's curve lies between its terminators.
bool in_range(surf_surf_int const& line, QELposition const& position, double t) {
  bool inside =
      at_terminator(line.start_term, position) || at_terminator(line.end_term, position) || !line.cur->closed();
  if (!inside) {
    QELinterval const range = line.param_range();
    // Moves the parameter into the period that begins at the start of the range: with a start of 5
    // and a period of 6, 2 gives floor(-0.5) = -1 and becomes 8. The caller's own value is not
    // shifted.
    if (double const period = line.cur->param_period(); period > 0.0)
      t -= period * std::floor((t - range.start_pt()) / period);
    inside = range >> t;
  }
  QEL_TRACE(blend1_module_header, every_step, "\n\tin_range returning %s", inside ? "TRUE" : "FALSE");
  return inside;
}

std::optional<double> param_on(surf_surf_int const& line, QELposition const& position, double tolerance) {
  double t = 0.0;
  if (!line.cur || !line.cur->test_point_tol(position, tolerance, NULL_REF, t) || !in_range(line, position, t))
    return std::nullopt;
  return t;
}

// A stretch of a line, which runs against the line's curve when `reversed`; the parameters are then negated already.
struct stretch {
  double from;
  double to;
  bool reversed = false;

  void reverse() { *this = {-from, -to, !reversed}; }

  // Makes it set out the way that the chord does.
  void head_along(surf_surf_int const& line, QELposition const& start, QELvector const& chord) {
    // At the corner of a closed curve the direction depends on which end of the range the start
    // was given, so the far point is used instead. This must run before the stretch is reversed,
    // since the curve itself is evaluated.
    double const check = closed_with_corner(*line.cur) && at_terminator(line.start_term, start) ? to : from;
    if (chord % line.cur->eval_direction(check) >= 0.0) return;
    reverse();
    QEL_TRACE(blend1_module_header, every_step, "\n\tcurve negated (check_par was %g)", check);
  }

  // Makes the parameters rise. A closed curve keeps the direction chosen by head_along; an open
  // one has no way round, so it is turned: 5 to 2 becomes -5 to -2.
  void make_ascending(curve const& path) {
    if (to >= from) return;
    if (path.periodic()) {
      to += path.param_period();
    } else if (path.closed()) {
      // The corner may have been given the start of the range, and the end is the same point. For
      // a reversed stretch the range is negated first: 0 to 10 turns into -10 to 0, whose end is
      // 0.
      to = (reversed ? -path.param_range() : path.param_range()).end_pt();
    } else {
      reverse();
      QEL_TRACE(blend1_module_header, every_step, "\n\tcurve negated anyway");
    }
  }
};

// The best line so far, by how far it misses some point.
struct best_line {
  surf_surf_list line;
  stretch part{0.0, 0.0};
  double miss = d3_large_value;

  // The candidate is moved from only if it is strictly nearer, so the earlier of two equal ones
  // stays.
  bool offer(surf_surf_list& candidate, stretch const& candidate_part, double candidate_miss) {
    QEL_TRACE(blend1_module_header, every_step, "\n\tpar1 %g par2 %g dist %g", candidate_part.from, candidate_part.to,
              candidate_miss);
    if (candidate_miss >= miss) return false;
    line = std::move(candidate);
    part = candidate_part;
    miss = candidate_miss;
    return true;
  }

  surf_surf_list take(double& from, double& to) {
    if (!line) return nullptr;
    // The parameters were negated while the line still ran its old way; reversing the record here
    // brings the two into agreement. With no line found, from and to keep their values.
    if (part.reversed) line->reverse();
    from = part.from;
    to = part.to;
    return std::move(line);
  }
};

surf_surf_list first_with_curve(surf_surf_list lines) {
  while (lines && !lines->cur) pop_record(lines);
  return pop_record(lines);
}

// Turns a parameter of the coedge into one of its curve, or back.
double by_curve_sense(COEDGE const* coedge, double t) { return coedge->sense() != coedge->edge()->sense() ? -t : t; }

cap_curve_side side_taken(curve const& cap_curve, double cap_param, QELunit_vector const& inward) {
  QELinterval const range = cap_curve.param_range();
  bool const at_corner = closed_with_corner(cap_curve) && (std::fabs(cap_param - range.start_pt()) < QELresmch ||
                                                           std::fabs(cap_param - range.end_pt()) < QELresmch);
  // By the curve's direction just after the point or, if that is along the coedge, by the one just before it.
  for (int const side : {1, -1}) {
    double const at = !at_corner ? cap_param : side > 0 ? range.start_pt() : range.end_pt();
    double const slope = inward % cap_curve.eval_direction(at, side);
    if (std::fabs(slope) > QELresnor) return slope > 0.0 ? cap_curve_enters : cap_curve_leaves;
  }
  return cap_curve_along;
}

// The first crossing with a spring, going one way along a curve on its support, at which the curve passes to the side
// of the blend. The face of a chamfer may lean back over the other side.
curve_curve_int const* crossing_onto(COEDGE const* coedge, surface const& support, curve_curve_int* crossings,
                                     curve const& path, double from, bool forward, double tol) {
  double const least_step = tol / std::max(1.0, path.eval_deriv_len(from));
  curve_curve_int const* found = bl_find_closest_cci(crossings, path, /*use_first=*/true, forward, from, QELposition(),
                                                     least_step, /*positive=*/true);
  if (!found) return nullptr;
  double const t = coedge->oriented_curve()->foot_param(found->int_point, by_curve_sense(coedge, found->param2));
  QELunit_vector const inward = normalise(support.point_normal(found->int_point) * coedge_param_dir(coedge, t));
  cap_curve_side const side = side_taken(path, found->param1, inward);
  // Walking against the curve swaps entering and leaving, so the refused side depends on forward.
  // A curve that runs along the coedge is accepted. After a refusal the crossings farther on are
  // not tried.
  return side == (forward ? cap_curve_leaves : cap_curve_enters) ? nullptr : found;
}

}  // namespace

void bl_reverse_ssi(surf_surf_int* line) {
  if (line) line->reverse();
}

// Gives how far the parameter travels from one point to the other in the given direction. On a
// periodic curve with range 0 to 6, going from 5 to 1 is 1 + 6 - 5 = 2 forwards and 5 - 1 = 4
// backwards. Without a period the result is negative when the target lies behind.
double bl_pspace_oriented_distance(curve const& path, bool forward, double from, double to) {
  QELinterval const range = path.param_range();
  if (path.periodic()) {
    from = map_param_into_interval(range, from);
    to = map_param_into_interval(range, to);
  }
  double low = forward ? from : to;
  double high = forward ? to : from;
  if (path.closed()) {
    double const gap = std::fabs(high - low);
    if (gap < QELresnor || std::fabs(gap - range.length()) < QELresnor) return 0.0;
    // Gives a point at the joint the end of the range that suits the way of travel: on a range of
    // 0 to 10, forwards from 10 to 3 is 3 and not -7.
    if (std::fabs(low - range.end_pt()) < QELresnor) low = range.start_pt();
    if (std::fabs(high - range.start_pt()) < QELresnor) high = range.end_pt();
  }
  return path.periodic() && high < low - QELresmch ? high + range.length() - low : high - low;
}

bool pos_from_edge_sur(EDGE const* edge, surface const* surf, QELbox const& box, opt_ref<QELposition const> near_pos,
                       double& edge_param, QELposition& position, opt_ref<bool> off_edge) {
  std::unique_ptr<curve> const path = edge->oriented_curve();
  if (path) path->unlimit();
  bool const hit = path && pos_from_cur_sur(path.get(), surf, box, near_pos, NULL_REF, edge_param, position);
  bool on_edge = false;
  if (hit) {
    QELinterval const range = enlarge_interval(edge->param_range(), QELresabs / path->eval_deriv_len(edge_param));
    // Brings the parameter to the last turn not beyond the end of the range: for an edge from 5 to
    // 7 and a period of 6, 0.5 becomes 6.5.
    if (double const period = path->param_period(); period > 0.0 && !(range >> edge_param))
      edge_param -= period * std::ceil((edge_param - range.end_pt()) / period);
    on_edge = range >> edge_param;
  }
  off_edge.set(hit && !on_edge);
  QEL_TRACE(blend1_module_header, every_step, "\npos_from_edge_sur ending with result %s", on_edge ? "TRUE" : "FALSE");
  return on_edge;
}

curve_curve_int* bl_find_closest_cci(curve_curve_int* crossings, curve const& path, bool use_first, bool forward,
                                     opt_ref<double const> ref_param, QELposition const& ref_pos, double limit,
                                     bool positive) {
  double const from = ref_param ? *ref_param : path.foot_param(ref_pos);
  curve_curve_int* best = nullptr;
  double nearest = 0.0;
  for (curve_curve_int& crossing : records_of(crossings)) {
    double const ahead =
        bl_pspace_oriented_distance(path, forward, from, use_first ? crossing.param1 : crossing.param2);
    // The first crossing is taken as it comes. One that is at the reference point or behind it
    // gives way to a later one that is not behind, and after that the nearer wins: distances of
    // -2, 0, 5 and 3 end with 3.
    if (best && !(ahead > -QELresabs && (nearest < QELresnor || ahead < nearest + QELresmch))) continue;
    best = &crossing;
    nearest = ahead;
  }
  // If positive, the crossing must be at least the limit ahead; otherwise it may lie behind by up
  // to the limit. An empty list gives null either way.
  return (positive ? limit : -limit) > nearest ? nullptr : best;
}

cap_curve_side bl_trim_cap_curve_with_blend_face(COEDGE const* coedge, opt_ref<double const> guess,
                                                 curve const* cap_curve, double cap_param,
                                                 QELposition const& position) {
  double const t = coedge->oriented_curve()->foot_param(position, guess);
  return side_taken(*cap_curve, cap_param, normalise(coedge_param_norm(coedge, t) * coedge_param_dir(coedge, t)));
}

surf_surf_list cur_from_sur_sur_thru_pnt(surface const* first, surface const* second,
                                         opt_ref<QELposition const> thru_pos1, opt_ref<QELposition const> thru_pos2,
                                         opt_ref<QELposition const> near_pos, QELbox const& box, double& param1,
                                         double& param2) {
  surf_surf_list lines = int_surf_surf(*first, *second, box);
  if (!thru_pos1 || !thru_pos2) return first_with_curve(std::move(lines));

  best_line best;
  while (surf_surf_list line = pop_record(lines)) {
    std::optional<double> const from = param_on(*line, *thru_pos1, QELresabs);
    std::optional<double> const to = from ? param_on(*line, *thru_pos2, QELresabs) : std::nullopt;
    if (!to) continue;
    stretch part{*from, *to};
    QELvector const chord = *thru_pos2 - *thru_pos1;
    // Half way round a circle the chord is square to the starting direction and tells nothing.
    // From (1, 0) to (-1, 0) the direction is (0, 1) and the product is 0, so the way to near_pos
    // decides.
    bool const half_turn = near_pos && std::fabs(chord % line->cur->eval_direction(*from)) < QELresabs;
    part.head_along(*line, *thru_pos1, half_turn ? *near_pos - *thru_pos1 : chord);
    if (near_pos) part.make_ascending(*line->cur);
    double const middle = 0.5 * (part.from + part.to);
    // The line itself is not reversed yet, so a negated middle is negated back before it is
    // evaluated. Without near_pos the miss is 0 for each line, and the first that passes through
    // both points wins.
    double const miss =
        near_pos ? distance(line->cur->eval_position(part.reversed ? -middle : middle), *near_pos) : 0.0;
    best.offer(line, part, miss);
  }
  return best.take(param1, param2);
}

surf_surf_list cur_from_sur_sur_thru_pnt_crv(surface const* first, surface const* second,
                                             opt_ref<QELposition const> thru_pos, curve const* crossed,
                                             opt_ref<QELposition const> near_pos, QELbox const& box,
                                             QELposition& cross_pos, double& crossed_param, double& param1,
                                             double& param2, double tol) {
  surf_surf_list lines = int_surf_surf(*first, *second, box);
  if (!thru_pos || !crossed) return first_with_curve(std::move(lines));

  QELposition const start = *thru_pos;
  auto const miss = [&](curve_curve_int const& crossing) {
    return near_pos ? distance(crossing.int_point, *near_pos) : 0.0;
  };
  best_line best;
  while (surf_surf_list line = pop_record(lines)) {
    std::optional<double> const from = param_on(*line, start, tol);
    curve_curve_list const crossings = from ? int_cur_cur(*line->cur, *crossed, box) : nullptr;
    curve_curve_int const* nearest = crossings.get();
    if (!nearest) continue;
    for (curve_curve_int const& crossing : records_of(crossings)) {
      if (miss(crossing) < miss(*nearest)) nearest = &crossing;
    }
    stretch part{*from, nearest->param1};
    part.head_along(*line, start, near_pos.value_or(nearest->int_point) - start);
    part.make_ascending(*line->cur);
    // The crossing is stored only with a line that wins, so cross_pos and crossed_param belong to
    // the line returned.
    if (!best.offer(line, part, miss(*nearest))) continue;
    cross_pos = nearest->int_point;
    crossed_param = nearest->param2;
  }
  return best.take(param1, param2);
}

surf_surf_list bl_mitre_find_sidecap_curve(surface const* furthest_blend_surf, surface const* closest_cap_surf,
                                           COEDGE const* from, COEDGE const* to, QELposition const& furthest_pos,
                                           QELbox const& box, bool intersect, QELposition& near_pos,
                                           double& coedge_param, double& param1, double& param2, double tol) {
  // An earlier trim may have left only a point of a spring, which has no sides for a curve to pass between.
  if (!from->edge()->geometry() || !to->edge()->geometry()) return nullptr;
  curve const& boundary = to->edge()->geometry()->equation();
  // near_pos is overwritten when a line wins, so later lines are measured against this copy of the
  // wanted point.
  QELposition const target = near_pos;
  QELposition foot;
  double const target_param = boundary.point_perp(target, foot);
  bool const target_is_exact = !intersect && distance(foot, target) <= QELresabs;

  surf_surf_list lines = int_surf_surf(*furthest_blend_surf, *closest_cap_surf, box);
  best_line best;
  while (surf_surf_list line = pop_record(lines)) {
    std::optional<double> const start = param_on(*line, furthest_pos, tol + QELresnor);
    if (!start) continue;
    curve const& path = *line->cur;
    curve_curve_list const crossings =
        target_is_exact ? std::make_unique<curve_curve_int>(nullptr, target, path.foot_param(target), target_param)
                        : int_cur_cur(path, boundary, box);

    // The side on which the curve sets out tells which way to walk: one that enters is followed
    // forwards, one that leaves is followed backwards, and one along the coedge is tried both
    // ways.
    cap_curve_side const setting_out = bl_trim_cap_curve_with_blend_face(from, NULL_REF, &path, *start, furthest_pos);
    curve_curve_int const* ahead = setting_out != cap_curve_leaves
                                       ? crossing_onto(to, *closest_cap_surf, crossings.get(), path, *start, true, tol)
                                       : nullptr;
    curve_curve_int const* behind =
        setting_out != cap_curve_enters
            ? crossing_onto(to, *closest_cap_surf, crossings.get(), path, *start, false, tol)
            : nullptr;
    bool const forward = ahead && (!behind || bl_pspace_oriented_distance(path, true, *start, ahead->param1) <
                                                  bl_pspace_oriented_distance(path, false, *start, behind->param1));
    curve_curve_int const* end = forward ? ahead : behind;
    if (!end) continue;

    stretch part{*start, end->param1};
    if (!forward) {
      part.reverse();
      QEL_TRACE(blend1_module_header, every_step, "\n\tcapping curve negated (best parameter was %g)", end->param1);
    }
    if (!best.offer(line, part, distance(end->int_point, target))) continue;
    near_pos = end->int_point;
    coedge_param = by_curve_sense(to, end->param2);
  }
  return best.take(param1, param2);
}

}  // namespace qel
