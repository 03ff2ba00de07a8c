/*
 * Carries a point that moves along a power series down to a blend's support, and gives the foot,
 * the normal and the height as series of the same order. Planes, spheres, circular cones and sound
 * tori are answered in closed form from the point alone. Curves and other surfaces need `place`
 * first: it searches for the foot and keeps the derivatives there, from which the const `follow`
 * solves for the motion one order at a time. The parameters one search leaves are the guess for
 * the next, so a march stays on the same part of the support.
 */
#include "kernel/blend_surfaces/src/contact_follower.hpp"

#include <algorithm>
#include <array>
#include <utility>

namespace qel {

namespace {

constexpr double least_stiffness = 1e-14;  // of the foot's equations, for the size of the metric

// The powers of a series without a constant term.
template <int N>
struct powers_of {
  // As x has no constant term, power[i] begins at order i. Powers above N would contribute nothing
  // to a series cut off at N, so the table is complete.
  explicit powers_of(real_series<N> const& x) {
    power[0].c[0] = 1.0;
    for (int i = 1; i <= N; ++i) power[i] = power[i - 1] * x;
  }

  real_series<N> power[N + 1];
};

// The term of order k of a function of u and v along a path. `value(i, j)` is its derivative taken so many times in
// each.
template <int N, class Value>
[[gnu::always_inline]] inline QELvector path_term(int k, real_series<N> const& u, real_series<N> const& v,
                                                  Value const& value) {
  double const *const a = u.c, *const b = v.c;
  // a and b are Taylor coefficients and not derivatives, hence the factors 0.5 and 1/6. For f = u
  // v with u = 2t and v = 3t, the term of order 2 is a[1] * b[1] * 1 = 6, as in 6t². While a[k]
  // and b[k] are still zero, the result is the part that the lower orders fix.
  QELvector term = a[k] * value(1, 0) + b[k] * value(0, 1);
  if (k == 2) {
    term += 0.5 * a[1] * a[1] * value(2, 0) + a[1] * b[1] * value(1, 1) + 0.5 * b[1] * b[1] * value(0, 2);
  } else if (k == 3) {
    term += a[1] * a[2] * value(2, 0) + (a[1] * b[2] + a[2] * b[1]) * value(1, 1) + b[1] * b[2] * value(0, 2);
    term += (a[1] * a[1] * a[1] / 6.0) * value(3, 0) + (0.5 * a[1] * a[1] * b[1]) * value(2, 1) +
            (0.5 * a[1] * b[1] * b[1]) * value(1, 2) + (b[1] * b[1] * b[1] / 6.0) * value(0, 3);
  }
  return term;
}

template <int N>
vector_series<N> from_point(vector_series<N> moving, QELposition const& origin) {
  moving.c[0] -= origin.from_origin();
  return moving;
}

template <int N>
vector_series<N> perpendicular_to(QELvector const& axis, vector_series<N> const& v) {
  // The axis must have unit length, or the part along it would not cancel.
  return v - dot(axis, v) * axis;
}

QELvector beside_normal(QELvector const& lift, QELvector const& normal) { return lift - dot(lift, normal) * normal; }

template <int N>
moving_foot<N> dropped(vector_series<N> const& point, vector_series<N> const& normal, real_series<N> const& height) {
  // The foot is found from the height, so the normal has to be of unit length and the height has
  // to carry the sign that goes with it.
  return {point - height * normal, normal, height};
}

}  // namespace

// ---- curve_follower

void curve_follower::place(QELposition const& point, int order, QELvector const& onward) {
  // Without a parameter the whole curve is searched; with one, the search starts there, and the
  // result becomes the next start.
  t_ = t_ == QELnull ? curve_->foot_param(point) : curve_->param(point, t_);
  // Where the derivative runs against `onward`, the curve is followed towards lower parameters, so
  // the derivatives are taken from the lower side.
  int const side = onward.is_zero() ? 0 : dot(curve_->eval_deriv(t_), onward) < 0.0 ? -1 : 1;
  // One derivative more than the order is kept, because `follow` expands the curve's derivative as
  // well as its position. The array allows orders up to max_slice_order.
  foot_ = curve_->evaluate(t_, std::span(d_, order + 1), side);
}

template <int N>
std::pair<vector_series<N>, vector_series<N>> curve_follower::follow(vector_series<N> const& point) const {
  real_series<N> step;
  auto const path = [&](int derivative) {
    powers_of<N> const t(step);
    vector_series<N> result(derivative == 0 ? foot_.from_origin() : d_[derivative - 1]);
    for (int i = 1; i <= N; ++i) result = result + t.power[i] * (d_[derivative + i - 1] / factorials[i]);
    return result;
  };
  // This is the rate, with its sign changed, at which (point - C) . C' alters with the parameter.
  // On a circle of radius 5 by angle, with the point 3 from the centre on the foot's side, it is
  // 25 - 10 = 15. At the centre it is 25 - 25 = 0, and the foot is undetermined.
  double const stiffness = d_[0].len_sq() - dot(point.c[0] - foot_.from_origin(), d_[1]);
  if (std::abs(stiffness) > least_stiffness * d_[0].len_sq()) {
    // The term k of the step enters the k-th term of the equation linearly, with the stiffness as
    // its factor, so one division solves it exactly. The orders must rise, since `path` uses the
    // steps found so far. With too little stiffness the step stays zero and the foot stands still.
    for (int k = 1; k <= N; ++k) step.c[k] = dot(point - path(0), path(1)).c[k] / stiffness;
  }
  return {path(0), path(1)};
}

// ---- contact_follower

contact_follower::contact_follower(blend_support const& support) : support_(support), surface_(support.get_surface()) {
  if (!surface_) {
    shape_ = shape::wire;
    wire_ = curve_follower(support.get_curve());
  } else if (SUR_is_plane(*surface_)) {
    shape_ = shape::flat;
  } else if (SUR_is_sphere(*surface_)) {
    shape_ = shape::ball;
  } else if (SUR_is_cone(*surface_) && as<cone>(surface_)->circular()) {
    shape_ = shape::cone;
  } else if (SUR_is_torus(*surface_) && !as<torus>(surface_)->degenerate()) {
    shape_ = shape::ring;
  }
}

// A slice without parameters on this side leaves the earlier guess in place. The closed forms need
// no guess for their foot, but `store` uses it to find their parameters.
void contact_follower::start_at(v_bl_contacts const& slice, blend_surface_side side) {
  if (shape_ == shape::wire) {
    if (slice.cvec[side].has_param()) wire_.start_at(slice.cvec[side].t());
  } else if (slice.svec[side].has_params()) {
    uv_ = slice.svec[side].uv();
    has_guess_ = true;
  }
}

bool contact_follower::beyond_support() const {
  if (shape_ != shape::general || !has_guess_) return false;
  QELpar_box const held = surface_->param_range();
  return std::ranges::any_of(std::array{u_direction, v_direction}, [&](int d) {
    // A direction with a natural period has no end to go past, so it is left out.
    return surface_->natural_period(d) == 0.0 && !held.range(d).contains(uv_[d], QELresnor);
  });
}

void contact_follower::place(QELposition const& point, int order, bool height_alone_to_the_last) {
  if (shape_ == shape::wire) return wire_.place(point, order);
  if (shape_ != shape::general) return;
  constexpr double same_place = 1e-10;
  // A point already dropped keeps its foot, so placing it again, perhaps to a higher order, costs
  // no second search. The derivatives below are taken afresh either way.
  if (!has_guess_ || distance_sq(point, last_dropped_) > same_place * same_place) drop(point);
  near_.emplace();
  // Each more takes a support that is a blend itself several of its own slices.
  near_->order = std::max(height_alone_to_the_last ? order - 1 : order, 1);
  near_->point = surface_->eval_derivs(uv_, near_->order + 1);
  int const needed = std::min(order, near_->order);
  if (evaluate_normal_derivs(near_->point, near_->normal, needed) < needed) {
    // When the derivatives don't yield the normal to the order needed, the surface is asked for
    // the normal itself, and its derivatives are left zero. That one is not negated: only a normal
    // worked out from the derivatives has to be turned round on a left-handed surface.
    near_->normal = {surface_->eval_normal(uv_), {}};
  } else if (surface_->left_handed_uv()) {
    near_->normal.negate();
  }
}

double contact_follower::off_foot(QELposition const& point) const {
  if (shape_ != shape::general || !near_) return 0.0;
  // At a true foot the point stands straight along the normal, so what remains beside the normal
  // measures the error.
  return beside_normal(point - near_->point.P, near_->normal.N).len();
}

bool contact_follower::is_at_foot(QELposition const& point) const {
  double const off = off_foot(point);
  if (off <= QELresabs) return true;
  QELvector const aside = beside_normal(point - near_->point.P, near_->normal.N);
  // Tries a place one resolution further towards the point. If the sideways part there has
  // vanished or turned back, the foot was passed on the way and is within QELresabs. If it still
  // points the same way, the foot is farther off.
  QELpar_pos const beyond = uv_ + surface_->param_dir(QELresabs / off * aside, uv_);
  return dot(beside_normal(point - surface_->eval_position(beyond), surface_->eval_normal(beyond)), aside) <= 0.0;
}

bool contact_follower::finish_search(QELposition const& point) {
  double const off = off_foot(point);
  if (off == 0.0) return false;
  QELpar_pos const unfinished = uv_;
  // Steps across the tangent plane by the whole gap and searches again from there. The new foot
  // counts only if it leaves less sideways than before; otherwise the old parameters return.
  // `near_` still describes the old place in either case, so `place` has to come before the next
  // `follow`.
  uv_ += surface_->param_dir(point - near_->point.P, uv_);
  moving_foot<0> const found = drop(point);
  QELvector const lift = point.from_origin() - found.point.c[0];
  if (beside_normal(lift, found.normal.c[0]).len() < off) return true;
  uv_ = unfinished;
  return false;
}

moving_foot<0> contact_follower::drop(QELposition const& point) {
  if (shape_ == shape::general) {
    surface_foot const foot =
        surface_->find_foot(point, has_guess_ ? opt_ref<QELpar_pos const>(uv_) : NULL_REF, {.beyond_edges = true});
    // The parameters and the point are kept together, so that `place` can tell that this search
    // has been done. `near_` is not renewed here.
    uv_ = foot.uv;
    has_guess_ = true;
    last_dropped_ = point;
    return {vector_series<0>(foot.point.from_origin()), vector_series<0>(foot.normal),
            real_series<0>(dot(point - foot.point, foot.normal))};
  }
  // Even a point at rest needs order 1 here, because the stiffness in `follow` reads the curve's
  // second derivative.
  if (shape_ == shape::wire) wire_.place(point, 1);
  return follow(vector_series<0>(point.from_origin()));
}

template <int N>
moving_foot<N> contact_follower::follow(vector_series<N> const& point) const {
  switch (shape_) {
    case shape::flat: {
      plane const& flat = as<plane>(*surface_);
      QELvector const normal = flat.normal;
      real_series<N> const height = dot(normal, from_point(point, flat.root_point));
      return {point - height * normal, vector_series<N>(normal), height};
    }
    case shape::ball: {
      sphere const& ball = as<sphere>(*surface_);
      vector_series<N> const radial = from_point(point, ball.centre);
      real_series<N> const length = length_of(radial);
      // A negative radius makes the sphere hollow, with its normal towards the centre. For radius
      // -5 and a point 3 from the centre, the height is -3 + 5 = 2, and the foot comes out 5 from
      // the centre.
      double const sense = ball.radius > 0.0 ? 1.0 : -1.0;
      real_series<N> height = sense * length;
      height.c[0] -= ball.radius;
      return dropped(point, sense * (reciprocal(length) * radial), height);
    }
    case shape::cone: {
      cone const& round = as<cone>(*surface_);
      QELvector const axis = round.base.normal;
      vector_series<N> const lifted = from_point(point, round.base.centre);
      // Along the axis a direction is only known to the rounding of a place, so nothing far along it may meet `radial`.
      vector_series<N> const arm = perpendicular_to(axis, lifted);
      real_series<N> length = length_of(arm);
      vector_series<N> const radial = reciprocal(length) * arm;
      vector_series<N> normal = round.cosine_angle * radial;
      normal.c[0] -= round.sine_angle * axis;
      // The base radius comes off only after `radial` has been formed, which needs the full
      // distance from the axis.
      length.c[0] -= round.base.major_axis.len();
      // With sine 0.6, cosine 0.8 and base radius 2, a point 5 out at the base's level has height
      // 0.8 * 3 = 2.4. Its foot is 5 - 0.8 * 2.4 = 3.08 out and 0.6 * 2.4 = 1.44 up, where the
      // cone's radius is 2 + 1.44 * 0.75 = 3.08.
      return dropped(point, normal, round.cosine_angle * length - round.sine_angle * dot(axis, lifted));
    }
    case shape::ring: {
      torus const& ring = as<torus>(*surface_);
      vector_series<N> const lifted = from_point(point, ring.centre);
      vector_series<N> const radial = unit(perpendicular_to(QELvector(ring.normal), lifted));
      // From here the torus is treated like a sphere about the nearest point of its centre circle,
      // which moves with the point. With radii 10 and 2, a point 15 out in the plane of that
      // circle has an arm of 5 and a height of 3.
      vector_series<N> const arm = lifted - ring.major_radius * radial;
      real_series<N> const length = length_of(arm);
      double const sense = ring.minor_radius > 0.0 ? 1.0 : -1.0;
      real_series<N> height = sense * length;
      height.c[0] -= ring.minor_radius;
      return dropped(point, sense * (reciprocal(length) * arm), height);
    }
    case shape::wire: {
      vector_series<N> const foot = wire_.follow(point).first;
      vector_series<N> const arm = point - foot;
      real_series<N> const length = length_of(arm);
      // A curve has no normal of its own, so the direction from foot to point serves. The sign
      // goes into both normal and height, and foot + height * normal remains the point.
      return {foot, sign_ * (reciprocal(length) * arm), sign_ * length};
    }
    case shape::general: break;
  }
  return follow_general(point);
}

// Each order of the foot's motion comes from the one equation (point - S) . Su = (point - S) . Sv = 0.
template <int N>
moving_foot<N> contact_follower::follow_general(vector_series<N> const& point) const {
  surface_derivs const& here = near_->point;
  normal_derivs const& normals = near_->normal;
  auto const derivative = [&](int i, int j) { return here.d[derivative_index(i, j)]; };
  QELvector const lift = point.c[0] - here.P.from_origin();
  // The two equations of the foot, differentiated by u and v with the sign changed, give this
  // symmetric matrix. The same matrix serves all orders.
  double const uu = here.Su().len_sq() - dot(lift, here.Suu());
  double const uv = dot(here.Su(), here.Sv()) - dot(lift, here.Suv());
  double const vv = here.Sv().len_sq() - dot(lift, here.Svv());
  double const determinant = uu * vv - uv * uv;
  // Written as a negation so that a determinant that is not a number also ends here. The foot is
  // then taken in the tangent plane at the last place, with a normal that stands still.
  if (!(std::abs(determinant) > least_stiffness * here.Su().len_sq() * here.Sv().len_sq())) {
    vector_series<N> const normal(normals.N);
    return dropped(point, normal, dot(normals.N, from_point(point, here.P)));
  }

  // The path, and the surface's derivatives along it, are first taken as if the parameters had no term of this order.
  real_series<N> du, dv;
  vector_series<N> foot(here.P.from_origin()), along_u(here.Su()), along_v(here.Sv()), normal(normals.N);
  // The search for the foot has left a trace, which would grow where an edge meets the blend at a spring.
  double const a0 = dot(lift, here.Su()), b0 = dot(lift, here.Sv());
  // One Newton step, solved by Cramer's rule, removes what the search left over, and the position
  // and derivatives are shifted to match. For N = 0 the normal is left alone, as its derivatives
  // may not have been asked for.
  double const u0 = (a0 * vv - b0 * uv) / determinant, v0 = (b0 * uu - a0 * uv) / determinant;
  foot.c[0] += u0 * here.Su() + v0 * here.Sv();
  along_u.c[0] += u0 * here.Suu() + v0 * here.Suv();
  along_v.c[0] += u0 * here.Suv() + v0 * here.Svv();
  if constexpr (N > 0) normal.c[0] += u0 * normals.Nu() + v0 * normals.Nv();
  int const last = std::min(N, near_->order);
  for (int k = 1; k <= last; ++k) {
    // du.c[k] and dv.c[k] are still zero here, so these three terms hold just what the lower
    // orders contribute.
    foot.c[k] = path_term(k, du, dv, derivative);
    along_u.c[k] = path_term(k, du, dv, [&](int i, int j) { return derivative(i + 1, j); });
    along_v.c[k] = path_term(k, du, dv, [&](int i, int j) { return derivative(i, j + 1); });
    double a = 0.0, b = 0.0;
    // The k-th term of a product of series gathers the pairs i and k - i. What is left over at
    // this order is what the new terms of du and dv must cancel.
    for (int i = 0; i <= k; ++i) {
      QELvector const arm = point.c[i] - foot.c[i];
      a += dot(arm, along_u.c[k - i]);
      b += dot(arm, along_v.c[k - i]);
    }
    double const u = du.c[k] = (a * vv - b * uv) / determinant;
    double const v = dv.c[k] = (b * uu - a * uv) / determinant;
    // Adds the linear parts left out above, before the next order reads these series.
    foot.c[k] += u * here.Su() + v * here.Sv();
    along_u.c[k] += u * here.Suu() + v * here.Suv();
    along_v.c[k] += u * here.Suv() + v * here.Svv();
    // By now du and dv hold their terms of this order, so the normal's term is complete at once.
    normal.c[k] = path_term(k, du, dv, [&](int i, int j) { return normals.d[derivative_index(i, j)]; });
  }
  real_series<N> height = dot(point - foot, normal);
  // The height grows as the point moves along the normal.
  if (last < N) {
    height.c[N] = 0.0;
    // Foot and normal have no term of order N here, so the product above can't give the height's.
    // Its derivative is point' . normal, which needs the normal to order N - 1 alone: for N = 3
    // the term is (p1 . n2 + 2 p2 . n1 + 3 p3 . n0) / 3.
    for (int k = 1; k <= N; ++k) height.c[N] += k * dot(point.c[k], normal.c[N - k]) / N;
  }
  return {foot, normal, height};
}

void contact_follower::store(v_bl_contacts& slice, blend_surface_side side, QELposition const& contact) const {
  if (shape_ == shape::wire) {
    slice.cvec[side] = support_.cvec();
    slice.cvec[side].overwrite(wire_.t());
    return;
  }
  // An evaluator already on this surface is kept and merely moved; otherwise it is replaced by the
  // support's own.
  if (!slice.svec[side].bsf() || &slice.svec[side].sf() != surface_) slice.svec[side] = support_.svec();
  QELpar_pos const uv =
      shape_ == shape::general ? uv_ : surface_->param(contact, has_guess_ ? opt_ref<QELpar_pos const>(uv_) : NULL_REF);
  slice.svec[side].overwrite(uv);
  // Cleared first, so that a slice used again keeps no old rate. A rate needs the contact's first
  // derivative, which is read only from level 1 up.
  slice.uv_rate[side] = {};
  if (shape_ == shape::general && slice.level > 0)
    slice.uv_rate[side] = surface_->param_dir(slice.contact[side].d[0], uv);
}

// The template bodies are in this source file, so other sources can use just the orders listed
// here. A higher max_slice_order would need further lines.
template moving_foot<0> contact_follower::follow(vector_series<0> const&) const;
template moving_foot<1> contact_follower::follow(vector_series<1> const&) const;
template moving_foot<2> contact_follower::follow(vector_series<2> const&) const;
template moving_foot<3> contact_follower::follow(vector_series<3> const&) const;
template std::pair<vector_series<0>, vector_series<0>> curve_follower::follow(vector_series<0> const&) const;
template std::pair<vector_series<1>, vector_series<1>> curve_follower::follow(vector_series<1> const&) const;
template std::pair<vector_series<2>, vector_series<2>> curve_follower::follow(vector_series<2> const&) const;
template std::pair<vector_series<3>, vector_series<3>> curve_follower::follow(vector_series<3> const&) const;

}  // namespace qel
