/*
 * Finds where the ball of a slice touches a support and how that contact moves as the spine is
 * followed. A slice comes in with its v, level, radii and spine filled in, and touch writes the
 * contact, its derivatives up to the level, and the foot's svec or cvec. On a surface the foot is
 * looked for near a guess from the spring or a neighbouring slice, and on a curve near the
 * neighbour's foot. The derivatives then follow from differentiating the condition that the line
 * from foot to centre is perpendicular to the support.
 */
#include "kernel/blend_surfaces/blend_section.hpp"

#include <optional>

#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/jet.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

constexpr double least_stiffness = 1e-14;  // of the foot's equations, for the size of the metric

// How the foot of a moving point moves: the derivatives of (centre - S) . Su = (centre - S) . Sv = 0.
class foot_motion {
 public:
  // Differentiating (centre - S) . Su = 0 gives velocity . Su = uu_ * du + uv_ * dv, and likewise
  // for Sv, so these are the coefficients of a symmetric pair of equations. They need the second
  // derivatives of the surface.
  foot_motion(surface_derivs const& foot, QELposition const& centre) : foot_(foot), height_(centre - foot.P) {
    uu_ = dot(foot.Su(), foot.Su()) - dot(height_, foot.Suu());
    uv_ = dot(foot.Su(), foot.Sv()) - dot(height_, foot.Suv());
    vv_ = dot(foot.Sv(), foot.Sv()) - dot(height_, foot.Svv());
    determinant_ = uu_ * vv_ - uv_ * uv_;
  }

  // Fails where the centre lies at a centre of curvature of the surface, or where Su and Sv are
  // parallel or vanish. The determinant is a product of two squared lengths, so it is held against
  // the square of the metric and the scale of the model drops out.
  bool regular() const {
    double const metric = foot_.Su().len_sq() + foot_.Sv().len_sq();
    return std::abs(determinant_) > least_stiffness * metric * metric;
  }
  QELpar_vec rate(QELvector const& velocity) const {
    return solve(dot(velocity, foot_.Su()), dot(velocity, foot_.Sv()));
  }
  QELvector image(QELpar_vec const& d) const { return d.du * foot_.Su() + d.dv * foot_.Sv(); }

  // The same equations differentiated once more. The unknown second rates have the same
  // coefficients as the first ones, and pull gathers all that is already known for the right-hand
  // side. It reads third derivatives, so the foot must have been evaluated to order 3.
  QELvector acceleration(pt_derivs const& centre, QELpar_vec const& d) const {
    QELvector const turn_u = d.du * foot_.Suu() + d.dv * foot_.Suv();
    QELvector const turn_v = d.du * foot_.Suv() + d.dv * foot_.Svv();
    QELvector const bend = d.du * turn_u + d.dv * turn_v;
    QELvector const slip = centre.d[0] - image(d);
    auto const pull = [&](int direction, QELvector const& turn) {
      // Relies on the third derivatives lying side by side: from direction u the three are uuu,
      // uuv, uvv, and from v they are uuv, uvv, vvv.
      QELvector const* const third = foot_.d + derivative_index(3, 0) + direction;
      return dot(centre.d[1] - bend, foot_.d[direction]) + 2.0 * dot(slip, turn) +
             dot(height_, d.du * d.du * third[0] + 2.0 * d.du * d.dv * third[1] + d.dv * d.dv * third[2]);
    };
    return bend + image(solve(pull(u_direction, turn_u), pull(v_direction, turn_v)));
  }

 private:
  // Cramer's rule, which divides by the determinant, so regular() has to be asked first.
  QELpar_vec solve(double a, double b) const { return QELpar_vec(a * vv_ - b * uv_, b * uu_ - a * uv_) / determinant_; }

  // Held by reference: the derivatives must outlive this object.
  surface_derivs const& foot_;
  QELvector height_;
  double uu_, uv_, vv_, determinant_;
};

// Needs no parameters, so it passes over the poles.
void follow_on_sphere(sphere const& ball, pt_derivs const& centre, pt_derivs& contact) {
  // The contact is the centre's direction from the middle of the sphere, scaled by the radius
  // without its sign. With radius 2 and a centre 3 away that moves sideways at speed 1, the
  // contact moves at 2/3.
  vector_jet const radial = std::abs(ball.radius) * unit({centre.P - ball.centre, centre.d[0], centre.d[1]});
  contact.d[0] = radial.first;
  contact.d[1] = radial.second;
}

