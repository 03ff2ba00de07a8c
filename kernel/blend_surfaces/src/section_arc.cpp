/*
 * Builds the circular arc across a blend between its two contacts, and evaluates it with
 * derivatives across and along the blend. The constructors reduce their input to two arms from the
 * centre, and lay_between turns these into a half angle and two vectors, one to the middle of the
 * arc and one along its chord. Evaluation, inversion and the Bezier form all rest on those. Arcs
 * too narrow for a stable angle are marked as pinched and treated by way of their chord.
 */
#include "kernel/blend_surfaces/section_arc.hpp"

#include "kernel/base/maths.hpp"

namespace qel {

namespace {

constexpr double least_half_angle = 1e-6;

vector_jet jet_of(pt_derivs const& point) { return {point.P.from_origin(), point.d[0], point.d[1]}; }

// For arms of equal length this holds within about 1.15 degrees of a half turn, where their sum is
// too short to give a good direction.
bool nearly_opposite(QELvector const& left, QELvector const& right) {
  constexpr double shallow = 0.01;
  return (left + right).len_sq() < shallow * shallow * (right - left).len_sq();
}

}  // namespace

// Newton's method on the squared distance. The result is not held to 0..1, and if the steps run
// out, the last u is returned as it stands.
double section_curve::u_towards(QELposition const& target, double near) const {
  constexpr int max_iterations = 12;
  constexpr double longest_step = 0.25;
  constexpr double settled = 1e-13;
  double u = near;
  for (int i = 0; i < max_iterations; ++i) {
    section_point const here = at(u);
    QELvector const gap = target - here.P;
    // The true second derivative may be zero or negative far from the curve; the floor of a tenth
    // of the squared speed keeps each step heading downhill.
    double const stiffness = std::max(here.Su.len_sq() - dot(gap, here.Suu), 0.1 * here.Su.len_sq());
    if (!(stiffness > 0.0)) return near;
    double const step = std::clamp(dot(gap, here.Su) / stiffness, -longest_step, longest_step);
    u += step;
    if (std::abs(step) < settled) break;
  }
  return u;
}

void ratBez_section::add(QELposition const& point, double weight, QELvector const& point_rate, double weight_rate) {
  points.push_back(point);
  weights.push_back(weight);
  point_rates.push_back(point_rate);
  weight_rates.push_back(weight_rate);
}

bool is_nearly_half_turn(v_bl_contacts const& slice) {
  return nearly_opposite(slice.left_pt() - slice.centre(), slice.right_pt() - slice.centre());
}

[[gnu::flatten]] section_arc::section_arc(v_bl_contacts const& slice) : centre_(jet_of(slice.spine)) {
  vector_jet const left = jet_of(slice.contact[blend_left]) - centre_;
  vector_jet const right = jet_of(slice.contact[blend_right]) - centre_;
  // The axis below is the spine's derivative, which a slice of level 0 does not have.
  if (slice.level <= 0 || !nearly_opposite(left.value, right.value)) {
    lay_between(left, right, nullptr);
    return;
  }

  // Nearly opposite contacts say little of the plane of the arc, which is square to the spine.
  vector_jet axis{-slice.spine.d[0], -slice.spine.d[1]};
  QELvector const chord = right.value - left.value;
  double const depth = dot(normalise(cross(chord, axis.value)), left.value + right.value);
  // The arc must bulge to the side of the arms' sum, so an axis that says otherwise is turned
  // round. The tolerance keeps rounding near an exact half turn from deciding this.
  if (depth < -least_half_angle * least_half_angle * chord.len()) axis = -1.0 * axis;
  lay_between(left, right, &axis);
}

[[gnu::flatten]] section_arc::section_arc(ball_circle const& circle) {
  vector_jet const left = circle.ends[blend_left] - circle.middle;
  vector_jet const right = circle.ends[blend_right] - circle.middle;
  // A negative product means an arc longer than a half turn, which the arms alone cannot tell; so
  // here the axis is taken as given and never turned round.
  bool const wide = nearly_opposite(left.value, right.value) ||
                    dot(cross(right.value - left.value, circle.axis.value), left.value + right.value) < 0.0;
  lay_between(left, right, wide ? &circle.axis : nullptr);
  // The arms were laid out before the radius was applied; scaling them now leaves the half angle
  // as it was.
  centre_ = circle.centre + circle.radius * circle.middle;
  bisector_ = circle.radius * bisector_;
  across_ = circle.radius * across_;
}

[[gnu::always_inline]] inline void section_arc::lay_between(vector_jet const& left, vector_jet const& right,
                                                            vector_jet const* axis) {
  bisector_ = 0.5 * (left + right);
  across_ = 0.5 * (right - left);
  // Below this the chord is too short to be divided by, so only the squared half angle is kept.
  pinched_ = across_.value.len_sq() <= least_half_angle * least_half_angle * bisector_.value.len_sq();
  if (pinched_) {
    angle_squared_ = (1.0 / bisector_.value.len_sq()) * dot(across_, across_);
    return;
  }
  real_jet const half_chord = length_of(across_);
  if (axis) {
    vector_jet const aside = unit(cross(across_, *axis));
    real_jet const radius = length_of(left);
    // The depth has a sign here, so the half angle may pass a quarter turn: half chord 0.866 and
    // depth -0.5 give 120 degrees, an arc of 240.
    half_angle_ = angle_of(half_chord, dot(aside, bisector_));
    bisector_ = radius * aside;
    across_ = radius * unit(across_);
    return;
  }
  real_jet const depth = length_of(bisector_);
  half_angle_ = angle_of(half_chord, depth);
  double const hypotenuse = std::sqrt(half_chord.value * half_chord.value + depth.value * depth.value);
  double const sine = half_chord.value / hypotenuse;
  double const cosine = depth.value / hypotenuse;
  // Stretches both vectors to the radius, so that the cosine and sine in at() lead back to the
  // contacts at u = 0 and 1. In a unit quarter turn the bisector grows from 0.707 to 1.
  bisector_ = reciprocal(function_of(half_angle_, cosine, -sine, -cosine)) * bisector_;
  across_ = reciprocal(function_of(half_angle_, sine, cosine, -sine)) * across_;
}

[[gnu::flatten]] section_point section_arc::at(double u) const {
  double const s = 2.0 * u - 1.0;
  if (pinched_) {
    // The last term lifts the chord to the arc to second order in the half angle; it vanishes at
    // both ends.
    vector_jet const place = centre_ + bisector_ + s * across_ + (0.5 * (1.0 - s * s)) * (angle_squared_ * bisector_);
    return {QELposition(place.value), 2.0 * across_.value, place.first, {}, 2.0 * across_.first, place.second};
  }
  real_jet const turn = s * half_angle_;
  double const sine = std::sin(turn.value);
  double const cosine = std::cos(turn.value);
  real_jet const along = function_of(turn, cosine, -sine, -cosine);
  real_jet const aside = function_of(turn, sine, cosine, -sine);
  vector_jet const radial = along * bisector_ + aside * across_;
  vector_jet const tangent = (2.0 * half_angle_) * (along * across_ - aside * bisector_);
  vector_jet const place = centre_ + radial;
  return {QELposition(place.value),          tangent.value, place.first,
          -angle() * angle() * radial.value, tangent.first, place.second};
}

double section_arc::u_towards(QELposition const& target, double near) const {
  QELvector const radial = target.from_origin() - centre_.value;
  // A pinched arc has no useful angle to divide by, and from the centre all of the arc is equally
  // near, so the guess stands.
  if (pinched_ || radial.is_zero(QELresmch)) return near;
  double const turn = std::atan2(dot(radial, across_.value), dot(radial, bisector_.value));
  // The turn is known only up to whole turns; the one nearest the guess is taken. A turn of 45
  // degrees on a 90 degree arc gives u = 1.
  return 0.5 + nearest_periodic(turn, QEL_TWO_PI, (near - 0.5) * angle()) / angle();
}

// A quartic, which keeps its weights positive for any angle short of a whole turn.
ratBez_section section_arc::bezier() const {
  constexpr int degree = 4;
  real_jet const quarter = 0.5 * half_angle_;
  double const cosine = std::cos(quarter.value), sine = std::sin(quarter.value);
  real_jet const shoulder = function_of(quarter, cosine, -sine, -cosine);
  real_jet const whole{1.0};
  // A half turn has a quarter of 45 degrees and the weights 1, 0.707, 0.667, 0.707, 1.
  real_jet const middle = (1.0 / 3.0) * (whole + 2.0 * (shoulder * shoulder));
  real_jet const weights[] = {whole, shoulder, middle, shoulder, whole};
  ratBez_section section;
  for (int i = 0; i <= degree; ++i) {
    if (pinched_) {
      // Five even places on the chord, so that a pinched section keeps the degree of the others.
      vector_jet const place = centre_ + bisector_ + (0.5 * i - 1.0) * across_;
      section.add(QELposition(place.value), 1.0, place.first, 0.0);
      continue;
    }
    real_jet const turn = (i - 0.5 * degree) * quarter;
    double const c = std::cos(turn.value), s = std::sin(turn.value);
    vector_jet const arm = function_of(turn, c, -s, -c) * bisector_ + function_of(turn, s, c, -s) * across_;
    vector_jet const place = centre_ + reciprocal(weights[i]) * arm;
    section.add(QELposition(place.value), weights[i].value, place.first, weights[i].first);
  }
  return section;
}

}  // namespace qel
