#pragma once

#include <string>
#include <unordered_set>

#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class FACE;

namespace scenarios {

struct view {
  QELvector to_eye{-0.62, -1.0, 0.7};
  QELposition centre;
  double span = 0.0;  // What the picture is wide and high, in the body's units; 0 shows the whole body.
};

// The directions of a picture, in space.
struct picture_axes {
  explicit picture_axes(QELvector const& towards_eye);

  QELunit_vector to_eye, right;
  QELvector up;
};

// Writes a shaded picture as a PNG, with hidden parts hidden and the edges drawn, smooth ones faintly. The blend faces
// get a colour of their own. False when the file cannot be written.
bool draw_shaded(BODY const* body, std::unordered_set<FACE const*> const& blend_faces, view const& from,
                 std::string const& path);

}  // namespace scenarios

}  // namespace qel
