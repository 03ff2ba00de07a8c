// Newton's method finds where two surfaces and a plane meet in a few steps. But it crawls where the surfaces are
// tangent, and where they hardly part it leaps, because their gap is lost in rounding. These cases make up most of this
// file.
#include "kernel/geometry/src/surface_pair.hpp"

#include <algorithm>
#include <limits>

#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/src/geometry_support.hpp"

namespace qel {

namespace {

// The root nearest to zero of value + slope x + bend x^2 / 2; its extremum, if that is no further from zero than the
// noise or if there is no root. Infinite for a constant. A root is reached where no more than the slack is left.
double nearest_root_or_extremum(double value, double slope, double bend, double noise, double slack = 0.0) {
  if (slope * slope - 2.0 * value * bend > 2.0 * std::fabs(bend) * noise) {
    double const excess = std::copysign(std::max(std::fabs(value) - slack, 0.0), value);
    return -2.0 * excess / (slope + std::copysign(std::sqrt(slope * slope - 2.0 * excess * bend), slope));
  }
  return bend != 0.0 ? -slope / bend : std::numeric_limits<double>::infinity();
}

double rounding_noise(QELposition const& point) { return 4e-15 * (1.0 + point.from_origin().len()); }
// A foot that had to be solved for is not as sharp.
constexpr double solved_foot_factor = 25.0;
// A step in a relaxation after which the next would be lost in rounding.
constexpr double last_step = 1e-7;
// Over a surface each step squares the error, so one that is a little longer will do.
constexpr double last_slide = 1e-6;
double no_step() { return 0.1 * QELresmch; }

bool has_no_apex(surface const& shape) { return !SUR_is_cone(shape) || is_cylinder(&shape); }

// A point of a spline moved along the normal, with its derivatives.
struct lifted_point {
  lifted_point(surface const& on, QELpar_pos const& uv, double height, bool bent) {
    QELvector d[derivatives_up_to(2)];
    foot = on.evaluate(uv, bent || height != 0.0 ? 2 : 1, d);
    QELvector const across = cross(d[0], d[1]);
    double const size = across.len(), sign = on.left_handed_uv() ? -1.0 : 1.0;
    regular = size * size > QELresnor * std::max(d[0].len_sq(), d[1].len_sq());
    if (!regular) return;
    normal = normalise(sign * across);
    point = foot + height * normal;
    rates[0] = d[0], rates[1] = d[1];
    if (bent) curvatures = principal_curvatures(d, on.left_handed_uv());
    if (height == 0.0) return;
    double const lift = sign * height / size;
    rates[0] += lift * perpendicular_part(cross(d[2], d[1]) + cross(d[0], d[3]), normal);
    rates[1] += lift * perpendicular_part(cross(d[3], d[1]) + cross(d[0], d[4]), normal);
  }

  QELpar_vec params_of(QELvector const& step) const {
    QELvector const across = cross(rates[0], rates[1]);
    return {triple_product(step, rates[1], across) / across.len_sq(),
            triple_product(rates[0], step, across) / across.len_sq()};
  }

