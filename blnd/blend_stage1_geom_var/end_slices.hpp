// Where a variable-radius blend starts and stops. The start is the low end of v, and that of the edge.
#pragma once

#include "kernel/blend_surfaces/blend_section.hpp"

namespace qel {

class var_blend_spl_sur;

// Whether the blend can go no further than this slice: it has no radius, or its supports are tangent.
bool end_of_legal_range(v_bl_contacts const& slice);

// A slice at which the supports are tangent, so that both contacts are one point. Its evaluators are at these places.
v_bl_contacts pinched_slice(var_blend_spl_sur const& swept, double v, SVEC const& left, SVEC const& right);

}  // namespace qel
