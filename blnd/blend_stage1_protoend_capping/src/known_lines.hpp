// Where a cap's surfaces meet, remembered until the operation ends.
//
// What fails is tried again in other ways, and most of them come to the same ends of the same blends. Where these are
// marched, on other marched ones, their lines take far longer to find than all the rest.
#pragma once

#include <functional>
#include <span>

#include "kernel/intersect/surface_surface.hpp"

namespace qel {

using line_finder = std::function<surf_surf_list()>;

// What `find` gives for these arguments, or gave before. That counts towards the allowance as if it were done again.
surf_surf_list lines_once(surface const& first, surface const& second, QELbox const& box,
                          std::span<help_point const> seeds, bool only_there, line_finder const& find);

}  // namespace qel
