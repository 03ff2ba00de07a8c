// Settling the surface of a variable-radius blend from its slices, for a caller that has marched them itself.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class list_of_contacts;
class var_blend_spl_sur;

// The surface gets the range of the slices. The parameter curves of its springs go through them, and so may stray in
// between as far as the march allowed; the fix has them fitted instead. False without two slices, or where the surface
// cannot be approximated. With `start`, it is walked from there.
bool construct_approx(var_blend_spl_sur* blend, list_of_contacts const& slices, opt_ref<double const> start = NULL_REF);

}  // namespace qel
