// Where lines and circles meet, for the clear cases that need no search.
#pragma once

#include <optional>
#include <vector>

#include "kernel/base/values.hpp"

namespace qel {

class curve;

struct plain_meeting {
  double t1 = 0.0, t2 = 0.0;
  bool tangent = false;
};

// The meetings in increasing parameter of the first curve. None if the curves are of other kinds, or overlap, or if it
// hangs on the tolerance whether or where they meet.
std::optional<std::vector<plain_meeting>> plain_meetings(curve const& first, QELinterval const& first_range,
                                                         curve const& second, QELinterval const& second_range,
                                                         double tolerance);

}  // namespace qel
