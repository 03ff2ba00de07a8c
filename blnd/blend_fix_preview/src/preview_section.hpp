// One cross-section of a previewed blend, in closed form: each face is stood in for by its tangent plane, or by the
// cylinder that has its curvature across the blend.
#pragma once

#include <array>
#include <memory>
#include <optional>

#include "kernel/base/vector.hpp"

namespace qel {

class surface;

struct preview_support {
  QELposition foot;
  QELunit_vector normal;   // outward
  double curvature = 0.0;  // across the blend, positive where the face is convex
};

struct preview_site {
  QELposition point;  // on the edge
  QELunit_vector direction;
  std::array<preview_support, 2> supports;  // left, right
};

struct preview_section {
  std::array<QELposition, 2> springs;
  std::array<QELvector, 2> derivatives;  // of the section as it runs from left to right over [0, 1]
};

// The stand-in for a face, with the face's normal at the foot. A cylinder's axis has the direction given.
std::unique_ptr<surface> make_ana_sf(QELposition const& foot, QELunit_vector const& normal, double curvature,
                                     QELunit_vector const& direction);

preview_section chamfer_section(preview_site const& site, double left_range, double right_range);

// The radius is negative for a convex round. None when the ball does not fit.
std::optional<preview_section> round_section(preview_site const& site, double radius);

}  // namespace qel
