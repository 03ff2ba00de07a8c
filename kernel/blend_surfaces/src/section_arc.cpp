#include "kernel/blend_surfaces/section_arc.hpp"

#include "kernel/base/maths.hpp"

namespace qel {

namespace {

constexpr double least_half_angle = 1e-6;

vector_jet jet_of(pt_derivs const& point) { return {point.P.from_origin(), point.d[0], point.d[1]}; }

}  // namespace

bool is_nearly_half_turn(v_bl_contacts const& slice) {
  constexpr double shallow = 0.01;
  QELvector const left = slice.left_pt() - slice.centre(), right = slice.right_pt() - slice.centre();
  return (left + right).len_sq() < shallow * shallow * (right - left).len_sq();
}

[[gnu::flatten]] section_arc::section_arc(v_bl_contacts const& slice) : centre_(jet_of(slice.spine)) {
  vector_jet const left = jet_of(slice.contact[blend_left]) - centre_;
  vector_jet const right = jet_of(slice.contact[blend_right]) - centre_;
  bisector_ = 0.5 * (left + right);
  across_ = 0.5 * (right - left);
  pinched_ = across_.value.len_sq() <= least_half_angle * least_half_angle * bisector_.value.len_sq();
  if (pinched_) return;

  real_jet const half_chord = length_of(across_);
  if (is_nearly_half_turn(slice) && slice.level > 0) {
    // Nearly opposite contacts say little of the plane of the arc, which is square to the spine.
    vector_jet aside = unit(cross(vector_jet{slice.spine.d[0], slice.spine.d[1]}, across_));
    if (dot(aside.value, bisector_.value) < -least_half_angle * least_half_angle * half_chord.value)
      aside = -1.0 * aside;
    real_jet const radius = length_of(left);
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
  bisector_ = reciprocal(function_of(half_angle_, cosine, -sine, -cosine)) * bisector_;
  across_ = reciprocal(function_of(half_angle_, sine, cosine, -sine)) * across_;
}

[[gnu::flatten]] section_arc::point section_arc::at(double u) const {
  double const s = 2.0 * u - 1.0;
  if (pinched_) {
    real_jet const angle_squared = (1.0 / bisector_.value.len_sq()) * dot(across_, across_);
    vector_jet const place = centre_ + bisector_ + s * across_ + (0.5 * (1.0 - s * s)) * (angle_squared * bisector_);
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
  if (pinched_ || radial.is_zero(QELresmch)) return near;
  double const turn = std::atan2(dot(radial, across_.value), dot(radial, bisector_.value));
  return 0.5 + nearest_periodic(turn, QEL_TWO_PI, (near - 0.5) * angle()) / angle();
}

}  // namespace qel
