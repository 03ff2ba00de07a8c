// The arc of a slice, about its centre from the left contact (u = 0) to the right (u = 1), as it moves with v.
#pragma once

#include "kernel/blend_surfaces/blend_section.hpp"
#include "kernel/blend_surfaces/jet.hpp"

namespace qel {

// Such an arc takes its plane from the spine's direction, and so needs a slice of one level more.
bool is_nearly_half_turn(v_bl_contacts const& slice);

// Its derivatives in v are good up to the level of the slice. It stays regular as the contacts come together.
class section_arc {
 public:
  struct point {
    QELposition P;
    QELvector Su, Sv, Suu, Suv, Svv;
  };

  explicit section_arc(v_bl_contacts const& slice);

  double angle() const { return 2.0 * half_angle_.value; }
  point at(double u) const;
  // Where the direction from the centre is nearest to that of a point: within half a turn of `near`, which is also the
  // answer when the arc has no length.
  double u_towards(QELposition const& target, double near) const;

 private:
  vector_jet centre_;
  vector_jet bisector_;  // To the middle of the arc.
  vector_jet across_;    // As long, and square to it; for an arc without length, half the chord.
  real_jet half_angle_;
  bool pinched_;
};

}  // namespace qel
