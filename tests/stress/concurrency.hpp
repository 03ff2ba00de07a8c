// The same request by both methods: the ordinary fix and concurrent blends.
#pragma once

#include "tests/stress/cases.hpp"

namespace qel {

namespace stress {

// Makes the last request of the placed scenario a concurrent one, and the other scenario the same by the ordinary fix.
// False when it is of a kind that cannot be converted.
bool make_concurrent(stress_case& made);

}  // namespace stress

}  // namespace qel
