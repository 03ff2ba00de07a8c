// How loops pass the two ends of a blend.
//
// The coedge of the blended edge in its left face runs from the start to the end, and the one in its right face back.
// The loop of the blend's own face crosses the start from left to right, and the end from right to left.
#pragma once

#include "blnd/blend_attrib/face_face_blend.hpp"

namespace qel {

// Of the blended edge's two coedges, the one that leaves that end.
inline COEDGE* coedge_leaving(EDGE const* edge, blend_end end) {
  return side_coedge(edge, end == at_start ? left_side : right_side);
}

// The sides from which, and to which, the loop of the blend face crosses that end.
constexpr blend_side first_side(blend_end end) { return end == at_start ? left_side : right_side; }
constexpr blend_side second_side(blend_end end) { return opposite(first_side(end)); }

}  // namespace qel
