// Curves that describe a blend which has not been built.
#pragma once

#include <memory>

#include "kernel/base/errors.hpp"

namespace qel {

class ATTRIB_BLEND;
class OrvoOptions;
class curve;

// The arc of a round at a parameter of its edge, from the left face to the right one. For any other blend it succeeds
// and leaves `cross` alone. Fails with BL_BLEND_TOO_BIG when the ball finds no place.
outcome api_make_blend_cross_curve(ATTRIB_BLEND const* blend, double param, std::unique_ptr<curve>& cross,
                                   OrvoOptions* options = nullptr);

}  // namespace qel
