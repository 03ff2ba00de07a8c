// Makes rounds inexact, as a foreign file would give them.
#pragma once

#include <optional>

#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class surface;

namespace scenarios {

struct degradation {
  double radius = 0.0;
  QELvector step;
  std::optional<double> new_radius;
  std::optional<QELposition> nearest_to;  // just the face nearest to this point

  bool moves() const { return new_radius || step.len_sq() > 0.0; }
};

// Of a cylinder, a torus or the surface of a swept ball.
std::optional<double> tube_radius(surface const& shape);

// Gives the faces on cylinders, tori and swept balls of that radius plain B-splines for surfaces, and their edges plain
// B-splines for curves, and moves those and the faces' vertices. Answers the number of faces.
int degrade_rounds(BODY* body, degradation const& wanted);

}  // namespace scenarios

}  // namespace qel
