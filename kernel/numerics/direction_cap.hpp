// The narrowest cone that holds some directions.
#pragma once

#include <optional>
#include <vector>

#include "kernel/base/vector.hpp"

namespace qel {

// The middle of the smallest cap of the unit sphere that holds the directions; none if they do not fit in a half of it.
// The cap rests on three of them at most.
std::optional<QELunit_vector> middle_of_cap(std::vector<QELunit_vector> const& directions);

}  // namespace qel
