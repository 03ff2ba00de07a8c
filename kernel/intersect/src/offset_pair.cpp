/*
 * Runs Newton iterations on two offset surfaces at once, towards a point where they meet a plane,
 * a place where their normals are parallel, or the floor of a valley in the gap between them. Each
 * round brings both feet up to date, reads heights, slopes or bends from them, and moves the point
 * by a bounded step. The feet of the place passed in are where the search for new feet starts, so
 * that place decides which sheet is found. In the plane crossing a spline's foot is slid by its
 * stored rates and evaluated; the other searches use find_foot for both surfaces.
 */
#include "kernel/intersect/src/offset_pair.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/base/maths.hpp"

namespace qel {

namespace {

constexpr int quick_iterations = 8;
constexpr int patient_iterations = 60;
constexpr int steering_iterations = 10;  // After these the plane of a nearest point is held still.
constexpr double settled_move = 1e-6;    // Times the sine; the error left is about its square.
// Relative to one plus the distance from the origin: about 2e-15 close to it and 2e-12 at a
// distance of 1000.
constexpr double rounding = 2e-15;
constexpr double noise_fraction = 1e-2;  // Of the tolerance: what a procedural surface may not do better than.
constexpr double parallel_sine = 1e-13;
constexpr double flat_valley_ratio = 1e-11;
constexpr double noisy_tangent_sine = 1e-7;
constexpr double least_extent = 1.0;  // A small box makes the surfaces no more curved.

// The gradient of the gap, near a tangency.
QELvector gap_slope(pair_place const& at) {
  // The sign first turns the second normal to the first one's side, so that opposite normals count
  // as parallel too. What is left after taking out the first normal's part lies in the tangent
  // plane. Normals of (0, 0, 1) and about (0.01, 0, 1) give (-0.01, 0, 0): the second surface
  // falls by 0.01 per unit of x.
  QELunit_vector const& normal = at.foot[0].normal;
  return -std::copysign(1.0, dot(normal, at.foot[1].normal)) * perpendicular_part(at.foot[1].normal, normal);
}

QELvector at_most(double length, QELvector const& move) {
  return move.is_zero(length) ? move : (length / move.len()) * move;
}

// A unit normal has a squared length of one and a null one of zero, so a half tells them apart
// whatever the rounding.
bool has_normals(pair_place const& at) { return at.foot[0].normal.len_sq() > 0.5 && at.foot[1].normal.len_sq() > 0.5; }

}  // namespace

// The two directions are perpendicular and principal, so each part of the step is just multiplied
// by its own bend. With bends of 4 and 1, a step of 0.5 along strong and 2 along weak gives a
// slope of 2 along each.
QELvector gap_form::slope_at(QELvector const& step) const {
  return strong_bend * dot(step, strong) * strong + weak_bend * dot(step, weak) * weak;
}

// Along weak + k * strong the gap bends by weak_bend + k * k * strong_bend, which vanishes for k *
// k = -weak_bend / strong_bend. Bends of 4 and -1 give k = 0.5. Call it only where saddle() holds,
// as bends of one sign would put a negative number under the root.
QELunit_vector gap_form::asymptote(int which) const {
  return normalise(weak + (which == 0 ? 1.0 : -1.0) * orvo_sqrt(-weak_bend / strong_bend) * strong);
}

// Only pointers to the surfaces are kept, so both must outlive the pair.
offset_pair::offset_pair(surface const& first, surface const& second, double extent, double tolerance,
                         double first_offset, double second_offset)
    : surfaces_{&first, &second},
      parametric_{first.parametric(), second.parametric()},
      offsets_{first_offset, second_offset},
      extent_(extent),
      tolerance_(tolerance) {
  for (int side : {0, 1}) {
    for (int direction : {u_direction, v_direction}) {
      double const length = surf(side).natural_range(direction).length();
      // A single slide may cross at most half of the natural range. A direction whose range has no
      // length gets no practical limit.
      longest_slide_[side][direction] = length > 0.0 ? 0.5 * length : d3_large_value;
    }
  }
}

void offset_pair::evaluate(int side, pair_foot& foot) const {
  surface const& shape = surf(side);
  double const offset = offsets_[side];
  surface_derivs derivs;
  // The rates of an offset surface contain the derivatives of the normal, and these need second
  // derivatives of the surface. Without an offset they would be multiplied by zero, so first
  // derivatives are enough.
  derivs.order = offset == 0.0 ? 1 : 2;
  derivs.P = shape.evaluate(foot.uv, derivs.order, derivs.d);
  normal_derivs normals;
  // Where the derivatives give no normal, the surface is asked for one and the normal's
  // derivatives are reset. Only a normal computed from the derivatives is turned round for
  // left-handed parameters.
  if (evaluate_normal_derivs(derivs, normals, derivs.order - 1) < 0) {
    normals = normal_derivs();
    normals.N = shape.eval_normal(foot.uv);
  } else if (shape.left_handed_uv()) {
    normals.negate();
  }
  foot.normal = normals.N;
  foot.point = derivs.P + offset * normals.N;
  foot.rate[u_direction] = derivs.Su() + offset * normals.Nu();
  foot.rate[v_direction] = derivs.Sv() + offset * normals.Nv();
  foot.has_rates = true;
}

// The foot is sought on the surface itself and then moved along the normal, since parallel
// surfaces share their normals. The rates belong to the old parameters and are dropped, which
// makes a later follow() evaluate before it slides.
void offset_pair::project(int side, pair_foot& foot, QELposition const& point) const {
  surface_foot const found = surf(side).find_foot(point, foot.uv, {.beyond_edges = true});
  foot.uv = found.uv;
  foot.normal = found.normal;
  foot.point = found.point + offsets_[side] * found.normal;
  foot.has_rates = false;
}

// Moves a spline's foot in its tangent plane, without evaluating.
void offset_pair::slide(int side, pair_foot& foot, QELposition const& point) const {
  constexpr double damping = 1e-14;  // For a pole, where one rate vanishes.
  auto const& [du, dv] = foot.rate;
  double const extra = damping * std::min(du.len_sq(), dv.len_sq()) + damping * damping * (du.len_sq() + dv.len_sq());
  double const e = du.len_sq() + extra;
  double const f = dot(du, dv);
  double const g = dv.len_sq() + extra;
  double const area_sq = e * g - f * f;
  // Written as a negation so that it also returns for a NaN. If both rates vanish, the foot stays
  // where it is.
  if (!(area_sq > 0.0)) return;
  QELvector const move = point - foot.point;
  // The least squares solution of move = step.du * du + step.dv * dv. With du = (2, 0, 0), dv =
  // (0, 1, 0) and a move of (1, 3, 5), e is 4, f is 0 and g is 1, so the step is (2, 12) / 4 =
  // (0.5, 3). The part of 5 along the normal drops out.
  QELpar_vec step = QELpar_vec(g * dot(move, du) - f * dot(move, dv), e * dot(move, dv) - f * dot(move, du)) / area_sq;
  // Both parts are divided by the same number, which keeps the direction of the step while neither
  // exceeds its limit.
  step /= std::max({1.0, std::fabs(step.du) / longest_slide_[side][u_direction],
                    std::fabs(step.dv) / longest_slide_[side][v_direction]});
  foot.uv += step;
  // This is the point in the old tangent plane, not yet on the surface. The normal and the rates
  // remain the old ones until the next evaluate().
  foot.point += step.du * du + step.dv * dv;
}

// A spline's foot converges along with the point, at one evaluation a step.
void offset_pair::follow(int side, pair_foot& foot, QELposition const& point) const {
  if (!parametric_[side]) return project(side, foot, point);
  if (!foot.has_rates) evaluate(side, foot);
  slide(side, foot, point);
  evaluate(side, foot);
}

pair_place offset_pair::at(QELpar_pos const& first_uv, QELpar_pos const& second_uv) const {
  pair_place made;
  made.foot[0].uv = first_uv;
  made.foot[1].uv = second_uv;
  for (int side : {0, 1}) evaluate(side, made.foot[side]);
  made.point = interpolate(0.5, made.foot[0].point, made.foot[1].point);
  return made;
}

pair_place offset_pair::feet_of(QELposition const& point, pair_place const& near) const {
  pair_place made = near;
  made.point = point;
  for (int side : {0, 1}) project(side, made.foot[side], point);
  return made;
}

gap_form offset_pair::form(pair_place const& at) const {
  constexpr double least_stretch = 1e-6;
  QELunit_vector const& normal = at.foot[0].normal;
  QELunit_vector const x = any_perpendicular(normal);
  QELvector const y = cross(normal, x);
  double xx = 0.0;
  double xy = 0.0;
  double yy = 0.0;
  // Starting from the inverse of the size keeps the scale finite for two planes, and no greater
  // than the larger of the extent and one.
  double sharpest = 1.0 / std::max(extent_, least_extent);
  for (int side : {0, 1}) {
    pair_foot const& foot = at.foot[side];
    surf_princurv const bends = surf(side).eval_prin_curv(foot.uv);
    // Both curvatures are taken for the parallel surfaces through the first foot's point, so the
    // second's height includes the gap.
    double const height = offsets_[side] + dot(at.foot[0].point - foot.point, foot.normal);
    double const sense = side == 0 ? 1.0 : -std::copysign(1.0, dot(normal, foot.normal));
    for (int i : {0, 1}) {
      // Curvature along a parallel surface: a sphere of radius 2 has 0.5, and at a height of 1
      // that becomes 0.5 / 1.5, a radius of 3. Near the centre of curvature the divisor is held at
      // a small positive value, so that the bend neither changes sign nor divides by zero.
      double const bend = bends.curvature[i] / std::max(1.0 + bends.curvature[i] * height, least_stretch);
      if (!std::isfinite(bend)) continue;
      double const a = dot(bends.direction[i], x);
      double const b = dot(bends.direction[i], y);
      xx += sense * bend * a * a;
      xy += sense * bend * a * b;
      yy += sense * bend * b * b;
      sharpest = std::max(sharpest, std::fabs(bend));
    }
  }
  // Following the sign of the sum makes the bend of greater magnitude the strong one. With xx =
  // -3, yy = 1 and xy = 0, sense is -1, turn is 0 and spread is -2, so strong_bend is -1 - 2 = -3
  // along x and weak_bend is -1 + 2 = 1.
  double const sense = std::copysign(1.0, xx + yy);
  double const turn = 0.5 * std::atan2(sense * 2.0 * xy, sense * (xx - yy));
  double const spread = sense * std::hypot(0.5 * (xx - yy), xy);
  QELunit_vector const strong = normalise(std::cos(turn) * x + std::sin(turn) * y);
  return {strong, normalise(cross(normal, strong)), 0.5 * (xx + yy) + spread, 0.5 * (xx + yy) - spread, 1.0 / sharpest};
}

// A null plane normal follows the tangent.
std::optional<pair_place> offset_pair::settle(pair_place at, QELposition const& estimate, QELunit_vector plane_normal,
                                              int max_iterations) const {
  bool const steered = plane_normal.is_zero();
  double const noise = rounding * (1.0 + estimate.from_origin().len());
  at.point = estimate;
  for (int i = 0; i < max_iterations; ++i) {
    for (int side : {0, 1}) follow(side, at.foot[side], at.point);
    if (!has_normals(at)) break;
    QELvector const to_foot[2] = {at.foot[0].point - at.point, at.foot[1].point - at.point};
    double const height[2] = {dot(to_foot[0], at.foot[0].normal), dot(to_foot[1], at.foot[1].normal)};
    double const residual = std::max(std::fabs(height[0]), std::fabs(height[1]));
    // Small heights alone prove little, since a foot may still lie far to the side within its
    // tangent plane.
    bool const feet_settled = to_foot[0].is_zero(settled_move) && to_foot[1].is_zero(settled_move);
    QELvector const crossing = at.crossing();
    if (steered && i < steering_iterations) plane_normal = normalise(crossing);
    double const volume = dot(crossing, plane_normal);

    // The volume is small if the normals are nearly parallel or the plane contains the tangent.
    // The three planes then have no single common point, and the division below must not be made.
    bool const stuck = std::fabs(volume) <= parallel_sine;
    bool settled = feet_settled && (residual <= noise || (stuck && residual <= tolerance_) ||
                                    (i + 1 == max_iterations && residual <= noise_fraction * tolerance_));
    if (!settled && !stuck) {
      // The common point of the two tangent planes and the plane through the estimate, by Cramer's
      // rule. With normals along x and y, a plane normal along z and heights of 0.2 and 0.3, the
      // volume is 1 and the move is (0.2, 0.3, 0).
      QELvector const move =
          (height[0] * cross(at.foot[1].normal, plane_normal) + height[1] * cross(plane_normal, at.foot[0].normal) +
           dot(estimate - at.point, plane_normal) * crossing) /
          volume;
      if (!std::isfinite(move.len_sq())) break;
      at.point += at_most(std::max(extent_, least_extent), move);
      settled = feet_settled && move.is_zero(settled_move * std::fabs(volume));
    }
    if (settled) {
      // The feet still belong to the point before the last move. A spline's foot is slid the rest
      // of the way; any other keeps its parameters and normal, which are off by no more than that
      // tiny move.
      for (int side : {0, 1}) {
        if (parametric_[side]) {
          slide(side, at.foot[side], at.point);
        } else {
          at.foot[side].point = at.point;
        }
      }
      return at;
    }
  }
  return std::nullopt;
}

std::optional<pair_place> offset_pair::cross_plane(pair_place const& near, QELposition const& estimate,
                                                   QELunit_vector const& plane_normal, bool patient) const {
  return settle(near, estimate, plane_normal, patient ? patient_iterations : quick_iterations);
}

std::optional<pair_place> offset_pair::nearest_crossing(pair_place const& near) const {
  // At a tangency the exact curve may be far away or missing, though the point is on both surfaces.
  pair_place between_feet = near;
  between_feet.point = interpolate(0.5, near.foot[0].point, near.foot[1].point);
  bool const on_both = touching(near) && has_normals(near);
  // The exact curve lies roughly gap / sine away. With a tolerance of 1e-6 the sine must be below
  // 1e-4; a sine of 5e-5 and a gap of 1e-8 put the curve some 2e-4 away, so the middle between the
  // feet is taken instead.
  if (on_both && near.sine() < 0.1 * std::sqrt(tolerance_) && near.sine() * near.sine() <= std::fabs(near.gap()))
    return between_feet;
  std::optional<pair_place> const found = settle(near, near.point, null_unitvec, patient_iterations);
  return found || !on_both ? found : between_feet;
}

// Where a valley is so level that the slope grows with the cube of the distance, Newton's method stops early. Then the
// cube root is followed to zero.
pair_place offset_pair::lowest_place(pair_place at) const {
  constexpr double first_span = 0.02, last_span = 1e-3;  // Of the local scale.
  constexpr double level_ratio = 1e-3, settled = 1e-4;
  gap_form const bends = form(at);
  if (std::fabs(bends.weak_bend) > level_ratio * std::fabs(bends.strong_bend)) return at;
  // Along the valley.
  auto const slope_of = [](pair_place const& floor) {
    // With the tangent perpendicular to the first normal this equals the second normal's part
    // along the tangent. It keeps its sign, which the cube roots below depend on.
    return dot(floor.crossing(), cross(floor.foot[0].normal, floor.tangent));
  };
  std::optional<pair_place> const floor = valley_floor(at, at.point, bends.weak);
  double span = first_span * bends.scale;
  if (!floor || std::fabs(slope_of(*floor)) <= settled * span * std::fabs(bends.weak_bend)) return at;
  // Three rounds, at 0.02, 0.006 and 0.0018 of the scale. The direction and the scale stay those
  // of the first form.
  for (; span >= last_span * bends.scale; span *= 0.3) {
    double root[2];
    for (double const sense : {-1.0, 1.0}) {
      std::optional<pair_place> const beside = valley_floor(at, at.point + (sense * span) * bends.weak, bends.weak);
      if (!beside) return at;
      root[sense > 0.0] = std::cbrt(slope_of(*beside));
    }
    if (!(root[0] * root[1] < 0.0)) return at;
    // The cube root of the slope is nearly linear, so its zero is found on a straight line. With a
    // span of 1 and roots of -1 and 3 the shift is 2 / -4 = -0.5. The check before it ensures that
    // the zero is bracketed and the divisor is not null.
    double const shift = span * (root[0] + root[1]) / (root[0] - root[1]);
    std::optional<pair_place> const lower = valley_floor(at, at.point + shift * bends.weak, bends.weak);
    if (!lower) return at;
    at = *lower;
  }
  return at;
}

std::optional<pair_place> offset_pair::turning_point(pair_place const& near, double reach) const {
  std::optional<pair_place> const found = settled_turn(near, reach);
  return found && !parametric_[0] && !parametric_[1] && touching(*found) ? lowest_place(*found) : found;
}

// Newton's method on the slope of the gap, with one step for each principal direction. The best
// place so far is kept, because rounding can stop the sine from ever reaching parallel_sine;
// leaving the loop returns that place, or nothing if no sine got down to noisy_tangent_sine.
std::optional<pair_place> offset_pair::settled_turn(pair_place const& near, double reach) const {
  constexpr double resting_move = 1e-10, retreat = 0.9;
  pair_place at = near, last;
  QELvector move;
  double share = retreat;
  std::optional<pair_place> best;
  for (int i = 0; i < patient_iterations; ++i) {
    QELposition const aimed = at.point;
    project(0, at.foot[0], at.point);
    // Sought from the first foot and not from the point, so that the distance between the feet is
    // the gap.
    project(1, at.foot[1], at.foot[0].point);
    at.point = interpolate(0.5, at.foot[0].point, at.foot[1].point);
    // Past the tip in which it ends, a blend's surface is turned over, and what is offset from it lies on the far side.
    // So from close by, the last step was a little too long.
    double const most = move.len() + tolerance_;
    if (best && (!same_point(at.foot[0].point, aimed, most) || std::fabs(at.gap() - last.gap()) > most)) {
      at = last;
      // Each retry starts from the last good place and shortens the move further: to 0.9, then
      // 0.729, then about 0.478 of its length. Retries use up rounds of the loop, so they cannot
      // go on for ever.
      move *= share;
      share *= share;
      at.point = at.foot[0].point + move;
      continue;
    }
    share = retreat;
    if (!has_normals(at) || !same_point(at.foot[0].point, near.foot[0].point, reach)) break;
    if (at.sine() <= parallel_sine) return at;
    if (at.sine() <= (best ? best->sine() : noisy_tangent_sine)) best = at;

    gap_form const bends = form(at);
    if (bends.strong_bend == 0.0) break;
    QELvector const slope = gap_slope(at);
    move = (-dot(slope, bends.strong) / bends.strong_bend) * bends.strong;
    // Along a valley that is level, any point will do.
    if (std::fabs(dot(slope, bends.weak)) > parallel_sine &&
        std::fabs(bends.weak_bend) > flat_valley_ratio * std::fabs(bends.strong_bend)) {
      // Limited by itself before it is added. A small weak bend can make this part huge, and the
      // common limit below would then shrink the strong part to almost nothing.
      move -= at_most(0.5 * bends.scale, (dot(slope, bends.weak) / bends.weak_bend) * bends.weak);
    }
    if (!std::isfinite(move.len_sq()) || move.is_zero(resting_move)) break;
    move = at_most(0.5 * bends.scale, move);
    last = at;
    at.point = at.foot[0].point + move;
  }
  return best;
}

std::optional<pair_place> offset_pair::valley_floor(pair_place const& near, QELposition const& estimate,
                                                    QELunit_vector const& along, double reach) const {
  constexpr int max_iterations = 20;
  pair_place at = near;
  at.point = estimate;
  for (int i = 0; i < max_iterations; ++i) {
    project(0, at.foot[0], at.point);
    project(1, at.foot[1], at.foot[0].point);
    at.point = interpolate(0.5, at.foot[0].point, at.foot[1].point);
    if (!has_normals(at) || !same_point(at.point, estimate, reach)) break;
    gap_form const bends = form(at);
    QELunit_vector const across = along.is_zero() ? bends.strong : normalise(cross(at.foot[0].normal, along));
    at.tangent = dot(bends.weak, along) < 0.0 ? -bends.weak : bends.weak;
    double const slope = dot(gap_slope(at), across);
    double const move = -slope / bends.along(across);
    // Tested before the check for a finite move: between two parallel planes slope and bend are
    // both zero and the move is a NaN, yet any place there is a floor.
    if (std::fabs(slope) <= parallel_sine || std::fabs(move) <= noise_fraction * tolerance_) return at;
    if (!std::isfinite(move)) break;
    at.point = at.foot[0].point + at_most(0.5 * bends.scale, move * across);
  }
  return std::nullopt;
}

}  // namespace qel
