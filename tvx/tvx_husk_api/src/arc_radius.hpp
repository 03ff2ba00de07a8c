// The radius of a round along one edge, between the radii at its two ends.
#pragma once

#include <optional>

#include "kernel/splines/bs_curve.hpp"

namespace qel {

class EDGE;

struct radius_end {
  double param;
  double radius;
  std::optional<double> slope;
};

// `against` tells that the edge runs from the second end to the first. On an arc of an ellipse the radius stays below
// that of the arc, where a plain cubic might not: it starts flat at the smaller end, and goes on so that the centres of
// the balls lie in a straight line. Null if the ends make no function.
bs2_curve_ptr optimum_single_edge_rad_fcn(EDGE const* edge, bool against, radius_end const& first,
                                          radius_end const& second);

}  // namespace qel
