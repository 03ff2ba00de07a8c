// The positions in which the feet of an ellipse on a cone make an ellipse.
#pragma once

#include "blnd/blend_util_geom/point_cur.hpp"

namespace qel {

class cone;
class ellipse;

// A whole ellipse that turns the same way, the apex, or unset.
point_cur project_ellipse_to_cone(ellipse const& ring, cone const& target);

}  // namespace qel