  QELposition foot, point;
  QELunit_vector normal;
  QELvector rates[2];
  surf_princurv curvatures;
  bool regular;
};

}  // namespace

double surface_pair::bending(pair_point const& at, int side, QELvector const& a, QELvector const& b) const {
  surf_princurv const& bends = at.feet[side].curvatures;
  return dot(a, bends.normal_change(bends.foot_velocity(b, offsets[side])));
}

double surface_pair::gap_noise(QELposition const& point) const {
  bool const solved = needs_guess(*surfaces[0]) || needs_guess(*surfaces[1]);
  return (solved ? solved_foot_factor : 1.0) * rounding_noise(point);
}

std::optional<int> surface_pair::apex_side(pair_point const& at) const {
  for (int const side : {0, 1}) {
    surface const& shape = *surfaces[side];
    if (offsets[side] == 0.0 && SUR_is_cone(shape) && shape.singular_u(at.feet[side].uv.u)) return side;
  }
  return std::nullopt;
}

// The generator that lies in the other surface's tangent plane, by Newton's method on the cone of directions.
QELunit_vector surface_pair::direction_at_apex(pair_point const& at, int side, QELunit_vector const& estimate) const {
  constexpr int iterations = 6;
  auto const foot_along = [&](QELvector const& ray) { return surfaces[side]->find_foot(at.point + ray); };
  auto const miss = [&](QELvector const& ray) { return distance(foot_along(ray).point, at.point + ray); };
  double const leaving = miss(estimate) < miss(-estimate) ? 1.0 : -1.0;
  QELunit_vector found = estimate;
  for (int i = 0; i < iterations; ++i) {
    QELvector const crossing = cross(foot_along(leaving * found).normal, at.feet[1 - side].normal);
    if (crossing.is_zero(shallow_sine)) return estimate;
    found = normalise(dot(crossing, estimate) < 0.0 ? -crossing : crossing);
  }
  return found;
}

surface_pair::easing surface_pair::eased(int side, QELposition const& point) const {
  for (tangent_end const& end : ends) {
    QELvector const away = point - end.point;
    double const reach_sq = end.reach * end.reach;
    double const weight = end.reach > 0.0 ? 1.0 - away.len_sq() / reach_sq : 0.0;
    if (weight <= 0.0) continue;
    double const lift = end.gaps[side] + dot(end.tilts[side], away);
    return {offsets[side] + weight * weight * lift,
            weight * weight * end.tilts[side] - (4.0 * weight * lift / reach_sq) * away};
  }
  return {offsets[side], {}};
}

// Newton's method crawls towards a double root, so the gap between the surfaces is taken to second order.
QELvector surface_pair::shallow_step(pair_point const& at, QELunit_vector const& plane_normal,
                                     double const (&gaps)[2]) const {
  constexpr double near_share = 0.02;  // of the radius of curvature
  QELunit_vector const up = normalise(perpendicular_part(at.feet[0].normal, plane_normal));
  QELvector const across = cross(plane_normal, up);
  double const rise = dot(at.feet[0].normal, up);
  if (rise < shallow_sine) return {};
  double const ratio = dot(at.feet[1].normal, up) / rise;
  double const first_bend = bending(at, 0, across, across), second_bend = bending(at, 1, across, across);
  double const gap = gaps[1] - ratio * gaps[0], slope = dot(at.feet[1].normal, across);
  double const bend = second_bend - ratio * first_bend;
  double const noise = gap_noise(at.point);
  double slide = nearest_root_or_extremum(gap, slope, bend, noise, noise);
  // Surfaces that coincide to second order, or that meet only far away, say nothing of where the curve is.
  bool const alike = std::fabs(bend) < 1e-7 && std::fabs(slope) < QELresnor;
  // Nor does a gap that is lost in rounding: beside a node, both branches and all between them would pass for the
  // curve. A wider one is closed no further than that, or the curve would leap where its guide comes to the verge of
  // it.
  bool const blurred = std::fabs(gap) <= noise;
  double const radius = 1.0 / (std::fabs(first_bend) + std::fabs(second_bend) + QELresmch);
  double farthest = std::clamp(near_share * radius, 1e3 * QELresfit, 1e5 * QELresfit);
  // The curve runs into a tangent end. Close to that the least rounding would lead to the other branch, or between
  // them.
  for (tangent_end const& end : ends) {
    if (end.reach > 0.0) farthest = std::min(farthest, distance(at.point, end.point));
  }
  if (alike || blurred || !(std::fabs(slide) < farthest)) slide = 0.0;
  return slide * across - (gaps[0] + 0.5 * first_bend * slide * slide) / rise * up;
}

// Where just one surface is a spline, moving over that is far quicker than dropping perpendiculars on it. Nothing
// unless the point is reached at once.
std::optional<pair_point> surface_pair::slide_over(int side, QELposition const& start,
                                                   QELunit_vector const& plane_normal, QELpar_pos uv, detail wanted,
                                                   bool with_params) const {
  constexpr int max_iterations = 6;
  double const farthest_guess = 100.0 * QELresfit;
  constexpr double least_progress = 0.25;
  surface const &own = *surfaces[side], &other = *surfaces[1 - side];
  double last = farthest_guess / least_progress;
  for (int iteration = 0; iteration < max_iterations; ++iteration) {
    for (int const d : {u_direction, v_direction}) {
      if (!own.periodic(d) && !(own.natural_range(d) >> uv[d])) return std::nullopt;
    }
    lifted_point const on_own(own, uv, offsets[side], wanted == detail::curvatures);
    if (!on_own.regular || (iteration == 0 && distance(on_own.point, start) > farthest_guess)) return std::nullopt;
    pair_point at{on_own.point, {}};
    at.feet[side] = {uv, on_own.foot, on_own.normal, on_own.curvatures};
    at.feet[1 - side] = other.find_foot(
        at.point, NULL_REF, {.beyond_edges = true, .curvatures = wanted == detail::curvatures, .params = with_params});
    surface_foot const& beyond = at.feet[1 - side];
    double const gap = dot(at.point - beyond.point, beyond.normal) - offsets[1 - side];
    double const determinant = triple_product(on_own.normal, beyond.normal, plane_normal);
    if (!(std::fabs(determinant) > shallow_sine)) return std::nullopt;
    QELvector const step = (-gap * cross(plane_normal, on_own.normal) +
                            dot(start - at.point, plane_normal) * cross(on_own.normal, beyond.normal)) /
                           determinant;
    at.error = std::fabs(gap);
    double const length = step.len();
    if (length <= (wanted == detail::point ? last_slide : no_step())) {
      at.point += step;
      at.feet[side].uv += on_own.params_of(step);
      return at;
    }
    if (!(length < least_progress * last) && length > last_step) return std::nullopt;
    last = length;
    uv += on_own.params_of(step);
  }
  return std::nullopt;
}

namespace {

// The same over two splines at once: each step goes to where their tangent planes meet the plane.
std::optional<pair_point> slide_over_both(surface const* const (&surfaces)[2], double const (&offsets)[2],
                                          QELposition const& start, QELunit_vector const& plane_normal,
                                          QELpar_pos const (&guesses)[2], surface_pair::detail wanted) {
  constexpr int max_iterations = 6;
  double const farthest_guess = 100.0 * QELresfit;
  constexpr double least_progress = 0.25, noise_step = 1e-10;  // That of points that were solved for themselves.
  QELpar_pos uv[] = {guesses[0], guesses[1]};
  double last = farthest_guess / least_progress;
  for (int iteration = 0; iteration < max_iterations; ++iteration) {
    std::optional<lifted_point> lifted[2];
    for (int const side : {0, 1}) {
      surface const& own = *surfaces[side];
      for (int const d : {u_direction, v_direction}) {
        if (!own.periodic(d) && !(own.natural_range(d) >> uv[side][d])) return std::nullopt;
      }
      lifted[side].emplace(own, uv[side], offsets[side], wanted == surface_pair::detail::curvatures);
      if (!lifted[side]->regular) return std::nullopt;
      if (iteration == 0 && distance(lifted[side]->point, start) > farthest_guess) return std::nullopt;
    }
    lifted_point const &a = *lifted[0], &b = *lifted[1];
    double const determinant = triple_product(a.normal, b.normal, plane_normal);
    if (!(std::fabs(determinant) > surface_pair::shallow_sine)) return std::nullopt;
    QELvector const step = (dot(b.point - a.point, b.normal) * cross(plane_normal, a.normal) +
                            dot(start - a.point, plane_normal) * cross(a.normal, b.normal)) /
                           determinant;
    QELposition const meeting = a.point + step;
    double length = 0.0;
    for (int const side : {0, 1}) {
      QELvector const moved = meeting - lifted[side]->point;
      length = std::max(length, moved.len());
      uv[side] += lifted[side]->params_of(moved);
    }
    bool const in_noise = length < noise_step && length > least_progress * last;
    if (length <= (wanted == surface_pair::detail::point ? last_slide : no_step()) || in_noise) {
      pair_point at{meeting, {}};
      for (int const side : {0, 1}) {
        lifted_point const& on = *lifted[side];
        at.feet[side] = {uv[side], on.foot, on.normal, on.curvatures};
      }
      at.error = std::fabs(dot(b.point - a.point, b.normal));
      return at;
    }
    if (!(length < least_progress * last) && length > last_step) return std::nullopt;
    last = length;
  }
  return std::nullopt;
}

}  // namespace

pair_point surface_pair::relax(QELposition const& start, QELunit_vector const& plane_normal,
                               QELpar_pos const (&guesses)[2], detail wanted, bool with_params) const {
  constexpr int max_iterations = 16;
  search const places;
  if (!places.count_step()) sys_error(INTERSECT_NO_CONVERGENCE);
  bool const guided[] = {needs_guess(*surfaces[0]), needs_guess(*surfaces[1])};
  bool const is_eased = std::ranges::any_of(
      ends, [&](tangent_end const& end) { return end.reach > 0.0 && same_point(start, end.point, end.reach); });
  if (!is_eased && SUR_is_spline(*surfaces[0]) && SUR_is_spline(*surfaces[1])) {
    if (auto const found = slide_over_both(surfaces, offsets, start, plane_normal, guesses, wanted)) return *found;
  }
  for (int const side : {0, 1}) {
    if (is_eased || !SUR_is_spline(*surfaces[side]) || guided[1 - side] || !has_no_apex(*surfaces[1 - side])) continue;
    if (auto const found = slide_over(side, start, plane_normal, guesses[side], wanted, with_params)) return *found;
  }
  auto const foot_of = [&](int side, QELposition const& point, QELpar_pos const& guess, bool curvatures) {
    return surfaces[side]->find_foot(
        point, opt_ref<QELpar_pos const>::from_pointer(guided[side] ? &guess : nullptr),
        {.beyond_edges = true, .curvatures = curvatures, .params = guided[side] || with_params});
  };
  struct place {
    QELposition point;
    QELpar_pos uv[2];
  };
  place next{start, {guesses[0], guesses[1]}}, best = next;
  double least_error = std::numeric_limits<double>::infinity();
  bool curvatures = false, arrived = false;
  double gaps[2];
  auto const visit = [&](place const& where) {
    pair_point at{where.point, {}};
    for (int const side : {0, 1}) {
      surface_foot& foot = at.feet[side] = foot_of(side, where.point, where.uv[side], curvatures);
      easing const here = eased(side, where.point);
      gaps[side] = dot(at.point - foot.point, foot.normal) - here.height;
      if (is_eased) foot.normal = normalise(foot.normal - here.slope);
    }
    return at;
  };

  for (int iteration = 0; iteration < max_iterations; ++iteration) {
    curvatures = curvatures || (arrived && wanted == detail::curvatures);
    pair_point at = visit(next);
    for (int const side : {0, 1}) next.uv[side] = at.feet[side].uv;
    at.error = std::max(std::fabs(gaps[0]), std::fabs(gaps[1]));
    if (iteration == 0 && at.error <= QELresabs && apex_side(at)) return at;
    double const determinant = dot(at.crossing(), plane_normal);
    bool const shallow = std::fabs(determinant) < shallow_sine;
    if (shallow && !curvatures) {
      curvatures = true;
      continue;
    }
    if (arrived) return at;
    if (iteration == 0 || at.error < least_error) {
      best = next;
      least_error = at.error;
    }

    QELvector const step =
        shallow ? shallow_step(at, plane_normal, gaps)
                : cross(plane_normal, gaps[0] * at.feet[1].normal - gaps[1] * at.feet[0].normal) / determinant;
    if (!is_finite(step)) break;
    next.point = at.point += step;
    arrived = step.is_zero(last_step);
    bool const feet_will_do =
        wanted == detail::point || (step.is_zero(no_step()) && (curvatures || wanted == detail::normals));
    if (arrived && feet_will_do) return at;
  }
  curvatures = true;
  pair_point at = visit(best);
  at.error = least_error;
  return at;
}

QELunit_vector surface_pair::direction(pair_point const& at, QELunit_vector const& estimate) const {
  if (std::optional<int> const side = apex_side(at)) return direction_at_apex(at, *side, estimate);
  QELvector const crossing = at.crossing();
  QELunit_vector const crossed = normalise(dot(crossing, estimate) < 0.0 ? -crossing : crossing);
  if (!crossing.is_zero(tangent_sine)) return crossed;
  // Tangent surfaces stay together in the directions in which they bend alike.
  QELunit_vector const x = normalise(perpendicular_part(estimate, at.feet[0].normal));
  QELvector const y = cross(at.feet[0].normal, x);
  double const sense = sign_of(dot(at.feet[0].normal, at.feet[1].normal));
  auto const excess = [&](QELvector const& a, QELvector const& b) {
    return bending(at, 1, a, b) - sense * bending(at, 0, a, b);
  };
  double const xx = excess(x, x), xy = excess(x, y), yy = excess(y, y);
  // The point may be a little off the tangency, where they already bend otherwise.
  double const bend = std::max(std::fabs(bending(at, 0, x, x)), std::fabs(bending(at, 0, y, y)));
  double const noise = std::clamp(20.0 * QELresabs * bend * bend, 1e-7, 1e-5);
  if (std::fabs(xy) + std::fabs(yy) < noise) return x;
  // That holds at the tangency itself. Where they bend nearly alike it may be a long way off, and their normals still
  // tell, if all that the point may be off the curve hardly turns them.
  constexpr double clear_of_noise = 10.0;
  double const sine = crossing.len(), off_curve = std::max(QELresabs, gap_noise(at.point) / sine);
  if (sine > clear_of_noise * off_curve * (std::fabs(xx) + 2.0 * std::fabs(xy) + std::fabs(yy))) return crossed;
  double const slope = nearest_root_or_extremum(0.5 * xx, xy, yy, 1e-9 * std::fabs(yy));
  return std::fabs(slope) < 0.7 ? normalise(x + slope * y) : x;
}

}  // namespace qel
