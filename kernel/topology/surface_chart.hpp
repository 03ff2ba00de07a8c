// A surface's parameter space as faces need it: a closed direction wraps whether or not the surface is periodic there,
// and a cone ends at its apex.
#pragma once

#include <array>

#include "kernel/base/values.hpp"

namespace qel {

class surface;

class surface_chart {
 public:
  struct frame {
    QELposition position;
    QELvector su, sv;
  };
  struct foot {
    QELposition position;
    QELunit_vector normal;  // the surface's; zero at a singular point
    QELpar_pos uv;
  };

  explicit surface_chart(surface const& geometry);

  surface const& geometry() const { return *geometry_; }
  bool planar() const { return planar_; }
  // Direction 0 is u and 1 is v. The period is 0 in a direction that does not wrap.
  double period(int direction) const { return period_[direction]; }
  QELinterval const& range(int direction) const { return range_.range(direction); }

  frame evaluate(QELpar_pos const& uv) const;
  // The foot of the perpendicular, in the period of the guess. A guess that leads further than `reach` from the point
  // is taken to have misled, and the nearest foot is sought.
  foot project(QELposition const& position, QELpar_pos const* guess = nullptr, double reach = d3_large_value) const;
  // The same point of the surface, in the period nearest to the reference.
  QELpar_pos near(QELpar_pos const& uv, QELpar_pos const& reference) const;

  // The direction whose whole parameter line has shrunk to this point, or -1.
  int pole_direction(QELpar_pos const& uv) const { return pole_direction(uv, evaluate(uv)); }
  int pole_direction(QELpar_pos const& uv, frame const& at) const;
  // Whether the low (0) or high (1) end of a direction's range is a single point.
  bool ends_in_pole(int direction, int end) const;

 private:
  QELpar_pos within_range(QELpar_pos const& uv) const;

  surface const* geometry_;
  bool planar_;
  QELpar_box range_;
  std::array<double, 2> period_{};
  std::array<bool, 2> periodic_{};
};

}  // namespace qel
