// Checks on a single curve or surface, apart from any topology.
#pragma once

#include <vector>

#include "kernel/base/interval.hpp"

class curve;
class surface;

enum check_status {
  check_irregular = 1,        // a cusp or a fold: the tangent or the normal vanishes or turns over
  check_self_intersects = 3,  // for a surface, this includes folding over
  check_non_G1 = 10           // the tangent or the normal jumps
};

using check_status_list = std::vector<check_status>;

// Those of the wanted faults that the geometry has. Analytic geometry has none.
check_status_list d3_cu_check(const curve& geometry, const check_status_list& wanted);
check_status_list d3_sf_check(const surface& geometry, const check_status_list& wanted);

// Whether the geometry is regular and does not cross itself. An empty range stands for the whole curve.
bool check_curve_ok(const curve& geometry, const QELinterval& range = QELinterval());
bool check_surface_ok(const surface& geometry);