// The spring comes first, so that on a kink the foot cannot depend on what was evaluated before.
std::optional<QELpar_pos> guess_on_spline(bs2_curve_def const* spring, double v, blend_surface_side side,
                                          v_bl_contacts const* neighbour) {
  if (spring && (spring->periodic() || spring->range() >> v)) return spring->position(v);
  if (neighbour && neighbour->v == v) return neighbour->svec[side].uv();
  if (!spring) return neighbour ? std::optional(neighbour->svec[side].uv()) : std::nullopt;
  double const covered = spring->range().clamp(v);
  // Beyond the spring, whichever is nearer in v gives the guess. If the spring ends at 10 and v is
  // 12, a neighbour at 11.5 is preferred to the spring's end, but one at 15 is not.
  if (neighbour && std::abs(neighbour->v - v) < std::abs(covered - v)) return neighbour->svec[side].uv();
  return spring->position(covered);
}

// A known foot that is not where the guess is must be another: the ball may touch the surface twice.
std::optional<QELpar_pos> known_near(QELpar_pos const& guess, QELpar_pos const& known, surface const& geometry) {
  constexpr double near_by = 1e-4;  // of the range
  QELpar_pos near = known;
  for (int const d : {u_direction, v_direction}) {
    // On a periodic surface the same foot may be known a whole period away, so it is first brought
    // next to the guess. The shifted value is the one returned.
    near[d] = nearest_periodic(known[d], geometry.natural_period(d), guess[d]);
    // In a range of length 10 the two must be less than 0.001 apart. Written as a negation, the
    // test also turns down a NaN.
    if (!(std::abs(near[d] - guess[d]) < near_by * geometry.natural_range(d).length())) return std::nullopt;
  }
  return near;
}

// Whether the ball all but fills the surface at the end of its spring, from within its bend. Then every point round
// about seems to be the foot, and the spring tells which it is.
bool ends_in_vague_foot(surface const& geometry, bs2_curve_def const* spring, double v, QELposition const& centre) {
  constexpr double near_end = 1e-4, least_stretch = 1e-4;
  if (!spring || spring->periodic() || !spring->range().contains(v, QELresnor)) return false;
  // Only the outermost ten-thousandth at either end counts. On a spring from 0 to 10, v = 0.0005
  // goes on to the curvature test and v = 0.002 does not.
  double const share = (v - spring->range().start_pt()) / spring->range().length();
  if (std::min(share, 1.0 - share) > near_end) return false;
  QELpar_pos const uv = spring->position(v);
  double const height = dot(centre - geometry.eval_position(uv), geometry.eval_normal(uv));
  // The factor by which the foot's motion resists the centre's; it vanishes when the centre is at
  // a centre of curvature. A bend of -0.5 and a height of 1.9999 leave 0.00005, which is vague,
  // while a height of 1.99 leaves 0.005, which is not.
  return std::ranges::any_of(geometry.eval_prin_curv(uv).curvature,
                             [&](double bend) { return std::abs(1.0 + bend * height) < least_stretch; });
}

// The apex is the foot of a whole region beyond it, so the contact stands still while the centre moves there.
bool rests_on_apex(surface const& geometry, surface_foot const& foot, QELposition const& centre) {
  // A centre off the normal through the apex shows that it is the tip that holds the foot there,
  // and not the perpendicularity.
  return SUR_is_cone(geometry) && geometry.singular(u_direction, foot.uv.u) &&
         !perpendicular_part(centre - foot.point, foot.normal).is_zero(QELresabs);
}

}  // namespace

blend_support::blend_support(surface const& geometry, bs2_curve_def const* spring)
    : surface_(std::make_shared<BOUNDED_SURFACE>(&geometry, geometry.param_range())), spring_(bs2_curve_copy(spring)) {}

blend_support::blend_support(curve const& geometry)
    : curve_(std::make_shared<BOUNDED_CURVE>(&geometry, geometry.param_range())) {}

// Null is allowed and takes the spring away. A guess can then come only from a neighbouring slice.
void blend_support::set_bs2_curve(std::unique_ptr<bs2_curve_def> spring) { spring_ = std::move(spring); }

void blend_support::touch(v_bl_contacts& slice, blend_surface_side side, v_bl_contacts const* neighbour,
                          QELpar_pos const* known_foot) const {
  // Each contact starts at rest at point_. For a point support that is already the answer, and for
  // the others it is what remains wherever no derivative can be worked out.
  slice.contact[side] = {point_, {}};
  if (surface_) touch_surface(slice, side, neighbour, known_foot);
  if (curve_) touch_curve(slice, side, neighbour);
}

