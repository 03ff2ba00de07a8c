// The arc of a slice, from the left contact to the right.
#pragma once

#include "kernel/blend_surfaces/blend_section.hpp"
#include "kernel/blend_surfaces/jet.hpp"
#include "kernel/blend_surfaces/section_curve.hpp"

namespace qel {

// Such an arc takes its plane from the spine's direction, and so needs a slice of one level more.
bool is_nearly_half_turn(v_bl_contacts const& slice);

// How a circle on a ball moves: the ball, the centre of the circle and its ends for a ball of unit size, and the axis
// about which it runs on, anticlockwise, from one end to the other.
struct ball_circle {
  vector_jet centre;
  real_jet radius;
  vector_jet middle;
  vector_jet ends[2];
  vector_jet axis;
};

// u is in proportion to the angle. It stays regular as the contacts come together.
class section_arc final : public section_curve {
 public:
  // The arc about the slice's centre, from contact to contact.
  explicit section_arc(v_bl_contacts const& slice);
  // A ball without size has an arc without size.
  explicit section_arc(ball_circle const& circle);

  double angle() const override { return 2.0 * half_angle_.value; }
  bool circular() const override { return true; }
  section_point at(double u) const override;
  // Where the direction from the centre is nearest to that of a point: within half a turn of `near`, which is also the
  // answer when the arc has no length.
  double u_towards(QELposition const& target, double near) const override;
  ratBez_section bezier() const override;

 private:
  // From the directions of the ends. With an axis, the arc may be half a turn or more.
  void lay_between(vector_jet const& left, vector_jet const& right, vector_jet const* axis);

  vector_jet centre_;
  vector_jet bisector_;  // To the middle of the arc.
  vector_jet across_;    // As long, and square to it; for an arc without length, half the chord.
  real_jet half_angle_;
  bool pinched_ = false;
  real_jet angle_squared_;  // Of half the angle, when pinched.
};

}  // namespace qel
