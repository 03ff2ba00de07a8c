// Every branch of the intersection of any two surfaces, by searching for points on it and marching from those.
#pragma once

#include <span>

#include "kernel/intersect/src/exact_sections.hpp"

namespace qel {

// Leaves out the curves that are known already.
surf_surf_list marched_records(surface const& first, surface const& second, QELbox const& box,
                               std::span<exact_curve const> known, std::span<help_point const> help);

}  // namespace qel
