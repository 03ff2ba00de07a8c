// The curve along which a round on one support touches it, made to lie on that support.
#pragma once

#include <memory>

#include "blnd/blend_reblendhusk/src/face_rebuilding.hpp"

namespace qel {

// `old` runs along the blend over its own range. The new curve follows its image on the support, corrected so that it
// meets the end sections in position and direction.
std::unique_ptr<curve> recalculate_fblend_support_curve(curve const& old, surface const& support, bool support_on_left,
                                                        rebuild_request const& request);

// The line or circle that a curve is over a range, running the same way; null when it is neither, or already given as
// one.
std::unique_ptr<curve> line_or_circle(curve const& path, QELinterval const& range);

}  // namespace qel