void blend_support::touch_surface(v_bl_contacts& slice, blend_surface_side side, v_bl_contacts const* neighbour,
                                  QELpar_pos const* known_foot) const {
  surface const& geometry = surface_->sf();
  pt_derivs const& centre = slice.spine;
  pt_derivs& contact = slice.contact[side];
  std::optional<QELpar_pos> const guess =
      geometry.parametric() ? guess_on_spline(spring_.get(), slice.v, side, neighbour) : std::nullopt;
  std::optional<QELpar_pos> const known =
      guess && known_foot ? known_near(*guess, *known_foot, geometry) : std::nullopt;
  // This must come before the search, which could settle on any of the points round about.
  if (guess && ends_in_vague_foot(geometry, spring_.get(), slice.v, centre.P)) return touch_at_spring(slice, side);
  surface_foot foot;
  if (!known) {
    foot = geometry.find_foot(centre.P, guess ? opt_ref<QELpar_pos const>(*guess) : NULL_REF, {.beyond_edges = true});
  } else {
    foot.uv = *known;
    // At level 0 nothing else would evaluate the point. At higher levels it comes with the
    // derivatives below, which saves an evaluation.
    if (slice.level == 0) foot.point = geometry.eval_position(*known);
  }
  // The slice may have been used with another surface, where new parameters alone would stand for
  // a different point.
  if (slice.svec[side].bsf() != surface_.get()) slice.svec[side] = svec();
  slice.svec[side].overwrite(foot.uv);
  contact.P = foot.point;
  if (slice.level == 0) return;

  // One order more than the level, because the foot's equations already contain first derivatives
  // of the surface.
  surface_derivs const derivs = geometry.eval_derivs(foot.uv, slice.level + 1);
  if (known) contact.P = derivs.P;
  foot_motion const motion(derivs, centre.P);
  slice.uv_rate[side] = motion.regular() ? motion.rate(centre.d[0]) : QELpar_vec();
  if (SUR_is_sphere(geometry)) {
    follow_on_sphere(as<sphere>(geometry), centre, contact);
  } else if (motion.regular()) {
    contact.d[0] = motion.image(slice.uv_rate[side]);
    if (slice.level > 1) contact.d[1] = motion.acceleration(centre, slice.uv_rate[side]);
  } else if (!rests_on_apex(geometry, foot, centre.P)) {
    QELunit_vector const normal = known ? geometry.eval_normal(foot.uv) : foot.normal;
    // With no solution for the foot's rate, the contact is taken to move as the centre does, less
    // the part along the normal.
    for (int i = 0; i < slice.level; ++i) contact.d[i] = perpendicular_part(centre.d[i], normal);
  }
}

void blend_support::touch_at_spring(v_bl_contacts& slice, blend_surface_side side) const {
  // Everything here comes from the spring by the chain rule, and the centre is not looked at. It
  // needs a spring that covers slice.v, which ends_in_vague_foot has made sure of.
  QELpar_pos uv;
  QELpar_vec first, second;
  bs2_curve_eval(slice.v, spring_.get(), uv, &first, &second);
  surface_derivs const at = surface_->sf().eval_derivs(uv, 2);
  if (slice.svec[side].bsf() != surface_.get()) slice.svec[side] = svec();
  slice.svec[side].overwrite(uv);
  slice.contact[side].P = at.P;
  if (slice.level > 0) {
    slice.uv_rate[side] = first;
    slice.contact[side].d[0] = first.du * at.Su() + first.dv * at.Sv();
  }
  if (slice.level > 1) {
    slice.contact[side].d[1] = second.du * at.Su() + second.dv * at.Sv() + first.du * first.du * at.Suu() +
                               2.0 * first.du * first.dv * at.Suv() + first.dv * first.dv * at.Svv();
  }
}

