// Checks on a single curve or surface, apart from any topology.
#pragma once

#include <vector>

#include "kernel/geometry/curve_fit.hpp"

namespace qel {

class curve;
class surface;

enum check_status {
  check_irregular = 1,        // a cusp or a fold: the tangent or the normal vanishes or turns over
  check_self_intersects = 3,  // for a surface, this includes folding over
  check_non_G1 = 10           // the tangent or the normal jumps
};

using check_status_list = std::vector<check_status>;

// Those of the wanted faults that the geometry has. Analytic geometry has none.
check_status_list d3_cu_check(curve const& geometry, check_status_list const& wanted);
check_status_list d3_sf_check(surface const& geometry, check_status_list const& wanted);

}  // namespace qel
