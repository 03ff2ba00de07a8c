// The two sides and the two ends of a blend, as scoped types whose enumerators read well in a call:
// `trim(spring, at_start)`, `contact(left_side)`.
//
// The left side is that of the blended edge's forward coedge, and u = 0 on the blend surface. The start is that of the
// edge, or of whatever else is spoken of: a coedge, a spring or a segment.
#pragma once

namespace qel {

enum class blend_side { left_side = 0, right_side = 1 };
enum class blend_end { at_start = 0, at_end = 1 };
using enum blend_side;
using enum blend_end;

constexpr blend_side opposite(blend_side side) { return side == left_side ? right_side : left_side; }
constexpr blend_end opposite(blend_end end) { return end == at_start ? at_end : at_start; }

// Where an array holds an item for each: left before right, and start before end.
constexpr int index_of(blend_side side) { return static_cast<int>(side); }
constexpr int index_of(blend_end end) { return static_cast<int>(end); }

// The exported operations take flags.
constexpr blend_side side_from_flag(bool left) { return left ? left_side : right_side; }
constexpr blend_end end_from_flag(bool start) { return start ? at_start : at_end; }

}  // namespace qel