void blend_support::touch_curve(v_bl_contacts& slice, blend_surface_side side, v_bl_contacts const* neighbour) const {
  pt_derivs const& centre = slice.spine;
  pt_derivs& contact = slice.contact[side];
  CVEC& foot = slice.cvec[side] = cvec();
  // To look for the nearest foot of all is slow. One that is as far away as the radius is the contact, whatever led
  // there.
  auto const is_contact = [&] {
    return std::abs(distance(foot.P(), centre.P) - std::abs(slice.radius[side])) <= QELresabs;
  };
  // Moves foot even when it fails, so whoever calls it must be ready to set foot again.
  auto const leads_to_contact = [&](double t) {
    foot.overwrite(t);
    return foot.estimate_and_relax(centre.P) && is_contact();
  };
  CVEC const* const near = neighbour ? &neighbour->cvec[side] : nullptr;
  // A neighbour's parameter means something only on the same bounded curve, hence the comparison
  // before it is used.
  if (!near || near->bcu() != foot.bcu() || !near->has_param() || !leads_to_contact(near->t())) {
    foot = cvec();
    foot.estimate_and_relax(centre.P);
    // Another part of the curve may pass through the ball.
    QELinterval const range = curve_->range();
    // Samples can be spread only over a finite range.
    if (range.finite() && !is_contact()) {
      constexpr int samples = 16;
      CVEC const nearest = foot;
      bool found = false;
      // Both ends are tried as well: a range from 0 to 8 is sampled at 0, 0.5, 1 and so on up to
      // 8, and the first contact found is taken. If there is none, the foot from the plain search
      // is put back, though it is not at the radius.
      for (int i = 0; i <= samples && !found; ++i) found = leads_to_contact(range.interpolate(1.0 * i / samples));
      if (!found) foot = nearest;
    }
  }
  foot.get_data(slice.level == 0 ? 0 : slice.level + 1);
  contact.P = foot.P();
  if (slice.level == 0) return;

  QELvector const height = centre.P - contact.P;
  // The counterpart of foot_motion with one parameter. On a circle of radius 5, run by angle, with
  // the centre 1 outside it in its plane, this is 25 + 5 = 30. A centre moving along the tangent
  // at speed 6 then gives a rate of 30 / 30 = 1, and the contact moves at 5.
  double const stiffness = foot.Pt().len_sq() - dot(height, foot.Ptt());
  // The centre is then on the curve's axis of curvature or the curve stands still, and dividing
  // would blow up. The contact keeps the resting derivatives that touch gave it.
  if (std::abs(stiffness) <= least_stiffness * foot.Pt().len_sq()) return;
  double const rate = dot(centre.d[0], foot.Pt()) / stiffness;
  contact.d[0] = rate * foot.Pt();
  if (slice.level == 1) return;

  QELvector const bend = rate * rate * foot.Ptt();
  // The right-hand side for the second rate, put together as in foot_motion::acceleration. The
  // third derivative is there because get_data was asked for one order more than the level.
  double const pull = dot(centre.d[1] - bend, foot.Pt()) + 2.0 * rate * dot(centre.d[0] - contact.d[0], foot.Ptt()) +
                      rate * rate * dot(height, foot.derivative(3));
  contact.d[1] = bend + (pull / stiffness) * foot.Pt();
}

void blend_support::transform(QELtransf const& transf) {
  point_ *= transf;
  // New bounded geometry replaces the old, so others who share the old one do not see it move. The
  // box and the spring are kept as they are in parameters, so they still fit only if the
  // transformation leaves the parametrisation alone.
  if (surface_) surface_ = std::make_shared<BOUNDED_SURFACE>(&(*surface_->sf().copy_surf() *= transf), surface_->box());
  if (curve_) curve_ = std::make_shared<BOUNDED_CURVE>(&(*curve_->cu().make_copy() *= transf), curve_->range());
}

std::size_t blend_support::size() const {
  return (surface_ ? surface_->sf().size() : 0) + (curve_ ? curve_->cu().size() : 0) + bs2_curve_size(spring_.get());
}

void blend_support::save() const {
  // The type goes first because restore chooses by it what to read next. The order of writing here
  // and of reading there must be changed together.
  write_int(type());
  if (surface_) {
    save_surface(get_surface());
    bs2_curve_save(spring_.get());
  } else if (curve_) {
    save_curve(get_curve());
  } else {
    write_position(point_);
  }
}

blend_support blend_support::restore() {
  switch (read_int(blend_support_surface, blend_support_point)) {
    case blend_support_surface:
      if (std::unique_ptr<surface> const geometry = restore_surface()) {
        // The spring follows its surface in the stream, so it can be read only once the surface
        // has been.
        return blend_support(*geometry, bs2_curve_restore().get());
      }
      break;
    case blend_support_curve:
      if (std::unique_ptr<curve> const geometry = restore_curve()) return blend_support(*geometry);
      break;
    default: return blend_support(read_position());
  }
  // Reached when a surface or curve was announced but came back null.
  restore_failed("a blend surface has lost a support");
}

void blend_support::debug(char const* leader, FILE* file) const {
  if (surface_) {
    get_surface()->debug(leader, file);
  } else if (curve_) {
    get_curve()->debug(leader, file);
  } else {
    point_.debug(file);
  }
}

}  // namespace qel
