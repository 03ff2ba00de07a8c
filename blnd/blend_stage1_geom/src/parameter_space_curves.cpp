/*
 * Makes curves on a surface by drawing them in its u and v. Both entry points build
 * parameter_ends, which finds the ends and their directions in parameters; end b is then moved by
 * whole periods, and image_of turns the finished path into a curve, a pcurve and a cross surface.
 * make_par_int_curve picks the periods as asked or by sim_fn, and draws a line or a Hermite cubic.
 * make_par_int_spring_curve picks the way that turns least in space, and tries a line, a parabola
 * and a cubic in that order. The periods must be settled before the shape, since chord() depends
 * on them.
 */
#include "blnd/blend_stage1_geom/parameter_space_curves.hpp"

#include <optional>

#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

// The ends and their directions in the surface's parameters.
struct parameter_ends {
  parameter_ends(curve_ends const& ends, surface const& sf)
      : a(sf.param(ends.pos_a, ends.pp_a_guess)), b(sf.param(ends.pos_b, ends.pp_b_guess)) {
    // With both ends in the primary range, one period either way is enough for the later moves.
    for (int k : {u_direction, v_direction}) {
      if (!sf.periodic(k)) continue;
      a[k] = primary_value(a[k], sf.range(k));
      b[k] = primary_value(b[k], sf.range(k));
    }
    // Must follow the adjustment above, because chord() reads a and b.
    QELpar_vec const rate_a = ends.directed() ? sf.param_dir(normalise(ends.dir_a), a) : chord();
    QELpar_vec const rate_b = ends.directed() ? sf.param_dir(normalise(ends.dir_b), b) : chord();
    leaving = QELpar_dir(rate_a);
    arriving = QELpar_dir(rate_b);
    // For given directions the rates are parameters per unit length: lengths of 0.2 and 0.4 make
    // this 0.3 of QELresabs.
    respar = 0.5 * QELresabs * (rate_a.len() + rate_b.len());
    trace("\npar_pos in primary range:");
  }

  QELpar_vec chord() const { return b - a; }
  // The distance of either end from the line through the other, since the direction has unit
  // length.
  double deviation(QELpar_vec const& direction) const { return std::abs(cross(chord(), direction)); }
  bool straight() const {
    return deviation(leaving) < respar && deviation(arriving) < respar && dot(leaving, arriving) > 0.0;
  }

  void trace(char const* heading) const {
    QEL_TRACE_ITEMS(blend1_module_header, 40, heading, "\n\tpp_a is ", a, "\n\tpp_b is ", b, "\n\tpd_a is ", leaving,
                    "\n\tpd_b is ", arriving, "\nrespar ", respar);
  }

  QELpar_pos a;
  QELpar_pos b;
  QELpar_vec leaving;
  QELpar_vec arriving;
  double respar;  // QELresabs in parameters
};

// The way over a seam, or over both, that scores strictly best; no shift if there is none.
template <class Score>
QELpar_vec best_crossing(surface const& sf, QELpar_vec const& chord, Score score) {
  // The shift goes against the chord: a du of 5 in a period of 6 becomes -1.
  QELpar_vec const over(chord.du > 0.0 ? -sf.param_period_u() : sf.param_period_u(),
                        chord.dv > 0.0 ? -sf.param_period_v() : sf.param_period_v());
  std::vector<QELpar_vec> shifts;
  if (sf.periodic_u()) shifts.emplace_back(over.du, 0.0);
  if (sf.periodic_v()) shifts.emplace_back(0.0, over.dv);
  if (shifts.size() == 2) shifts.push_back(over);
  if (shifts.empty()) return {};

  QELpar_vec best;
  double best_score = score(best);
  for (QELpar_vec const& shift : shifts) {
    double const found = score(shift);
    // A tie puts back the unshifted choice, so equal ways leave the ends where they are unless a
    // later shift does better.
    if (found >= best_score) best = found > best_score ? shift : QELpar_vec();
    best_score = std::max(best_score, found);
  }
  return best;
}

// Large when the chord is short and both directions point along it.
double sim_fn(QELpar_vec const& leaving, QELpar_vec const& arriving, QELpar_vec const& chord) {
  // Both directions along the chord give 2 over its length: 1 for a length of 2, and 4 for 0.5.
  double const similarity = dot(leaving + arriving, chord) / chord.len_sq();
  QEL_TRACE(blend1_module_header, 40, "\n\tsim_fn returning %g", similarity);
  return similarity;
}

