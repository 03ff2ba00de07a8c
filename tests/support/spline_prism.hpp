#pragma once

#include "kernel/base/vector.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

// A closed outline in z = 0, extruded by 10. The wall is a spline that is not periodic, and so has a seam.
owned_body seamed_prism(int degree, std::vector<QELposition> const& outline, std::vector<double> const& weights,
                        std::vector<double> const& knots);

}  // namespace qel
