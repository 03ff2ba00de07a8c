// Where the boundary of a sheet is plane.
#pragma once

#include <optional>

#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

class EDGE;

// The plane in which two edges lie wholly, if there is just one.
std::optional<plane> plane_of_edges(EDGE const* first, EDGE const* second);

}  // namespace qel
