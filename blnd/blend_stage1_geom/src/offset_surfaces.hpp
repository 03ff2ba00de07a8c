// Offsets of support surfaces, which may collapse to a curve or a point.
#pragma once

#include "blnd/blend_util_geom/point_cur.hpp"

namespace qel {

// The surface moved along its normal; unset when nothing is left. The box bounds only the curve of a collapsed cylinder
// or torus.
point_cur_surf offset_surface(surface const& sf, double distance, opt_ref<QELbox const> box = NULL_REF);

// A pipe or a rolling-ball surface. The radius is negative when the normal points at the spine.
struct tube {
  curve const* spine;
  double radius;
};

std::optional<tube> as_tube(surface const& sf);

}  // namespace qel
