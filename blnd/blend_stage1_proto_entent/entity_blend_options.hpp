// The places where entity-entity blending can pause for a visual debugger.
#pragma once

#include "kernel/base/debug_break.hpp"

namespace qel {

extern debug_break const spline_face_face_geometry_break;

}  // namespace qel
