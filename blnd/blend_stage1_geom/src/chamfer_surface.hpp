// The surface of a chamfer. Its normal is the outward one of the finished face.
#pragma once

#include <memory>

#include "kernel/base/vector.hpp"

namespace qel {

class ellipse;
class surface;

// The surface swept by a line through the circle's point at parameter 0 as it turns about the circle's axis: a cone on
// that circle, or a plane. Its normal there is on the side of `outward`.
std::unique_ptr<surface> revolved_chamfer(ellipse const& base, QELvector const& generator, QELvector const& outward);

}  // namespace qel
