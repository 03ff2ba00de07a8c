// Where along its edge a blend touches its faces, as its springs tell.
#pragma once

#include <vector>

#include "kernel/base/interval.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class support_entity;

// The middles of the stretches of the edge where the blend touches its faces, best first. Among equals the one nearest
// to the middle of the edge leads, and then the first: rounding must not choose between two ends that are alike.
std::vector<double> touched_params(ATTRIB_FFBLEND const* att, support_entity const& support, QELinterval const& range);

}  // namespace qel