double moved_as_asked(double value, double from, double period, bl_param_info info) {
  // With a period of 6, going up from 5 to 1 becomes 5 to 7. One period suffices only while the
  // two values are less than a period apart.
  if (info == bl_param_increasing && value < from) return value + period;
  if (info == bl_param_decreasing && value > from) return value - period;
  return info == bl_param_nearest ? nearest_periodic(value, period, from) : value;
}

double approx_total_turn(parameter_ends const& ends, QELpar_pos const& target, surface const& sf) {
  constexpr int spans = 4;
  bs2_curve_ptr const trial = bs2_curve_interp(std::array{ends.a, target}, ends.leaving, ends.arriving);
  double turn = 0.0;
  QELposition last_point;
  QELvector last_tangent;
  for (int i = 0; i <= spans; ++i) {
    QELpar_pos uv;
    QELpar_vec rate;
    bs2_curve_eval(bs2_curve_range(trial.get()).interpolate(static_cast<double>(i) / spans), trial.get(), uv, &rate);
    surface_derivs const at = sf.eval_derivs(uv, 1);
    QELvector const tangent = rate.du * at.Su() + rate.dv * at.Sv();
    // Adds the angles between the chord of each span and the tangents at its two ends. The sum is
    // zero along a straight line and grows with the bending in space, which the parameters alone
    // would not show.
    if (i > 0) turn += angle_between(at.P - last_point, last_tangent) + angle_between(at.P - last_point, tangent);
    last_point = at.P;
    last_tangent = tangent;
  }
  QEL_TRACE(blend1_module_header, 40, "\n\tTotal turn approximately: %g", turn);
  return turn;
}

// Null when the ends are symmetric, or their tangents do not meet between them.
bs2_curve_ptr parabola_between(parameter_ends const& ends) {
  double const sine = cross(ends.leaving, ends.arriving), clearance = 10.0 * QELresabs;
  if (std::abs(ends.deviation(ends.leaving) - ends.deviation(ends.arriving)) < ends.respar ||
      std::abs(sine) < QELresnor) {
    return nullptr;
  }
  // Solves a + ahead * leaving = b + behind * arriving. For a chord (3,1), leaving (1,0) and
  // arriving (0,1), ahead is 3 and behind is -1, so the tangents meet at a + (3,0), after a and
  // before b.
  double const ahead = cross(ends.chord(), ends.arriving) / sine, behind = cross(ends.chord(), ends.leaving) / sine;
  QEL_TRACE(blend1_module_header, 40, "\n\tpar_a %g par_b %g", ahead, behind);
  if (ahead < clearance || behind > -clearance) return nullptr;
  // A rho of 0.5 makes the conic a parabola.
  return bs2_curve_make_rho_conic(ends.a, ends.a + ahead * ends.leaving, ends.b, 0.5);
}

// The end speeds allow for u and v being of different scales.
bs2_curve_ptr cubic_between(parameter_ends const& ends, surface const& sf) {
  auto const aspect = [&](QELpar_pos const& uv) {
    surface_derivs const at = sf.eval_derivs(uv, 1);
    // Where a derivative vanishes, as at a pole, the ratio has no meaning and 1 is used.
    return at.Su().is_zero() || at.Sv().is_zero() ? 1.0 : at.Su().len() / at.Sv().len();
  };
  double const stretch = curves_on_surfaces_allow_for_scale() ? std::sqrt(aspect(ends.a) * aspect(ends.b)) : 1.0;
  QELpar_vec const chord = ends.chord();
  double const lengthening = std::hypot(stretch * chord.du, chord.dv) / chord.len();
  // Gives both ends the same speed as measured with u stretched: for a stretch of 2 and a chord
  // (1,0), the direction (1,0) gets speed 1 and (0,1) gets 2.
  auto const velocity = [&](QELpar_vec const& way) { return lengthening * way / std::hypot(stretch * way.du, way.dv); };
  return bs2_curve_interp(std::array{ends.a, ends.b}, velocity(ends.leaving), velocity(ends.arriving));
}

