// A wall as if it went on for ever.
#pragma once

#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class FACE;

// All on one side of a wall, up to a distance from the place: where it is clear, or in the material.
class side_of_wall {
 public:
  // Raises BL_UNFIN_SHEET unless the wall is a plane or round.
  side_of_wall(FACE const* wall, bool is_clear, QELposition const& place, double extent);

  bool holds(QELposition const& point) const;
  void cut(BODY* body) const;

 private:
  double apex() const { return -radius_ / slope_; }
  double radius_at(double height) const;

  QELposition root_;
  QELunit_vector out_;
  double extent_;
  double radius_ = 0.0;
  double slope_ = 0.0;  // of a cone, which widens along its axis
  bool is_inside_ = false;
};

}  // namespace qel
