#pragma once

#include <string>

namespace qel {

class BODY;

namespace scenarios {

// Writes the body's edges as an SVG wireframe, seen from above its (-x, -y) corner. Smooth edges are drawn in colour.
// False when the file cannot be written.
bool draw_wireframe(BODY const* body, std::string const& path);

}  // namespace scenarios

}  // namespace qel