curve_on_surface image_of(bs2_curve_ptr path, surface const& sf) {
  bs2_curve_reparam(0.0, 1.0, path.get());
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nbs2_cur made ",
                  [&](FILE* file) { bs2_curve_debug(path.get(), "\t", file); });
  curve_on_surface made;
  // Takes a copy because the next line gives the path itself away.
  made.cur = std::make_unique<intcurve>(intcurve(new par_int_cur(sf, bs2_curve_copy(path.get()))));
  made.pcur = std::make_unique<pcurve>(std::move(path), 0.0, sf);
  made.aux_surf = cross_surface(*made.cur, sf, *made.pcur);
  return made;
}

constexpr char const* adjusted = "\nmaking bs2_cur: par_pos after periodic adjustments)";

curve_on_surface spring_in_parameters(curve_ends const& given, surface const& sf) {
  parameter_ends ends(given, sf);
  for (int k : {u_direction, v_direction}) ends.b[k] = nearest_periodic(ends.b[k], sf.period(k), ends.a[k]);
  // best_crossing looks for the highest score, so the turn is negated to pick the way that bends
  // least.
  ends.b += best_crossing(sf, ends.chord(),
                          [&](QELpar_vec const& shift) { return -approx_total_turn(ends, ends.b + shift, sf); });
  ends.trace(adjusted);

  bs2_curve_ptr path = ends.straight() ? bs2_curve_make_line(ends.a, ends.b) : parabola_between(ends);
  return image_of(path ? std::move(path) : cubic_between(ends, sf), sf);
}

// A curve drawn in parameters would swerve round a pole that is closer than its ends are to each other. Then this gives
// the same sphere with its equator through both.
std::optional<sphere> turned_from_pole(curve_ends const& ends, sphere const& ball) {
  double const reach = distance(ends.pos_a, ends.pos_b);
  auto const near_pole = [&](QELposition const& end) {
    QELvector const out = end - ball.centre;
    // Reaches to the pole on the same side as this end, at the end's own distance from the centre.
    QELvector const up = std::copysign(out.len(), dot(out, ball.pole_dir)) * ball.pole_dir;
    return (out - up).len() < reach;
  };
  QELvector const pole = cross(ends.pos_a - ball.centre, ends.pos_b - ball.centre);
  // Ends in line with the centre lie on no single great circle, so they fix no new pole.
  if (!(near_pole(ends.pos_a) || near_pole(ends.pos_b)) || pole.is_zero(QELresabs * std::abs(ball.radius))) return {};
  return sphere(ball.centre, ball.radius, pole, interpolate(0.5, ends.pos_a, ends.pos_b) - ball.centre);
}

}  // namespace

curve_on_surface make_par_int_curve(curve_ends const& given, surface const& sf, bl_param_info u_info,
                                    bl_param_info v_info) {
  parameter_ends ends(given, sf);
  bl_param_info const info[] = {u_info, v_info};
  QELpar_vec const chord = ends.chord();
  // Found for u and v together, from the chord before either is moved; a direction uses its part
  // only if it is to go by_dirs.
  QELpar_vec const crossing = best_crossing(
      sf, chord, [&](QELpar_vec const& shift) { return sim_fn(ends.leaving, ends.arriving, chord + shift); });
  for (int k : {u_direction, v_direction}) {
    ends.b[k] = info[k] == bl_param_by_dirs ? ends.b[k] + crossing[k]
                                            : moved_as_asked(ends.b[k], ends.a[k], sf.period(k), info[k]);
  }
  ends.trace(adjusted);

  if (!given.directed() || ends.straight()) return image_of(bs2_curve_make_line(ends.a, ends.b), sf);
  return image_of(bs2_curve_hermite_interp(std::array{ends.a, ends.b}, std::array{ends.leaving, ends.arriving},
                                           std::array{0.0, 1.0}),
                  sf);
}

curve_on_surface make_par_int_spring_curve(curve_ends const& given, surface const& sf) {
  if (is_sphere(&sf)) {
    if (std::optional<sphere> const turned = turned_from_pole(given, as<sphere>(sf))) {
      // The parameters of the curve then belong to the turned sphere, not to `sf`.
      return spring_in_parameters(given, *turned);
    }
  }
  return spring_in_parameters(given, sf);
}

}  // namespace qel
