// The cross-section of a blend at one place, found without building the blend.
#pragma once

#include <memory>

#include "kernel/base/opt_ref.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class ATTRIB_BLEND;
class curve;

enum cross_curve_result { cross_curve_bad_slice = -1, cross_curve_done = 0, cross_curve_too_big = 1 };

// For a round on an edge: the arc from the left contact to the right one near an edge parameter, its centre, and the
// contacts' places on their surfaces. For a round of variable radius the parameter is that of its defining curve, along
// the edge, and the curve of a section that is too big is written too. For any other blend nothing is, and that counts
// as done.
cross_curve_result make_blend_cross_curve(ATTRIB_BLEND const* blend, double param, std::unique_ptr<curve>& cross,
                                          opt_ref<QELposition> spine_pos = NULL_REF,
                                          opt_ref<QELpar_pos> left_uv = NULL_REF,
                                          opt_ref<QELpar_pos> right_uv = NULL_REF);

}  // namespace qel
