// The geometry of a constant round as a pipe about a marched spine: see ATTRIB_CONST_ROUND::march_ffround_geometry.
#pragma once

#include <memory>

#include "kernel/geometry/curve.hpp"

namespace qel {

// A line, arc, conic or cubic from one point to the other with those directions, to march along where a blend has no
// edge. Null if the points coincide, or the directions lead along the chord away from each other.
std::unique_ptr<curve> fit_curve(QELposition const& start, QELunit_vector const& start_dir, QELposition const& end,
                                 QELunit_vector const& end_dir);

}  // namespace qel
