// Tells the breaks in the curve of a request that are due from those that are faults.
#pragma once

#include <string>

#include "tests/stress/sized_request.hpp"

namespace qel {

namespace stress {

// In words, by which breaks are sorted.
std::string cause_of(curve_break const& found, sized_request const& request);

enum class break_kind { jump, due_jump, gap, due_gap };
break_kind kind_of(std::string const& cause);

}  // namespace stress

}  // namespace qel
