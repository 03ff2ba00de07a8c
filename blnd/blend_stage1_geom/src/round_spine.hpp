// The supports of a constant round, as its analytic finders see them.
#pragma once

#include <memory>

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_CONST_ROUND;
class surface;

// Whether both faces, their surfaces and the defining plane are there.
bool round_is_set(ATTRIB_CONST_ROUND& round);

// A copy of a support's surface that faces the same way as the left one does, even on a sheet whose faces disagree.
std::unique_ptr<surface> consistent_support(ATTRIB_CONST_ROUND& round, blend_side side);

}  // namespace qel
