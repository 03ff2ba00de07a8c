// The step rule for walks along a variable-radius blend.
#pragma once

#include "kernel/blend_surfaces/blend_section.hpp"

namespace qel {

// The change of v from a slice over which the more curved support bends away from a chord by some six tolerances; at
// most `longest`, which is also the answer on flat supports. The slice must hold derivatives.
double marching_step(v_bl_contacts const& slice, double tolerance, double longest);

}  // namespace qel
